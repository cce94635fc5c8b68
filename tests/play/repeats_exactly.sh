#!/usr/bin/env bash
# repeats_exactly.sh PROGRAM: the same plan and seed must give the same game on 1 and on 8 job threads, and another
# seed must give another game.
set -euo pipefail
playthrough=$(dirname "$1")/playthrough
plan=$(dirname "$0")/plans/landfall.json
play() { "$playthrough" "$plan" "$@" 2>/dev/null; }

one=$(play --seed 7 -numjobthreads 1)
eight=$(play --seed 7 -numjobthreads 8)
other=$(play --seed 8 -numjobthreads 8)
printf '%s\n' "$one" "$eight" "$other"
[ "$one" = "$eight" ]
[ "$one" != "$other" ]
