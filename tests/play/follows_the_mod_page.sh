#!/usr/bin/env bash
# follows_the_mod_page.sh PROGRAM: does what content/mods.md says, word for word. It writes the page's files and runs its
# commands, with a player in place of ./play.sh who builds the mod's tower and wins its mission.
# The mission must go another way when the tower's aura no longer slows what it hits.
# Then a second mod brings the same names and one of the game's, and the log must say so.
source "$(dirname "$0")/common.bash"
content=$(cd "$(dirname "$0")/../../content" && pwd)
page=$content/mods.md

# A copy of the project's folder, as far as the page uses it.
mkdir -p "$work/project/build/bin"
cp "$tools"/{kzassets,playthrough} "$work/project/build/bin"
ln -s "$tools"/{*.msscmp,rad.radbin} "$work/project/build/bin"
ln -s "$tools/../../compiledassets" "$content" "$work/project"
cat >"$work/plan.json" <<'END'
{ "mission": "Beta/Tidepool.mission", "downloaded": true, "expect": "won", "actions": [
    {"time": 0, "do": "build", "tower": "harpoon", "at": [-270, 60]},
    {"time": 0, "do": "build", "tower": "harpoon", "at": [-270, -90]},
    {"time": 0, "do": "build", "tower": "harpoon", "at": [-90, -90]} ] }
END
cat >"$work/project/play.sh" <<END
#!/usr/bin/env bash
timeout 900 build/bin/playthrough "$work/plan.json" --player-folder "$work/player" "\$@"
END
chmod +x "$work/project/play.sh"

# A line that begins with a file's name in bold stands above the file.
awk -v folder="$work/tidepool/" '
  /^\*\*`[^`]+`\*\*/ { split($0, part, "`"); file = folder part[2] }
  /^```/ { if (isInside) { isInside = 0; close(file); file = "" } else isInside = file != ""; next }
  isInside { if (!made[file]++) { parent = file; sub("/[^/]*$", "", parent); system("mkdir -p \"" parent "\"") }; print >file }
' "$page"
awk '/^```/ { isInside = $0 == "```sh"; next } isInside' "$page" >"$work/commands"
[ "$(find "$work/tidepool" -type f | wc -l)" -ge 11 ] || fail "the page's files were not found"

# What all records of the game have an effect or a sound for must be seen and heard of the page's, too.
for kind in mob tower boost projectile; do
  records=("$content"/*/*."$kind".json)
  for event in $(grep -ho 'event_[a-z]*"' "${records[@]}" | sort | uniq -c |
    awk -v count=${#records[@]} '$1 >= count { print $2 }'); do
    grep -q "$event" "$work"/tidepool/*/*."$kind".json || fail "the page's $kind lacks \"$event"
  done
done

cd "$work/project"
HOME=$work bash -euo pipefail "$work/commands" 2>&1 | tee "$work/page.log"
! grep -E '\.(json|level):[0-9]+|, with [0-9]+ warnings?$' "$work/page.log" || fail "the page's files have mistakes"

sed -i 's/"mValueRatio": [0-9.]*/"mValueRatio": 1/' "$work/tidepool/Auras/snared.aura.json"
rm -r "$work/player"
HOME=$work bash -euo pipefail "$work/commands" >"$work/unslowed.log" 2>&1
[ "$(grep '"digest"' "$work/page.log")" != "$(grep '"digest"' "$work/unslowed.log")" ] || fail "no crab is slowed"

mv "$work/tidepool/Beta/Tidepool.mission.json" "$work/tidepool/Beta/Copy.mission.json"
cp content/Towers/gun_0.tower.json "$work/tidepool/Towers"
cp content/Mobs/drifter.mid.json "$work/tidepool/Mobs/crab.mid.json"
build/bin/kzassets pack content "$work/tidepool" build/bin/UCC/me/copy
cp -r "$work/tidepool" build/bin/UCC/me/unpacked
cat >"$work/plan.json" <<'END'
{ "mission": "Beta/Copy.mission", "downloaded": true, "expect": "left", "actions": [{"time": 0, "do": "leave"}] }
END
./play.sh >"$work/copy.log" 2>&1 || true # Warnings count as a failure.
for text in '"result": "left"' 'both have the file Mobs.crab.mob,' \
  'game both have the file Towers.gun_0.tower,' 'Duplicate id "Tidepool".*Copy.mission' \
  'does not read the sources in .*UCC/me/unpacked,'; do
  grep -q "$text" "$work/copy.log" || fail "the log of the second mod lacks: $text"
done

# While another copy holds the player's key, the mods are read late. A mission that is started directly waits for them, and
# so does the asset viewer.
cp "$tools/vorlune2" build/bin
exec 9<"$work/player/vorlune2/profile1.key"
flock 9
# start_late ARGUMENT...
start_late() {
  rm -f "$work/second.log" # What the game before has written must not end the wait.
  XDG_DATA_HOME=$work/player build/bin/vorlune2 -skiplauncher -debugport 0 -gfx_quality 0 -windowsize 160 120 "$@" \
    >"$work/second.log" 2>&1 &
  game=$!
}
start_late -mode GameplayMode -mission Beta/Tidepool.mission
wait_for grep "state = MissionLoadingComplete" "$work/second.log"
end_game
start_late -mode AssetViewMode -asset Mobs/crab.mid
wait_for grep "new particle effect: Effects.spray" "$work/second.log"
end_game
! grep "There is no model" "$work/second.log" || fail "the viewer has not waited for the mod"
