#!/usr/bin/env bash
# outlives_the_sound_server.sh PROGRAM: restarts the sound server while the game plays. The game must be heard again.
source "$(dirname "$0")/common.bash"

if ! command -v pulseaudio >/dev/null; then
  echo "SKIPPED: $(basename "$0") needs the package pulseaudio, which only CI installs."
  exit 77
fi
export XDG_RUNTIME_DIR=$work HOME=$work PULSE_SERVER=unix:$work/sound
export ASAN_OPTIONS=detect_leaks=0 # What the sound libraries leak is not the game's.
start_server() {
  rm -f "$work/sound"
  pulseaudio -n --daemonize=no --exit-idle-time=-1 --use-pid-file=no -L module-null-sink \
    -L "module-native-protocol-unix socket=$work/sound auth-anonymous=1" >"$work/server.log" 2>&1 &
  server=$!
}
is_heard() { pactl list short sink-inputs | grep -q .; }

start_server
wait_for pactl info
"$1" -skiplauncher -debugport 0 >"$work/log" 2>&1 &
game=$!
wait_for is_heard

kill $server
wait $server || true
start_server
wait_for is_heard
end_game
