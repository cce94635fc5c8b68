#!/usr/bin/env bash
# hears_the_player.sh PROGRAM: presses keys in the running game's window, which must hear each exactly once, and plays
# the recording of that run back without a display, which must come to the same.
source "$(dirname "$0")/common.bash"
program=$1

start() {
  "$program" -skiplauncher -dev 1 -debugport 0 -windowsize 160 120 -gfx_quality 0 "$@" >"$work/log" 2>&1 &
  game=$!
}
switches() { sed -n 's/.*\(Switching to the next game mode.*\)/\1/p' "$work/log"; }
has_switched() { [ "$(switches | wc -l)" -ge "$1" ]; }

start_display 1600x900

# Key code 192 is F14, which goes to the next mode.
start -record "$work/run"
wait_for xdotool search --onlyvisible --name "Vorlune 2" windowfocus --sync
for count in $(seq 20); do
  xdotool key 192
  wait_for has_switched "$count"
done
xdotool key F3
wait_for grep "Allocator: Process" "$work/log"
end_game
switches >"$work/recorded"
[ "$(wc -l <"$work/recorded")" -eq 20 ]

unset DISPLAY
start -playback "$work/run"
wait_for grep "recording is over" "$work/log"
end_game
switches | diff "$work/recorded" -
