# Sourced by play.sh, test.sh and bench.sh: installs the packages of packages.txt that are missing, then
# offers build_house PRESET [TARGET...].
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

install_packages() {
  local package missing=()
  while read -r package; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
  done < <(grep -v '^#' packages.txt)
  [ ${#missing[@]} -eq 0 ] && return

  local as_root=()
  if [ "$(id -u)" -ne 0 ]; then
    if ! command -v sudo >/dev/null; then
      echo "Missing packages, and no rights to install them. As root, run: apt-get install ${missing[*]}" >&2
      exit 1
    fi
    as_root=(sudo)
  fi
  echo "Installing ${missing[*]}"
  export DEBIAN_FRONTEND=noninteractive
  "${as_root[@]}" apt-get -qq update
  "${as_root[@]}" apt-get -qq install -y --no-install-recommends "${missing[@]}" >/dev/null
}

build_house() {
  local preset=$1 folder=build
  shift
  [ "$preset" = release ] || folder=build/$preset
  [ -f "$folder/build.ninja" ] || cmake --preset "$preset" >/dev/null
  cmake --build "$folder" ${1:+--target "$@"}
}

install_packages
