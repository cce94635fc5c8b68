#!/usr/bin/env bash
# plays_in_the_window.sh PROGRAM: plays the start of Landfall with a real mouse and real keys. The first wave comes only
# after a tower has been built, so the log shows whether pointing and the build panel work.
source "$(dirname "$0")/common.bash"
program=$1

logged() { [ "$(grep -c "$2" "$work/log")" -ge "$1" ]; }
# Presses the key until the log has the line, because a screen that is still opening takes no keys.
pressed() { logged "$2" "$3" || { xdotool key "$1"; sleep 1; false; }; }
cursor_has_left() { [ "$(xdotool getmouselocation)" != "$1" ]; }

start_display 800x600
xdotool mousemove 320 180

"$program" -skiplauncher -nosound -debugport 0 -windowsize 640 360 -windowpos 0 0 -gfx_quality 0 -noflythrough \
  -mode GameplayMode -mission Beta/Landfall.mission >"$work/log" 2>&1 &
game=$!
wait_for xdotool search --onlyvisible --name "Vorlune 2" windowfocus --sync
wait_for logged 1 "Checkpoint save successful"
wait_for pressed Return 1 "state = Playing"
sleep 3 # The loading screen closes.

# From the level's start position, in voxels of 30 units, to the first pad of the winning plan. With the game's camera
# settings a pixel of mouse movement is 0.66 units.
here=$(dirname "$0")
start=$(sed -n 's/^camera start \(\S* \S*\).*/\1/p' "$here/../../content/Levels/landfall.level")
pad=$(grep -m 1 -o '"at": \[[^]]*' "$here/plans/landfall.json" | tr -dc '0-9 .-')
step=$(echo "$start $pad" | awk '{ printf "%.0f %.0f", ($3 - 30 * $1) / 6.6, (30 * $2 - $4) / 6.6 }')
for _ in $(seq 10); do
  xdotool mousemove_relative -- $step
  sleep 0.15
done
sleep 1
cursor=$(xdotool getmouselocation)
xdotool click 1
wait_for logged 1 "Opening scene.*HudTowerBuildPanel"
# The panel pulls the cursor to its first offer.
wait_for cursor_has_left "$cursor"
sleep 1
xdotool click 1
wait_for logged 2 "Checkpoint save successful"

xdotool key BackSpace
wait_for logged 2 "state = Playing"

end_game
! grep ASSERT "$work/log"
