#!/usr/bin/env bash
# user_content.sh PROGRAM: a modder packs a mission and publishes it with the tool mode, through a server on the
# loopback address. A second player who owns its item downloads it, finds it in the menus and plays it.
source "$(dirname "$0")/common.bash"
content=$(cd "$(dirname "$0")/../../content" && pwd)

# Content is uploaded from and downloaded to the program's folder, so each player gets a copy of the game.
install_game() { # PLAYER PROGRAM
  mkdir -p "$work/$1/build/bin" "$work/$1/vorlune2"
  cp "$tools/$2" "$work/$1/build/bin"
  ln -s "$tools"/*.msscmp "$tools/rad.radbin" "$work/$1/build/bin"
  ln -s "$tools/../../compiledassets" "$work/$1"
}
start_server() { # OPTION...
  : >"$work/server.log"
  "$tools/kzserver" "$work/server" --address 127.0.0.1 --port "${server_port:-0}" "$@" >"$work/server.log" 2>&1 &
  server=$!
  wait_for grep Listening "$work/server.log"
  server_port=$(sed -n 's/^Listening on .*://p' "$work/server.log")
}
start_modders_game() { # OPTION...
  : >"$work/modder.log"
  XDG_DATA_HOME=$work/modder "$work/modder/build/bin/vorlune2" -skiplauncher -gfx_quality 0 -windowsize 64 64 \
    -debugport 0 "$@" <&0 >"$work/modder.log" 2>&1 &
  game=$!
}
start_uploader() { # It reads the folder from the standard input.
  start_modders_game -mode ToolMode -tool uccuploader
}
upload() { # FOLDER EXPECTED-TEXT...
  start_uploader <<<"$work/$1"
  wait $game || fail "the uploader has ended with status $?"
  game=
  for text in "${@:2}"; do
    grep -q "$text" "$work/modder.log" || fail "the uploader has not said: $text"
  done
}

mkdir -p "$work/mod/Beta" "$work/metadata/deeper" "$work/server"
sed 's/"mName": "Landfall"/"mName": "Rush", "mItemIndex": 7/; s|Beta/Landfall.script|Beta/Rush.script|' \
  "$content/Beta/Landfall.mission.json" >"$work/mod/Beta/Rush.mission.json"
pack_rush() { # NUMBER-OF-DRIFTERS
  cat >"$work/mod/Beta/Rush.script.json" <<END
{ "class": "MissionScriptDescription", "mScriptEvents": [
    { "class": "WaveMissionEvent" },
    { "class": "SpawnGroundMobsEvent", "mMobName": "glider", "mCount": $1, "mSpawnInterval": 0.1, "mHealthScale": 1,
      "mWaveId": 1, "mEntrySpawnName": "entry", "mExitSpawnName": "exit" } ] }
END
  "$tools/kzassets" pack "$content" "$work/mod" "$work/modder/build/bin/UCC/tests/rush"
}
install_game modder vorlune2
install_game player playthrough
pack_rush 1
printf 'tests\n7\nrush\n0\n' >"$work/metadata/deeper/rush.ucc"
echo '{"items": [{"defindex": 7, "itemid": "1"}]}' >"$work/server/items.json"
start_server
kill -PIPE $server # The program that reads its messages may end first.
echo "127.0.0.1:$server_port" | tee "$work/modder/vorlune2/server.txt" >"$work/player/vorlune2/server.txt"

# It can be ended while it still asks for the folder.
start_uploader < <(sleep 60 2>/dev/null)
wait_for grep "Choose the folder" "$work/modder.log"
kill $game
wait $game && status=0 || status=$?
[ $status = 143 ] || fail "the uploader has ended with status $status"

# It also waits for the player's store, which another copy of the game may have.
exec 3<"$work/modder/vorlune2/profile1.key"
flock 3
start_uploader < <(sleep 60 2>/dev/null)
wait_for grep "Mode loaded" "$work/modder.log"
flock -u 3
wait_for grep "Choose the folder" "$work/modder.log"
! grep "need to login" "$work/modder.log" || fail "the uploader has not waited"
kill $game
wait $game || true

# The server's operator has not listed the modder yet.
upload metadata "could not be recorded"
sed -n '/.*Your user id is \([0-9]*\).*/{s//\1/p;q}' "$work/modder.log" >"$work/server/publishers.txt"
kill $server
wait $server
start_server
printf 'tests\nseven\nmisspelt\n0\n' >"$work/metadata/misspelt.ucc"
upload metadata "^$work/metadata/misspelt.ucc" "Its second line" ": Published now: rush " \
  "0 UCC metadata files updated"
printf 'tests\n0\nmissing\n0\n' >"$work/metadata/misspelt.ucc"
upload metadata "No pack files" "^$work/metadata/misspelt.ucc" "^$work/modder/build/bin/UCC/tests/missing"
rm "$work/metadata/misspelt.ucc"

# A changed mod is uploaded again, and one from another folder joins it.
pack_rush 30
upload metadata "1 UCC metadata files updated"
mkdir -p "$work/second" "$work/modder/build/bin/UCC/tests/second"
cp "$work"/modder/build/bin/UCC/tests/rush/* "$work/modder/build/bin/UCC/tests/second"
printf 'tests\n8\nsecond\n0\n' >"$work/second/second.ucc"
upload second ": Published now: second " "^Still on the list, as published before: rush "

# Another folder uploads nothing, although a mod has changed.
mkdir "$work/empty"
pack_rush 31
upload empty ": Nothing new was published. There is no .ucc file in $work/empty" "^Still on the list.*: second .*, rush "
upload metadata ": Published now: rush "

head -c 17M /dev/zero >"$work/modder/build/bin/UCC/tests/second/large.kzz"
upload second "UCC/tests/second/large.kzz is larger than 16 MB"

# A server without room for a pack takes the list all the same. The pack is uploaded again once there is room.
head -c 2M /dev/urandom >"$work/modder/build/bin/UCC/tests/second/large.kzz"
kill $server
wait $server
start_server --storage 1
upload second "The server has refused some files"
rm "$work/modder/build/bin/UCC/tests/second/large.kzz"
kill $server
wait $server
mv "$work/metadata/deeper/rush.ucc" "$work/rush.ucc"
upload second "No server can be reached"
start_server
upload second "1 UCC metadata files updated" ": Published now: second " "^Taken off the list: rush."
mv "$work/rush.ucc" "$work/metadata/deeper"
upload metadata "0 UCC metadata files updated" ": Published now: rush "

echo '{"mission": "Beta/Rush.mission", "downloaded": true, "expect": "lost", "actions": []}' >"$work/plan.json"
timeout 900 "$work/player/build/bin/playthrough" "$work/plan.json" --player-folder "$work/player"

# A player who deletes a mod's folder does not get it back, not even from the own uploads.
rm -r "$work/modder/build/bin/UCC"
touch "$work/deleted"
start_modders_game
wait_for test "$work/modder/vorlune2/VU2/ucc.files" -nt "$work/deleted"
end_game
[ ! -e "$work/modder/build/bin/UCC" ] || fail "the deleted mod is back"

# A metadata file may move. Without any, the modder's list becomes empty.
mv "$work/metadata/deeper/rush.ucc" "$work/metadata/moved.ucc"
rm "$work/second/second.ucc"
upload metadata ": Nothing new was published.$" "^Still on the list.*: rush " "^Taken off the list: second."
rm "$work/metadata/moved.ucc"
upload second "^Taken off the list: rush."
upload second "No UCC metadata found"
