#!/usr/bin/env bash
# missing_asset.sh PROGRAM: the game names a required asset that is missing, and ends. A signal ends it too while it
# still shows the message.
source "$(dirname "$0")/common.bash"
mkdir -p "$work/build/bin"
cp "$1" "$tools/vorlune2_messagebox" "$tools/rad.radbin" "$work/build/bin"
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

shows_message() { xwininfo -root -tree | grep -q '"Error"'; }
hides_message() { ! shows_message; }
start_display 640x480
"$work/build/bin/vorlune2" -skiplauncher -debugport 0 -gfx_quality 0 -windowsize 160 120 >"$work/log" 2>&1 &
game=$!
wait_for shows_message
kill $game
status=0
wait $game || status=$?
game=
[ $status -eq 143 ] || fail "the game has ended with status $status"
wait_for hides_message
