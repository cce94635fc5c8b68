#!/usr/bin/env bash
# plays_in_the_window.sh PROGRAM: plays the start of Landfall with a real mouse and real keys. The first wave comes only
# after a tower has been built, so the log shows whether pointing and the build panel work.
set -euo pipefail
program=$1
work=$(mktemp -d)
server= game=
trap 'kill $game $server 2>/dev/null; rm -rf "$work"' EXIT
unset WAYLAND_DISPLAY
export XDG_DATA_HOME=$work
export ASAN_OPTIONS=detect_leaks=0 # The display's libraries have some.

wait_for() {
  for _ in $(seq 2400); do
    if "$@" >/dev/null 2>&1; then return; fi
    sleep 0.05
  done
  echo "Nothing came of: $*"
  tail -n 50 "$work/log"
  exit 1
}
logged() { [ "$(grep -c "$2" "$work/log")" -ge "$1" ]; }
# Presses the key until the log has the line, because a screen that is still opening takes no keys.
pressed() { logged "$2" "$3" || { xdotool key "$1"; sleep 1; false; }; }
# Asks for the build panel until it has opened and has pulled the cursor to its first offer, at the window's left edge.
opened_panel() {
  eval "$(xdotool getmouselocation --shell)"
  [ "$X" -lt 100 ] || { xdotool key space; sleep 1; false; }
}

Xvfb -displayfd 3 -noreset -screen 0 800x600x24 3>"$work/display" 2>/dev/null &
server=$!
wait_for test -s "$work/display"
DISPLAY=:$(cat "$work/display")
export DISPLAY
xdotool mousemove 320 180

"$program" -skiplauncher -nosound -debugport 0 -windowsize 640 360 -windowpos 0 0 -gfx_quality 0 -noflythrough \
  -mode GameplayMode -mission Beta/Landfall.mission >"$work/log" 2>&1 &
game=$!
wait_for xdotool search --onlyvisible --name "Vorlune 2" windowfocus --sync
wait_for logged 1 "Checkpoint save successful"
wait_for pressed Return 1 "state = Playing"
sleep 3 # The loading screen closes.

# The nearest pad lies up and to the left of where the camera starts.
for _ in $(seq 10); do
  xdotool mousemove_relative -- -14 -9
  sleep 0.15
done
sleep 1
wait_for opened_panel
xdotool click 1
wait_for logged 2 "Checkpoint save successful"

xdotool key BackSpace
wait_for logged 2 "state = Playing"

kill $game
wait $game
game=
! grep ASSERT "$work/log"
