#!/usr/bin/env bash
# starts_and_ends.sh PROGRAM [COUNT]: starts the game many times over, several at once, without a display and then with
# one, and asks each to end at a random moment. Every one must end by itself, with status 0 and without an assertion.
# A mistyped option changes nothing.
source "$(dirname "$0")/common.bash"
program=$1 count=${2:-10}
export program work

run_once() {
  local out=$work/$1 status=0
  timeout --signal KILL 300 "$program" -skiplauncher -numjobthreads $((RANDOM % 9)) -mistyped >"$out" 2>&1 &
  local timer=$! # hands signals on
  # The program hears them once it has written this line. Other programs may have written something before.
  until grep -qs "^Command Line Args" "$out" || ! kill -0 $timer 2>/dev/null; do sleep 0.002; done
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
start_display 1600x900
run_all
