#!/usr/bin/env bash
# waves_always_leave.sh PROGRAM: one drifter enters at an exit and leaves at an entry, and another one flies. Each takes a
# core away and so ends the mission.
source "$(dirname "$0")/common.bash"
content=$(cd "$(dirname "$0")/../../content" && pwd)
mkdir -p "$work"/mod/{Beta,Levels} "$work/build/bin"
cp "$tools/playthrough" "$work/build/bin"
ln -s "$tools"/{*.msscmp,rad.radbin} "$work/build/bin"
ln -s "$tools/../../compiledassets" "$work"

cat >"$work/mod/Levels/away.level" <<'END_OF_LEVEL'
place housing at 0 0
plan at -3 3 step 2
    key o floor_2
    | o o o o
    | o . . o
    | o . . o
    | o o o o
place gate at -5 0 name west exit
place gate at 5 0 name east entry
place gate at 0 20 1
place pad at 8 8
END_OF_LEVEL
cat >"$work/mod/Beta/Away.script.json" <<'END_OF_SCRIPT'
{ "class": "MissionScriptDescription", "mScriptEvents": [
    {"class": "WaveMissionEvent"},
    {"class": "SpawnGroundMobsEvent", "mMobName": "glider", "mCount": 1, "mHealthScale": 1,
     "mEntrySpawnName": "west", "mExitSpawnName": "east"},
    {"class": "SpawnFlyingMobsEvent", "mMobName": "glider", "mCount": 1, "mHealthScale": 1} ] }
END_OF_SCRIPT
sed 's/"mName": "Landfall"/"mName": "Away"/; s|Beta/Landfall.script|Beta/Away.script|; s|landfall.vlw|away.vlw|
  s/"mStartingPowerCoreCount": 12/"mStartingPowerCoreCount": 2/' \
  "$content/Beta/Landfall.mission.json" >"$work/mod/Beta/Away.mission.json"
"$tools/kzassets" pack "$content" "$work/mod" "$work/build/bin/UCC/tests/away" 2>&1 | tee "$work/pack.log"

echo '{"mission": "Beta/Away.mission", "downloaded": true, "expect": "lost", "actions": []}' >"$work/plan.json"
timeout 300 "$work/build/bin/playthrough" "$work/plan.json" --player-folder "$work/player" >"$work/play.log" 2>&1 || true
for text in 'Entry.*no entry "west"' 'Exit.*no exit "east"'; do
  grep -q "$text" "$work/pack.log" || fail "the tool has not said: $text"
done
for text in '"west" as an entry' '"east" as an exit' '"result": "lost".* "warnings": 2, "assertions": 0,'; do
  [ "$(grep -c "$text" "$work/play.log")" = 1 ] || fail "the game must say once: $text"
done
