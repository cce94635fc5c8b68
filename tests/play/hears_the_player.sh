#!/usr/bin/env bash
# hears_the_player.sh PROGRAM: presses keys in the running game's window, which must hear each exactly once, and plays
# the recording of that run back without a display, which must come to the same.
set -euo pipefail
program=$1
work=$(mktemp -d)
server= game=
trap 'kill $game $server 2>/dev/null; rm -rf "$work"' EXIT
unset WAYLAND_DISPLAY
export ASAN_OPTIONS=detect_leaks=0 # the display's libraries have some

start() {
  "$program" -skiplauncher -dev 1 -windowsize 160 120 -gfx_quality 0 "$@" >"$work/log" 2>&1 &
  game=$!
}
wait_for() {
  for _ in $(seq 6000); do
    if "$@" >/dev/null 2>&1; then return; fi
    sleep 0.05
  done
  echo "Nothing came of: $*"
  cat "$work/log"
  exit 1
}
end() {
  kill $game
  wait $game
  game=
}
switches() { sed -n 's/.*\(Switching to the next game mode.*\)/\1/p' "$work/log"; }
has_switched() { [ "$(switches | wc -l)" -ge "$1" ]; }

Xvfb -displayfd 3 -noreset -screen 0 1600x900x24 3>"$work/display" 2>/dev/null &
server=$!
wait_for test -s "$work/display"
DISPLAY=:$(cat "$work/display")
export DISPLAY

# Key code 192 is F14, which goes to the next mode.
start -record "$work/run"
wait_for xdotool search --onlyvisible --name "Vorlune 2" windowfocus --sync
for count in $(seq 20); do
  xdotool key 192
  wait_for has_switched "$count"
done
xdotool key F3
wait_for grep "Allocator: Process" "$work/log"
end
switches >"$work/recorded"
[ "$(wc -l <"$work/recorded")" -eq 20 ]

unset DISPLAY
start -playback "$work/run"
wait_for grep "recording is over" "$work/log"
end
switches | diff "$work/recorded" -
