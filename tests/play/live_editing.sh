#!/usr/bin/env bash
# live_editing.sh PROGRAM: changes what the running game is made of, through its debug channel; runs it from packs alone.
source "$(dirname "$0")/common.bash"

start() { # LOG OPTION...
  log=$work/$1.log
  shift
  # Without a graphics card shadows alone take half a second a frame.
  "$work/build/bin/vorlune2" -skiplauncher -shadows 0 -debugport $port "$@" >"$log" 2>&1 &
  game=$!
}
wait_for_line() { wait_for grep -F "$1" "$log"; }
expect() { # STATUS COMMAND...
  local expected=$1 status=0
  shift
  "$@" || status=$?
  [ $status -eq "$expected" ] || fail "status $status in place of $expected: $*"
}
build() { "$tools/kzassets" build "$@" "$work/content" "$work/build/bin"; }
settings=$work/content/Gameplay/settings.engine.json
set_music() { sed -i "s/\"mMusicVolume\": [^,]*/\"mMusicVolume\": $1/" "$settings"; }

mkdir -p "$work/build/bin"
cp "$1" "$work/build/bin/"
cp -r "$(dirname "$0")/../../content" "$work"
cat >"$work/build/bin/loglevels.xml" <<'END'
<LogLevels level="verbose">
  <Category name="Audio" level="verbose"/>
  <Listener name="DebugChannel" level="verbose"/>
  <Listener name="Debugger" level="verbose"/>
</LogLevels>
END
build
expect 3 debug --time 0.1 'cheat 1'

start edited
wait_for debug
expect 0 debug 'cheat 1' 'cheat 1'
expect 1 debug 'cheat' 2>/dev/null
expect 1 debug 'no such command' 2>/dev/null
expect 1 debug 'serializemember Gameplay/settings.engine mNoSuchMember' >/dev/null

# The game has places for five tools at a time. The others wait for their turn.
waiting=()
for _ in {1..10}; do
  debug --time 100 'cheat 1' &
  waiting+=($!)
done
for tool in "${waiting[@]}"; do
  expect 0 wait "$tool"
done

# A tool of another account is refused, and says so. Only root can start one.
if stranger=(setpriv --reuid 65534 --clear-groups "$tools/kzdebug") && "${stranger[@]}" --commands >/dev/null 2>&1; then
  expect 3 "${stranger[@]}" --port $port --assets "$work"
fi

# A source changes, and the game with it.
set_music 0.125
build --reload=$port
wait_for_line 'Updated Music Volume: 0.125'

# A mistake reaches nobody, and the next build mends it.
set_music '"loud"'
expect 1 build --reload=$port
set_music 0.25
build --reload=$port
wait_for_line 'Updated Music Volume: 0.25'

# This game does not read what is built for another copy of it.
mkdir -p "$work/other/build/bin" "$work/small/Gameplay"
cp "$settings" "$work/small/Gameplay"
expect 1 "$tools/kzassets" build --reload=$port "$work/small" "$work/other/build/bin" 2>&1 | tee "$work/other.log"
grep -F "$work/compiledassets/win32/Gameplay/settings.enginebin, which has not changed" "$work/other.log" ||
  fail "the build has not said which file the game reads"

# A new asset, and one member without any source. Bytes that are no number leave it alone.
cp "$settings" "$work/content/Gameplay/settings.new.json"
build --reload=$port
wait_for_line 'Adding Gameplay\settings.new to the RAD'
printf '\0\0\0\077!' >"$work/member"
expect 1 debug "serializemember Gameplay/settings.engine mAudioSettings.mMusicVolume @$work/member" >/dev/null
truncate -s 4 "$work/member"
expect 0 debug --time 120 --until 'Updated Music Volume: 0.5' \
  "serializemember Gameplay/settings.engine mAudioSettings.mMusicVolume @$work/member" >/dev/null
end_game

# Packs are all that a game needs.
build --packs
mv "$work/compiledassets" "$work/served"
start packed
wait_for_line 'Mode loaded'

# A tool that waits for a busy game goes on with the next one if that ends.
kill -STOP $game
debug --time 120 'cheat 1' 2>/dev/null &
tool=$!
has_asked() { [ "$(grep -c "vorlune2-debug-$port" /proc/net/unix)" -ge 2 ]; }
wait_for has_asked
kill -KILL $game
wait $game 2>/dev/null || true
start packed
expect 0 wait $tool
end_game
rm "$work"/build/bin/data*.kzz

# A game without compiled assets gets them from the tool, and ends when there is none.
# The game sends no log lines to a tool that is this busy, so the test reads the game's own log.
start served -assetsfromamp
"$tools/kzdebug" --port $port --time 120 --assets "$work/served/win32" &
server=$!
wait_for_line 'Mode loaded'
end_game
expect 0 wait $server
server=
start alone -assetsfromamp
wait_for_line 'over the debug channel'
end_game
