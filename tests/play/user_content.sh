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
start_server() {
  : >"$work/server.log"
  "$tools/kzserver" "$work/server" --address 127.0.0.1 --port "${server_port:-0}" >"$work/server.log" 2>&1 &
  server=$!
  wait_for grep Listening "$work/server.log"
  server_port=$(sed -n 's/^Listening on .*://p' "$work/server.log")
}
upload() { # EXPECTED-TEXT
  : >"$work/modder.log"
  XDG_DATA_HOME=$work/modder "$work/modder/build/bin/vorlune2" -skiplauncher -mode ToolMode -tool uccuploader \
    -gfx_quality 0 -windowsize 64 64 -debugport 0 <<<"$work/metadata" >"$work/modder.log" 2>&1 &
  game=$!
  wait_for grep "$1" "$work/modder.log"
  end_game
}

mkdir -p "$work/mod/Beta" "$work/metadata/deeper" "$work/server"
sed 's/"mName": "Landfall"/"mName": "Rush", "mItemIndex": 7/; s|Beta/Landfall.script|Beta/Rush.script|' \
  "$content/Beta/Landfall.mission.json" >"$work/mod/Beta/Rush.mission.json"
cat >"$work/mod/Beta/Rush.script.json" <<'END'
{ "class": "MissionScriptDescription", "mScriptEvents": [
    { "class": "WaveMissionEvent" },
    { "class": "SpawnGroundMobsEvent", "mMobName": "glider", "mCount": 30, "mSpawnInterval": 0.1, "mHealthScale": 1,
      "mWaveId": 1, "mEntrySpawnName": "entry", "mExitSpawnName": "exit" } ] }
END
install_game modder vorlune2
install_game player playthrough
"$tools/kzassets" pack "$content" "$work/mod" "$work/modder/build/bin/UCC/tests/rush"
printf 'tests\n7\nrush\n0\n' >"$work/metadata/deeper/rush.ucc"
echo '{"items": [{"defindex": 7, "itemid": "1"}]}' >"$work/server/items.json"
start_server
echo "127.0.0.1:$server_port" | tee "$work/modder/vorlune2/server.txt" >"$work/player/vorlune2/server.txt"

# The server's operator has not listed the modder yet.
upload "could not be recorded"
sed -n 's/.*OnlineUser initialized: //p' "$work/modder.log" >"$work/server/publishers.txt"
kill $server
wait $server
start_server
upload "New mapper file uploaded"

echo '{"mission": "Beta/Rush.mission", "downloaded": true, "expect": "lost", "actions": []}' >"$work/plan.json"
timeout 900 "$work/player/build/bin/playthrough" "$work/plan.json" --player-folder "$work/player"
