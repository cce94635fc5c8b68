#!/usr/bin/env bash
# Runs the benchmarks, or those whose path holds the word given, and ends with one line for each measurement:
# name, ratio to its baseline, goal, and MISSED where it falls short.
source "$(dirname "$0")/scripts/prepare.sh"

mapfile -t programs < <(find bench -name '*.cpp' -path "*${1:-}*" | sort | sed 's/\.cpp$//; s|/|_|g')
[ ${#programs[@]} -gt 0 ] || { echo "No benchmark has \"$1\" in its path." >&2; exit 1; }
install_packages play
install_packages test || true # Most benchmarks need none of them.
build_house release content "${programs[@]}"
use_temporary_player_folder
export BENCH_RESULTS=$XDG_DATA_HOME/results
touch "$BENCH_RESULTS"
status=0
for program in "${programs[@]}"; do
  echo "== $program"
  if ! (cd build/bin && timeout 300 "./$program"); then
    echo "$program FAILED or took more than five minutes" >>"$BENCH_RESULTS"
    status=1
  fi
done
printf '\n%-64s %9s %9s\n' measurement ratio goal
cat "$BENCH_RESULTS"
exit $status
