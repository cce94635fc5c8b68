#!/usr/bin/env bash
# plays_with_the_mouse.sh PROGRAM: clicks through the running game's menus into a mission, builds a tower, upgrades it
# after a pause, goes back to the checkpoint, pauses and quits. The log tells what the game has understood.
source "$(dirname "$0")/common.bash"

# repeat_until PATTERN COMMAND...: a screen that is still opening or closing takes no input, so the command is repeated
# until it leads to such a line in the log. Each try gets $patience times four frames.
patience=30
repeat_until() {
  local pattern=$1 before
  before=$(grep -c "$pattern" "$work/log" || true)
  shift
  for _ in $(seq 20); do
    "$@"
    for _ in $(seq $patience); do
      if [ "$(grep -c "$pattern" "$work/log")" -gt "$before" ]; then return; fi
      debug --time 2 >/dev/null 2>&1 || true
    done
  done
  fail "nothing came of: $*"
}
opens() { echo "Opening scene.*$1.gfx"; }
# The window is a quarter as wide as the stage, in whose units the places are given.
click() { user mousemove $(($1 / 4 - 4)) $(($2 / 4)) && user mousemove $(($1 / 4)) $(($2 / 4)) && xdotool click 1; }

start_display 640x480

"$1" -skiplauncher -nosound -noflythrough -debugport $port -windowsize 320 180 -windowpos 0 0 -gfx_quality 0 \
  >"$work/log" 2>&1 &
game=$!
wait_for grep "$(opens MainMenu)" "$work/log"
wait_for xdotool search --onlyvisible --name "Vorlune 2" windowfocus --sync

repeat_until "$(opens MissionSelect)" click 300 260
repeat_until "$(opens MissionMode)" click 200 272
repeat_until "$(opens MissionLoadout)" click 610 660
repeat_until "$(opens MissionLoad)" click 610 660
wait_for grep "$(opens HudStatusPanel)" "$work/log"
repeat_until "state = Playing" click 610 660

# A pad lies to the left of where the ring starts. The panel that it opens pulls the cursor to its first offer, so that
# the next click builds. Once the tower stands, a click offers its upgrade.
step_left() { user mousemove_relative -- -60 0 && xdotool click 1; }
patience=5 repeat_until "$(opens HudTowerBuildPanel)" step_left
select_tower() { user mousedown 1 && user sleep 0.3 mouseup 1; }
patience=10 repeat_until "$(opens HudTowerUpgradePanel)" select_tower
# The cursor cannot leave the window while a panel is open.
stays_inside() { xdotool mousemove_relative 600 0 && xdotool getmouselocation | grep 'x:319 '; }
wait_for stays_inside
user click 3

# After a pause the same panel pulls the cursor to where it was before. The first click must buy all the same.
repeat_until "$(opens HudPause)" xdotool key Escape
resume_and_select() { user key Escape sleep 0.5 && select_tower; }
repeat_until "$(opens HudTowerUpgradePanel)" resume_and_select
user sleep 1 click 1
wait_for grep "Upgrading tower" "$work/log"
patience=10 repeat_until "state = Playing" xdotool key BackSpace

repeat_until "$(opens HudPause)" xdotool key Escape
repeat_until "$(opens MessageBox)" click 480 476
repeat_until "Unloading game world" click 620 412
wait $game || fail "the game has ended with status $?"
game=
! grep ASSERT "$work/log"
