#!/usr/bin/env bash
# live_editing.sh PROGRAM: changes what the running game is made of, through its debug channel; runs it from packs alone.
set -euo pipefail
tools=$(dirname "$1")
content=$(cd "$(dirname "${BASH_SOURCE[0]}")/../../content" && pwd)
work=$(mktemp -d)
port=$((21000 + $$ % 10000))
games=()
unset DISPLAY WAYLAND_DISPLAY

end() {
  local status=$?
  [ $status -eq 0 ] || tail -n 60 "$work"/*.log
  kill -KILL "${games[@]}" 2>/dev/null || true
  rm -rf "$work"
}
trap end EXIT

fail() { echo "FAILED: $*"; exit 1; }
game() { # LOG OPTION...
  local log=$1
  shift
  # Without a graphics card shadows alone take half a second a frame.
  "$work/build/bin/vorlune2" -skiplauncher -shadows 0 -debugport $port "$@" >"$work/$log.log" 2>&1 &
  games+=($!)
}
quit() { kill -TERM "${games[-1]}" && wait "${games[-1]}" || fail "the game ended with status $?"; }
debug() { "$tools/kzdebug" --port $port --time 120 "$@"; }
expect() { # STATUS COMMAND...
  local expected=$1 status=0
  shift
  "$@" || status=$?
  [ $status -eq "$expected" ] || fail "status $status in place of $expected: $*"
}
wait_for() { # LOG TEXT
  for _ in {1..24000}; do
    ! grep -qsF "$2" "$work/$1.log" || return 0
    sleep 0.01
  done
  fail "the game does not say: $2"
}
build() { "$tools/kzassets" build "$@" "$work/content" "$work/build/bin"; }
settings=$work/content/Gameplay/settings.engine.json
set_music() { sed -i "s/\"mMusicVolume\": [^,]*/\"mMusicVolume\": $1/" "$settings"; }

mkdir -p "$work/build/bin"
cp "$1" "$work/build/bin/"
cp -r "$content" "$work/content"
cat >"$work/build/bin/loglevels.xml" <<'END'
<LogLevels level="verbose">
  <Category name="Audio" level="verbose"/>
  <Listener name="DebugChannel" level="verbose"/>
  <Listener name="Debugger" level="verbose"/>
</LogLevels>
END
build
expect 3 debug --time 0.1 'cheat 1'

game edited
expect 0 debug 'cheat 1' 'cheat 1'
expect 1 debug 'cheat' 2>/dev/null
expect 1 debug 'no such command' 2>/dev/null
expect 1 debug 'serializemember Gameplay/settings.engine mNoSuchMember' >/dev/null

# A source changes, and the game with it.
set_music 0.125
build --reload=$port
wait_for edited 'Updated Music Volume: 0.125'

# A mistake reaches nobody, and the next build mends it.
set_music '"loud"'
expect 1 build --reload=$port
set_music 0.25
build --reload=$port
wait_for edited 'Updated Music Volume: 0.25'

# A new asset, and one member without any source. Bytes that are no number leave it alone.
cp "$settings" "$work/content/Gameplay/settings.new.json"
build --reload=$port
wait_for edited 'Adding Gameplay\settings.new to the RAD'
printf '\0\0\0\077!' >"$work/member"
expect 1 debug "serializemember Gameplay/settings.engine mAudioSettings.mMusicVolume @$work/member" >/dev/null
truncate -s 4 "$work/member"
expect 0 debug --until 'Updated Music Volume: 0.5' \
  "serializemember Gameplay/settings.engine mAudioSettings.mMusicVolume @$work/member" >/dev/null
quit

# Packs are all that a game needs.
build --packs
mv "$work/compiledassets" "$work/served"
game packed
wait_for packed 'Mode loaded'
quit
rm "$work"/build/bin/data*.kzz

# A game without compiled assets gets them from the tool, and ends when there is none.
# The game sends no log lines to a tool that is this busy, so the test reads the game's own log.
game served -assetsfromamp
debug --assets "$work/served/win32" &
server=$!
wait_for served 'Mode loaded'
quit
expect 0 wait $server
game alone -assetsfromamp
wait_for alone 'over the debug channel'
quit
