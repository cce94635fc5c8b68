#!/usr/bin/env bash
# user_content.sh PROGRAM: a modder packs a mission and publishes it with the tool mode, through a server on the
# loopback address. A second player who owns its item downloads it, finds it in the menus and plays it.
set -euo pipefail
tools=$(dirname "$1")
content=$(cd "$(dirname "${BASH_SOURCE[0]}")/../../content" && pwd)
work=$(mktemp -d)
server= game=
trap 'kill $game $server 2>/dev/null; rm -rf "$work"' EXIT
unset DISPLAY WAYLAND_DISPLAY

wait_for() { # FILE TEXT
  for _ in $(seq 3000); do
    ! grep -qsF "$2" "$1" || return 0
    sleep 0.1
  done
  echo "FAILED: $1 does not say: $2"
  cat "$1"
  exit 1
}
# Content is uploaded from and downloaded to the program's folder, so each player gets a copy of the game.
install_game() { # PLAYER PROGRAM
  mkdir -p "$work/$1/build/bin" "$work/$1/vorlune2"
  cp "$tools/$2" "$work/$1/build/bin"
  ln -s "$tools"/*.msscmp "$tools/rad.radbin" "$work/$1/build/bin"
  ln -s "$tools/../../compiledassets" "$work/$1"
}
start_server() {
  "$tools/kzserver" "$work/server" --address 127.0.0.1 --port "${port:-0}" >"$work/server.log" 2>&1 &
  server=$!
  wait_for "$work/server.log" Listening
  port=$(sed -n 's/^Listening on .*://p' "$work/server.log")
}
upload() { # EXPECTED-TEXT
  XDG_DATA_HOME=$work/modder "$work/modder/build/bin/vorlune2" -skiplauncher -mode ToolMode -tool uccuploader \
    -gfx_quality 0 -windowsize 64 64 -debugport 0 <<<"$work/metadata" >"$work/modder.log" 2>&1 &
  game=$!
  wait_for "$work/modder.log" "$1"
  kill $game
  wait $game
  game=
  rm -f "$work/last.log" && mv "$work/modder.log" "$work/last.log"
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
echo "127.0.0.1:$port" | tee "$work/modder/vorlune2/server.txt" >"$work/player/vorlune2/server.txt"

# The server's operator has not listed the modder yet.
upload "could not be recorded"
sed -n 's/.*OnlineUser initialized: //p' "$work/last.log" >"$work/server/publishers.txt"
kill $server
wait $server
rm "$work/server.log"
start_server
upload "New mapper file uploaded"

echo '{"mission": "Beta/Rush.mission", "downloaded": true, "expect": "lost", "actions": []}' >"$work/plan.json"
timeout 900 "$work/player/build/bin/playthrough" "$work/plan.json" --player-folder "$work/player"
