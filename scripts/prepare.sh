# shellcheck shell=bash
# Sourced by the scripts in the root: installs the packages of packages.txt that are missing, then offers
# build_house PRESET [TARGET...], which builds into $folder.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

as_root() {
  if [ "$(id -u)" -eq 0 ]; then "$@"; else command -v sudo >/dev/null && sudo "$@"; fi
}

# install_packages PACKAGE...
install_packages() {
  local packages missing
  packages=$(printf '%s\n' "$@")
  if ! command -v dpkg-query >/dev/null; then
    # shellcheck disable=SC2086 # all on one line
    echo "This system has no dpkg, so nothing is installed. The build needs what Debian calls:" $packages >&2
    return 0
  fi
  # shellcheck disable=SC2086 # one word a package
  missing=$(comm -23 <(sort <<<"$packages") \
    <(dpkg-query -W -f='${db:Status-Status} ${Package}\n' $packages 2>/dev/null | sed -n 's/^installed //p' | sort) |
    tr '\n' ' ')
  [ -n "$missing" ] || return 0

  echo "Installing $missing"
  # shellcheck disable=SC2086
  if ! { as_root apt-get -qq update &&
    as_root env DEBIAN_FRONTEND=noninteractive apt-get -q install -y --no-install-recommends $missing; }; then
    echo "Could not install what is missing. As root, run: apt-get install $missing" >&2
    exit 1
  fi
}

# Keeps tests and benchmarks away from the player's files.
use_temporary_player_folder() {
  XDG_DATA_HOME=$(mktemp -d)
  export XDG_DATA_HOME
  trap 'rm -rf "$XDG_DATA_HOME"' EXIT
}

# A build folder that test.sh makes treats warnings as errors. A player's newer compiler must not stop the game.
warnings_are_errors=OFF

build_house() {
  local preset=$1
  shift
  folder=build
  [ "$preset" = release ] || folder=build/$preset
  [ -f "$folder/build.ninja" ] || cmake --preset "$preset" -DHOUSE_WERROR="$warnings_are_errors" >/dev/null
  cmake --build "$folder" ${1:+--target "$@"}
}

# shellcheck disable=SC2046 # one word a package
install_packages $(grep -v '^#' packages.txt)
