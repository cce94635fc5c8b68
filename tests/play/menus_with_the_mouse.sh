#!/usr/bin/env bash
# menus_with_the_mouse.sh PROGRAM: clicks through the running game's menus into a mission, builds a tower, pauses and
# quits. The log tells which screens open.
source "$(dirname "$0")/common.bash"
program=$1

# repeat_until PATTERN COMMAND...: the game may not be ready for the first try. Each gets $patience tenths of a second.
patience=100
repeat_until() {
  local pattern=$1
  shift
  for _ in $(seq 20); do
    "$@" || true
    for _ in $(seq $patience); do
      if grep -q "$pattern" "$work/log"; then return; fi
      sleep 0.1
    done
  done
  fail "nothing came of: $*"
}
opens() { echo "Opening scene.*$1.gfx"; }
# The window is a quarter as wide as the stage, in whose units the places are given.
click() {
  xdotool mousemove $(($1 / 4 - 4)) $(($2 / 4)) sleep 0.3 mousemove $(($1 / 4)) $(($2 / 4)) sleep 0.3 click 1
}

start_display 640x480

"$program" -skiplauncher -nosound -noflythrough -debugport 0 -windowsize 320 180 -windowpos 0 0 -gfx_quality 0 \
  >"$work/log" 2>&1 &
game=$!
wait_for grep "$(opens MainMenu)" "$work/log"
xdotool search --onlyvisible --name "Vorlune 2" windowfocus --sync

repeat_until "$(opens MissionSelect)" click 300 260
repeat_until "$(opens MissionMode)" click 200 272
repeat_until "$(opens MissionLoadout)" click 610 660
repeat_until "$(opens MissionLoad)" click 610 660
wait_for grep "$(opens HudStatusPanel)" "$work/log"
repeat_until "state = Playing" click 610 660

# A pad lies to the left of where the reticle starts. Once a tower stands on it, a click offers its upgrade.
patience=10 repeat_until "$(opens HudTowerBuildPanel)" xdotool mousemove_relative -- -60 0 sleep 0.5 click 1
patience=30 repeat_until "$(opens HudTowerUpgradePanel)" xdotool click 1
xdotool sleep 0.5 click 3 sleep 1

repeat_until "$(opens HudPause)" xdotool key Escape
repeat_until "$(opens MessageBox)" click 480 476
repeat_until "Unloading game world" click 620 412
wait $game
game=
if grep -i "assert" "$work/log"; then exit 1; fi
