# shellcheck shell=bash
# Sourced by the scripts that play in a window. It gives them a temporary folder, $work, which also holds the player's
# files. When the script ends, the process $game is ended and the folder is removed.
set -euo pipefail
work=$(mktemp -d)
server= game=
clean_up() {
  kill $game $server 2>/dev/null || true
  rm -rf "$work"
}
trap clean_up EXIT
unset WAYLAND_DISPLAY
export XDG_DATA_HOME=$work XDG_CACHE_HOME=$work/cache
export ASAN_OPTIONS=detect_leaks=0 # The display's libraries leak.

fail() {
  echo "FAILED: $*"
  tail -n 60 "$work"/*log
  exit 1
}

# wait_for COMMAND...: repeats the command until it succeeds.
wait_for() {
  local deadline=$((SECONDS + 300))
  until "$@" >/dev/null 2>&1; do
    [ $SECONDS -lt $deadline ] || fail "nothing came of: $*"
    sleep 0.05
  done
}

# start_display WIDTHxHEIGHT: starts an X server of the script's own.
start_display() {
  Xvfb -displayfd 3 -noreset -screen 0 "$1x24" 3>"$work/display" 2>/dev/null &
  server=$!
  wait_for test -s "$work/display"
  DISPLAY=:$(cat "$work/display")
  export DISPLAY
}

# Asks the game to end, and fails unless it ends with status 0.
end_game() {
  kill $game
  wait $game
  game=
}
