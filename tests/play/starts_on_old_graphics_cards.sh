#!/usr/bin/env bash
# starts_on_old_graphics_cards.sh PROGRAM: where the graphics card has too old an OpenGL, the game starts once more without
# the card, with the same options. It says what is missing if that fails too.
source "$(dirname "$0")/common.bash"
program=$(realpath "$1")
cd "$work"

# A card with OpenGL 4.1.
cc -shared -fPIC -o card.so -x c - <<'END'
#include <stdlib.h>
__attribute__((constructor)) static void start(void) {
  getenv("LIBGL_ALWAYS_SOFTWARE") ? unsetenv("MESA_GL_VERSION_OVERRIDE") : setenv("MESA_GL_VERSION_OVERRIDE", "4.1", 1);
}
END
options=(-skiplauncher -debugport 0 -gfx_quality 0 -windowsize 160 120 -record "$work/a recording")
count_starts() { grep -cF "General: Command Line Args: ${options[*]:0:8} -record \"$work/a recording\"" log; }

start_display 640x480
export ASAN_OPTIONS="$ASAN_OPTIONS:verify_asan_link_order=0"
LD_PRELOAD=$work/card.so "$program" "${options[@]}" >log 2>&1 &
game=$!
wait_for grep "Mode loaded" log
[ "$(count_starts)" -eq 2 ] || fail "the game has not started twice with its options"
end_game

unset DISPLAY
status=0
MESA_GL_VERSION_OVERRIDE=4.1 timeout 300 "$program" "${options[@]}" >log 2>&1 || status=$?
[ $status -eq 1 ] || fail "the game has ended with status $status"
[ "$(count_starts)" -eq 2 ] || fail "the game has not started twice"
grep "The game needs OpenGL 4.5" log
