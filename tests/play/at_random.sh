#!/usr/bin/env bash
# at_random.sh PROGRAM: the random player gets into missions without a fault, and its seed repeats its game.
set -euo pipefail
randomplay=$(dirname "$1")/randomplay
play() { "$randomplay" --seed 1 --frames 4000; }
# Voice lines play in real time, so their subtitles do not repeat.
tally() { grep -E '^(actions|digest|screens):' <<<"$1" | sed 's/ HudSubtitlePanel=[0-9]*//'; }
trap 'printf "%s\n" "${first:-}" "${second:-}"' EXIT

first=$(play)
second=$(play)
[ "$(tally "$first")" = "$(tally "$second")" ]
grep -q '^actions:.* build=' <<<"$first"
