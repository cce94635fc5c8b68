# shellcheck shell=bash
# Sourced by the scripts, which get the program's path as their first argument. It gives them a temporary folder, $work,
# which also holds the player's and the temporary files. When the script ends, the processes $game and $server are ended
# and the folder is removed.
set -euo pipefail
tools=$(dirname "$1")
work=$(mktemp -d)
server= game=
clean_up() {
  [ -z "$game" ] || kill -KILL $game 2>/dev/null || true
  [ -z "$server" ] || kill $server 2>/dev/null || true
  wait $game $server 2>/dev/null || true # They still write into the folder.
  rm -rf "$work"
}
trap clean_up EXIT
unset DISPLAY WAYLAND_DISPLAY
export XDG_DATA_HOME=$work XDG_CACHE_HOME=$work/cache TMPDIR=$work

fail() {
  echo "FAILED: $*" >&2
  tail -n 60 "$work"/*log >&2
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

# start_display WIDTHxHEIGHT: starts an X server of the script's own. Like that of many desktops, it has no bitmap fonts.
start_display() {
  Xvfb -displayfd 3 -noreset -fp built-ins -screen 0 "$1x24" 3>"$work/display" 2>/dev/null &
  server=$!
  wait_for test -s "$work/display"
  DISPLAY=:$(cat "$work/display")
  export DISPLAY
  export ASAN_OPTIONS=detect_leaks=0 # The display's libraries leak.
}

# These need a game with -debugport $port. kzdebug ends only after some frames, so by then the game has seen the input.
port=$((21000 + $$ % 10000))
debug() { "$tools/kzdebug" --port $port "$@" </dev/null; }
has_seen_input() { debug || ! kill -0 $game; } # A busy game may answer late, and one that was left never.
user() { xdotool "$@" && wait_for has_seen_input; }

# Asks the game to end, and fails unless it ends with status 0.
end_game() {
  kill $game
  wait $game || fail "the game has ended with status $?"
  game=
}
