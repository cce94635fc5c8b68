#!/usr/bin/env bash
# resumes_in_a_new_process.sh PROGRAM: leaves Landfall in the middle of a battle, kills several later runs while they
# save over that game, and then wins the mission from what is left in yet another process.
source "$(dirname "$0")/common.bash"

# The winning plan, with one more action at its end.
sed -z 's/"won"/"left"/; s/}\n    ]/}, {"time": 265, "do": "leave"}]/' "$(dirname "$0")/plans/landfall.json" >"$work/leave.json"
resumed='"mission": "Beta/Landfall.mission", "difficulty": "normal", "resume": true'
echo "{$resumed, \"expect\": \"won\"}" >"$work/win.json"
echo "{$resumed, \"expect\": \"left\", \"actions\": [{\"time\": 0, \"do\": \"leave\"}]}" >"$work/save.json"
start() { # PLAN
  : >"$work/log"
  "$tools/playthrough" "$work/$1.json" --seed 1 --player-folder "$work/player" >"$work/log" 2>&1 &
  game=$!
}

start leave
wait $game || fail "the battle has not been left"

has_saved_or_ended() { grep -q "Checkpoint save successful" "$work/log" || ! kill -0 $game 2>/dev/null; }
for delay in 0 0.001 0.003 0.01; do
  start save
  until has_saved_or_ended; do :; done
  sleep $delay
  kill -KILL $game 2>/dev/null || true
  wait $game 2>/dev/null || true
  grep "Checkpoint save successful" "$work/log" || fail "the resumed game has not saved"
done

# A game that started afresh would never be won, because this plan builds nothing.
start win
wait $game || fail "the mission has not been won"
game=
