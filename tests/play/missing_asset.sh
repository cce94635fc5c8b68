#!/usr/bin/env bash
# missing_asset.sh PROGRAM: the game names a required asset that is missing, and ends.
set -euo pipefail
bin=$(dirname "$1")
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
unset DISPLAY WAYLAND_DISPLAY
mkdir -p "$work/build/bin"
cp "$1" "$bin/rad.radbin" "$work/build/bin/"
cp -r "$bin/../../compiledassets" "$work/"
cd "$work/build/bin"

# The level is missed when the mission loads, and the effect when the game starts.
for asset in Levels/landfall.vlw Shaders/quad.fx; do
  rm "$work/compiledassets/win32/${asset}bin"
  status=0
  XDG_DATA_HOME=$work timeout 300 ./vorlune2 -skiplauncher -debugport 0 -gfx_quality 0 -windowsize 160 120 \
    -mode GameplayMode -mission Beta/Landfall.mission >"$work/log" 2>&1 || status=$?
  [ $status -eq 1 ] && grep -F "Game data files are corrupt. Please reinstall." "$work/log" &&
    grep "Failed to load an asset.*$(basename $asset)" "$work/log" || {
    echo "Without $asset it ended with status $status."
    cat "$work/log"
    exit 1
  }
done
