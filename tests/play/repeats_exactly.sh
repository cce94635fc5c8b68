#!/usr/bin/env bash
# repeats_exactly.sh PROGRAM: the same plan and seed must give the same game on 1 and on 8 job threads, and another
# seed must give another game.
source "$(dirname "$0")/common.bash"
play() { "$tools/playthrough" "$(dirname "$0")/plans/landfall.json" "$@" 2>"$work/log" || fail "playthrough $*"; }

one=$(play --seed 7 -numjobthreads 1)
eight=$(play --seed 7 -numjobthreads 8)
other=$(play --seed 8 -numjobthreads 8)
printf '%s\n' "$one" "$eight" "$other"
[ "$one" = "$eight" ]
[ "$one" != "$other" ]
