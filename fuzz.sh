#!/usr/bin/env bash
# Runs each fuzz target for five minutes: ./fuzz.sh [-t SECONDS] [NAME...]. With -t 0 a target only runs the inputs
# that it has. What it finds is kept in build/fuzz/work/NAME, and the next run goes on from there. Once the fault is
# mended, copy the input that failed into the folder fuzz_NAME beside the target's source; ./test.sh replays those.
source "$(dirname "$0")/scripts/prepare.sh"

seconds=300
if [ "${1:-}" = -t ]; then
  seconds=$2
  shift 2
fi
names=("$@")
[ $# -gt 0 ] || mapfile -t names < <(find tests -name 'fuzz_*.cpp' | sed 's|.*/fuzz_||; s|\.cpp$||' | sort)

install_packages play test fuzz
# The ordinary build compiles the content, because it is much faster.
build_house release kzassets
build_house fuzz "${names[@]/#/fuzz_}"
build/bin/kzassets build content "$folder/bin"

fuzz() {
  local work=$PWD/$folder/work/$1 limit=-max_total_time=$seconds
  [ "$seconds" -gt 0 ] || limit=-runs=0
  mkdir -p "$work/corpus"
  # The game frees objects a frame later, so leaks are looked for at the end only. Inputs that end a mission are slow.
  if FUZZ_SEEDS=$work/corpus nice "$folder/bin/fuzz_$1" "$limit" -artifact_prefix="$work/" -timeout=60 \
    -rss_limit_mb=4096 -malloc_limit_mb=1024 -detect_leaks=0 -entropic_scale_per_exec_time=1 -len_control=0 \
    "$work/corpus" >"$work/log" 2>&1; then
    echo "$1: $(grep -a DONE "$work/log")"
  else
    echo "$1 FAILED; see $work/log"
    grep -aE 'ERROR: |runtime error|Test unit written' "$work/log"
    return 1
  fi
}
export -f fuzz
export folder seconds UBSAN_OPTIONS=print_stacktrace=1
# The targets that run the whole game have several threads.
printf '%s\n' "${names[@]}" | xargs -P $((($(nproc) + 2) / 3)) -I{} bash -c 'fuzz {}'
