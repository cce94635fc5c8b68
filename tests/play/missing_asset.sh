#!/usr/bin/env bash
# missing_asset.sh PROGRAM: the game names a required asset that is missing, and ends.
source "$(dirname "$0")/common.bash"
mkdir -p "$work/build/bin"
cp "$1" "$tools/rad.radbin" "$work/build/bin"
cp -rs "$(realpath "$tools/../../compiledassets")" "$work"

# The level is missed when the mission loads, and the effect when the game starts.
for asset in Levels/landfall.vlw Shaders/quad.fx; do
  rm "$work/compiledassets/win32/${asset}bin"
  status=0
  timeout 300 "$work/build/bin/vorlune2" -skiplauncher -debugport 0 -gfx_quality 0 -windowsize 160 120 \
    -mode GameplayMode -mission Beta/Landfall.mission >"$work/log" 2>&1 || status=$?
  [ $status -eq 1 ] || fail "without $asset the game has ended with status $status"
  grep -F "Game data files are corrupt. Please reinstall." "$work/log" || fail "the game does not say why it ends"
  grep "Failed to load an asset.*$(basename $asset)" "$work/log" || fail "the game does not name $asset"
done
