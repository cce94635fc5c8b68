#!/usr/bin/env bash
# launcher.sh PROGRAM: changes the choices in the launcher and presses Play, under a display of its own. The game must
# start with those choices, also beside a commandline.txt, and reach the main menu. The choices beside the program, which
# several players may share, are those of a new player and stay as they are. While a message box is open, the launcher must
# ignore clicks. With KZ_PICTURES set to a folder, it leaves a picture of the launcher there.
source "$(dirname "$0")/common.bash"

# The program writes its logs beside itself, so this one gets a folder of its own. The blank in its name must do no harm.
bin="$work/my games/build/bin"
mkdir -p "$bin"
cp -r "$1" "$tools/launcher" "$bin"
ln -s "$tools"/*.so "$tools"/*.msscmp "$tools/rad.radbin" "$bin"
ln -s "$tools/../../compiledassets" "$bin/../.."
cd "$bin"
printf %s "-nomusic -debugport $port" >commandline.txt

# No resolution, a full screen, the lowest quality and no vsync.
printf '\3\0\0\0%14s' '' | tr ' ' '\0' | tee launcher.settings >"$work/shared"

# There is no file manager.
mkdir "$work/programs"
printf '#!/bin/sh\nexit 3\n' >"$work/programs/xdg-open"
chmod +x "$work/programs/xdg-open"
export PATH="$work/programs:$PATH"

start_display 1024x768
./vorlune2 >"$work/log" 2>&1 &
game=$!

wait_for xdotool search --onlyvisible --name 'Vorlune 2 Launcher'
if xdotool search --onlyvisible --name '^Vorlune 2$'; then
  echo "The game's own window shows beside the launcher."
  exit 1
fi
launcher=$(xdotool search --onlyvisible --name 'Vorlune 2 Launcher')
xdotool windowfocus --sync "$launcher"
if [ -n "${KZ_PICTURES:-}" ]; then
  sleep 5
  import -window root "$KZ_PICTURES/launcher.png"
fi
# Tab leads from Play to the slider, Report Bug and Windowed Mode.
xdotool key Tab Home Tab space
wait_for xdotool search --onlyvisible --name '^Error$'
xdotool mousemove --window "$launcher" 658 581 click 1 # Play
xdotool windowfocus --sync "$(xdotool search --onlyvisible --name '^Error$')" key Return
is_answered() { ! xdotool search --onlyvisible --name '^Error$'; }
wait_for is_answered
xdotool windowfocus --sync "$launcher" key Tab space shift+Tab shift+Tab Return

wait_for grep -q -- '-nomusic .*-skiplauncher -windowsize 1024 768 -rendersize 1024 768 -gfx_quality 0' "$work/log"
wait_for xdotool search --onlyvisible --name '^Vorlune 2$'
menu_is_loaded() { sed -n '/-skiplauncher/,$p' "$work/log" | grep -q 'Mode loaded'; }
wait_for menu_is_loaded
test -s "$work/vorlune2/launcher.settings"
cmp launcher.settings "$work/shared"
end_game
! grep ASSERT "$work/log"
