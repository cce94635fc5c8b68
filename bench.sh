#!/usr/bin/env bash
# Runs the benchmarks, or those whose name holds the word given, and ends with one line for each measurement:
# name, ratio to its baseline, goal, and MISSED where it falls short.
source "$(dirname "$0")/scripts/prepare.sh"

build_house release
results=$(mktemp)
trap 'rm -f "$results"' EXIT
for program in build/bin/bench_*"${1:-}"*; do
  echo "== ${program##*/}"
  BENCH_RESULTS=$results "$program"
done
printf '\n%-64s %9s %9s\n' measurement ratio goal
cat "$results"
