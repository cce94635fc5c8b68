#!/usr/bin/env bash
# waves_always_leave.sh PROGRAM: one drifter enters at an exit and leaves at an entry. A named event brings another one that
# leaves at an entry. The exits of the third, and of one that an event of a block brings, do not exist. One flies, one comes
# and leaves without any name, and a drop pod releases the last. Each takes a core away, which ends the mission.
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
place gate at 0 5 name north entry
place gate at 0 -5 name south entry
place gate at 0 20 1
place gate at 5 2 name corner entry
place pad at 8 8 events Levels/away.events
END_OF_LEVEL
cat >"$work/mod/Beta/Away.script.json" <<'END_OF_SCRIPT'
{ "class": "MissionScriptDescription", "mScriptEvents": [
    {"class": "WaveMissionEvent"},
    {"class": "SpawnGroundMobsEvent", "mMobName": "glider", "mCount": 1, "mHealthScale": 1,
     "mEntrySpawnName": "west", "mExitSpawnName": "east"},
    {"class": "TriggerEventMissionEvent", "mTriggerEventName": "visit"},
    {"class": "SpawnGroundMobsEvent", "mMobName": "glider", "mCount": 1, "mHealthScale": 1,
     "mEntrySpawnName": "north", "mExitSpawnName": "nowhere"},
    {"class": "SpawnFlyingMobsEvent", "mMobName": "glider", "mCount": 1, "mHealthScale": 1},
    {"class": "SpawnGroundMobsEvent", "mMobName": "glider", "mCount": 1, "mHealthScale": 1},
    {"class": "SpawnGroundMobsEvent", "mMobName": "pod", "mCount": 1, "mHealthScale": 1, "mEntrySpawnName": "north",
     "mAbility": "SpawnOnDeath", "mSubMobTypes": ["glider"], "mSubMobCounts": [1], "mSubMobHealthScales": [1]} ] }
END_OF_SCRIPT
cat >"$work/mod/Beta/Away.events.json" <<'END_OF_EVENTS'
{ "class": "EventsDescription", "mEvents": [ {"mName": "visit", "mScriptEvents": [
    {"class": "SpawnGroundMobsEvent", "mMobName": "glider", "mCount": 1, "mHealthScale": 1,
     "mEntrySpawnName": "east", "mExitSpawnName": "south"} ] } ] }
END_OF_EVENTS
sed 's/east/corner/; s/south/nowhere/' "$work/mod/Beta/Away.events.json" >"$work/mod/Levels/away.events.json"
sed 's/"mName": "Landfall"/"mName": "Away"/; s|Beta/Landfall.script|Beta/Away.script|; s|landfall.vlw|away.vlw|
  s|Missions/missions.events|Beta/Away.events|; s/"mStartingPowerCoreCount": 12/"mStartingPowerCoreCount": 7/' \
  "$content/Beta/Landfall.mission.json" >"$work/mod/Beta/Away.mission.json"
"$tools/kzassets" pack "$content" "$work/mod" "$work/build/bin/UCC/tests/away" 2>&1 | tee "$work/pack.log"

echo '{"mission": "Beta/Away.mission", "downloaded": true, "expect": "lost", "actions": []}' >"$work/plan.json"
timeout 300 "$work/build/bin/playthrough" "$work/plan.json" --player-folder "$work/player" >"$work/play.log" 2>&1 || true
for text in 'Entry.*no entry "west"' 'Exit.*no exit "east"' 'Exit.*no exit "south"' 'Exit.*no exit "nowhere"'; do
  grep -q "$text" "$work/pack.log" || fail "the tool has not said: $text"
done
for text in '"west" as an entry' '"east" as an exit' '"south" as an exit' '"corner" as an exit' '"nowhere" as an exit' \
  '"north" as an exit' '"result": "lost".* "warnings": 7, "assertions": 0,'; do
  [ "$(grep -c "$text" "$work/play.log")" = 1 ] || fail "the game must say once: $text"
done
