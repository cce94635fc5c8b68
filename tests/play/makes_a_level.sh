#!/usr/bin/env bash
# makes_a_level.sh PROGRAM: follows docs/editor.md with a real mouse, real keys and kzdebug. It makes a level from nothing,
# tries it, saves it, puts it into the guide's mission and wins that.
source "$(dirname "$0")/common.bash"
root=$(cd "$(dirname "$0")/../.." && pwd)
session= asking=

end() {
  # A message box is a child process of the game.
  [ -z "$game" ] || kill -KILL $(cat /proc/$game/task/*/children 2>/dev/null) $game 2>/dev/null || true
  kill $asking $session 2>/dev/null || true
  clean_up
}
trap end EXIT

# Points at a cell of the grid, as the editor's first camera sees it. That looks at the origin from the south.
setting() { sed -n "s/.*\"$1\": \([0-9.]*\).*/\1/p" "$root/content/$2"; }
distance=$(setting mCameraInitialDist EditorMode/settings.editormode.json)
pitch=$(setting mCameraInitialPhi EditorMode/settings.editormode.json)
view=$(setting mCameraHFOV Gameplay/settings.engine.json)
pixel() { # X Y
  awk -v x="$1" -v y="$2" -v d="$distance" -v p="$pitch" -v v="$view" 'BEGIN {
    x = 30 * x + 15; y = 30 * y + 15; p /= 57.29578; v *= 9 / 16 / 57.29578
    scale = 180 * cos(v) / sin(v) / (d + y * cos(p))
    printf "%.0f %.0f", 320 + scale * x, 180 - scale * y * sin(p) }'
}
point() { user mousemove $(pixel "$1" "$2"); }
click() { while [ $# -gt 0 ]; do user mousemove $(pixel "$1" "$2") click 1 && shift 2; done; }
# The numbered block of JSON in the guide.
example() { awk -v n="$1" '/^```/ { inside = /json/ && ++count == n; next } inside' "$root/docs/editor.md"; }
# The blocks in the editor's last list.
blocks() { debug 'editorcommand requestgameworldproperties' | awk '/^worldblockdata [a-z_0-9]+ / { printf "%s ", $2 }'; }

mkdir -p "$work/build/bin"
cd "$work"
cp "$1" "$tools/vorlune2_messagebox" "$tools/playthrough" build/bin
cp -r "$root/content" .
"$tools/kzassets" build content build/bin

start_display 800x600
build/bin/vorlune2 -skiplauncher -nosound -debugport $port -windowsize 640 360 -windowpos 0 0 -gfx_quality 0 \
  -mode EditorMode >game.log 2>&1 &
game=$!
wait_for xdotool search --onlyvisible --name "Vorlune 2" windowfocus --sync
wait_for debug
mkfifo commands
"$tools/kzdebug" --port $port --data replies <commands >session.log 2>&1 &
session=$!
exec 4>commands

# The blocks. The ring of floor is one stroke, and a pad too many is taken back.
debug 'setblockbrush 2 0'
point 5 0
user mousedown 1
for cell in "7 0" "9 0" "11 0" "11 2" "11 4" "11 6" "9 6" "7 6" "5 6" "5 4" "5 2"; do point $cell; done
user mouseup 1
debug 'setblockbrush 13 0'
click 8 3
debug 'setblockbrush 12 0'
click -13 -4
debug 'setblockbrush 10 0'
click -8 -1 -2 0 1 6 0 -8
user keydown ctrl
user key z
debug 'setblockbrush 14 0'
user keydown Tab
click -12 -4 -5 -4 -5 3 4 3
user keyup Tab keyup ctrl
level="$(printf 'floor_2 %.0s' {1..12})housing gate pad pad pad road road road road "
[ "$(blocks)" = "$level" ] || fail "the level has $(blocks)"

# The housing's name.
user key Escape
click 8 3
wait_for grep -l PowerCoreHousingBlockEditorProperties -r replies
record=$(grep -l PowerCoreHousingBlockEditorProperties -r replies)
sed -i 's/"mName": ""/"mName": "beacon"/' "$record"
debug "setgameobjectproperties @$record" >/dev/null

# The play test, and the way back.
debug 'editorcommand switchtogameplaymode first.vlw'
wait_for grep 'state = ReadyToPlay' game.log
is_playing() { user key Return && grep 'state = Playing' game.log; }
wait_for is_playing
debug --until editorblocktransformationdataready 'switchtoeditormode first.vlw' >/dev/null
[ "$(blocks)" = "$level" ] || fail "after the play test the level has $(blocks)"

# A failed save is a late reply, which kzdebug waits for.
! debug 'editorcommand savelevel first.vlw/inside.vlw' >refused.log || fail "the save has not failed"
grep -q '^ERROR: The level could not be saved' refused.log
debug 'editorcommand setbiomefilename Terrain/landfall.biome' 'editorcommand savelevel ../../content/Levels/first.vlw'

# kzdebug outlasts a question that stands longer than its transport would wait. Return answers it with No.
debug 'editorcommand addblocktransformationkeyframe up' >/dev/null
delete_first_block() { debug 'editorcommand addselectedblock 0' 'editorcommand deleteselectedblocks 1 0'; }
find_box() { box=$(xdotool search --onlyvisible --name '^Warning$'); }
delete_first_block >asking.log 2>&1 &
asking=$!
wait_for grep 'shows a message box' asking.log
wait_for find_box
xdotool windowfocus --sync "$box" key Return
wait $asking || fail "kzdebug has not outlasted the message box"
asking=
[ "$(blocks)" = "$level" ] || fail "the block has been deleted"

# Yes is the button before No.
delete_first_block >/dev/null &
asking=$!
wait_for find_box
xdotool windowfocus --sync "$box" key shift+Tab Return
wait $asking
asking=
[ "$(blocks)" = "${level#floor_2 }" ] || fail "after Yes the level has $(blocks)"

"$tools/kzdebug" --commands | grep -c 'editorcommand savelevel PATH\|switchtoeditormode' | grep -qx 2
end_game
! grep ASSERT game.log || fail "the editor has asserted"

# The deleted block was not saved, so the signal has left a second level. The content is compiled without it.
[ -s content/Levels/first0001.vlw~ ] || fail "the unsaved level has not been kept"

# The mission is lost without towers, and won with them.
example 1 >content/Beta/First.mission.json
example 2 >content/Beta/First.script.json
"$tools/kzassets" build content build/bin 2>&1 | tee examples.log
! grep -i first examples.log || fail "the guide's mission has mistakes"
[ "$(ls compiledassets/win32/Levels | grep -c first)" = 1 ] || fail "the unsaved level has been compiled"
play() { # RESULT ACTIONS
  echo "{\"mission\": \"Beta/First.mission\", \"expect\": \"$1\", \"actions\": [$2]}" >plan.json
  build/bin/playthrough "$work/plan.json"
}
gun() { echo "{\"time\": 0, \"do\": \"build\", \"tower\": \"gun\", \"at\": [$1]}"; }
play lost ""
play won "$(gun "-210, -30"), $(gun "-30, 0"), $(gun "60, 180")"
