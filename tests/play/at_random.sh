#!/usr/bin/env bash
# at_random.sh PROGRAM: the random player gets into missions without a fault, and its seed repeats its game.
set -euo pipefail
randomplay=$(dirname "$1")/randomplay
play() { "$randomplay" --seed 1 --frames 4000; }
tally() { grep -E '^(actions|digest|screens):' <<<"$1"; }
trap 'printf "%s\n" "${first:-}" "${second:-}"' EXIT

first=$(play)
second=$(play)
[ "$(tally "$first")" = "$(tally "$second")" ]
grep -q '^actions:.* build=' <<<"$first"
