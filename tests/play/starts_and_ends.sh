#!/usr/bin/env bash
# starts_and_ends.sh PROGRAM [COUNT]: starts the game many times over, several at once, without a display and then with
# one, and asks each to end at a random moment. Every one must end by itself, with status 0 and without an assertion.
set -euo pipefail
export PROGRAM=$1
count=${2:-10}
WORK=$(mktemp -d)
export XDG_DATA_HOME=$WORK
export WORK
trap 'kill $server 2>/dev/null; rm -rf "$WORK"' EXIT
server=
unset DISPLAY WAYLAND_DISPLAY

run_once() {
  local out=$WORK/$1 status=0
  timeout --signal KILL 300 "$PROGRAM" -skiplauncher -numjobthreads $((RANDOM % 9)) >"$out" 2>&1 &
  local timer=$! # hands signals on
  # The first line says that the program hears them.
  while [ ! -s "$out" ] && kill -0 $timer 2>/dev/null; do sleep 0.002; done
  sleep 0.$((RANDOM % 5))$((RANDOM % 10))
  kill -TERM $timer 2>/dev/null || true
  wait $timer || status=$?
  if [ $status -ne 0 ] || grep -q ASSERT "$out"; then
    echo "Run $1 ended with status $status:"
    head -n 100 "$out"
    return 1
  fi
  rm "$out"
}
export -f run_once

run_all() { seq "$count" | xargs -P "$(nproc)" -I{} bash -c 'run_once {}'; }

run_all
Xvfb -displayfd 3 -noreset -screen 0 1600x900x24 3>"$WORK/display" 2>/dev/null &
server=$!
while [ ! -s "$WORK/display" ]; do sleep 0.05; done
DISPLAY=:$(cat "$WORK/display")
export DISPLAY
export ASAN_OPTIONS=detect_leaks=0 # the display's libraries have some
run_all
