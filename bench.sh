#!/usr/bin/env bash
# Runs the benchmarks, or those whose name holds the word given, and ends with one line for each measurement:
# name, ratio to its baseline, goal, and MISSED where it falls short.
source "$(dirname "$0")/scripts/prepare.sh"

programs=()
for source in bench/*/*"${1:-}"*.cpp; do
  name=${source%.cpp}
  programs+=("${name//\//_}")
done
build_house release "${programs[@]}"
results=$(mktemp)
trap 'rm -f "$results"' EXIT
for program in "${programs[@]}"; do
  echo "== $program"
  BENCH_RESULTS=$results "build/bin/$program"
done
printf '\n%-64s %9s %9s\n' measurement ratio goal
cat "$results"
