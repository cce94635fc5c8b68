#!/usr/bin/env bash
# missing_effect.sh PROGRAM: the game says so and ends when one of its effects is missing.
set -euo pipefail
bin=$(dirname "$1")
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
unset DISPLAY WAYLAND_DISPLAY
mkdir -p "$work/build/bin"
cp "$1" "$bin/rad.radbin" "$work/build/bin/"
cp -r "$bin/../../compiledassets" "$work/"
rm "$work/compiledassets/win32/Shaders/quad.fxbin"
cd "$work/build/bin"
status=0
timeout 60 ./vorlune2 -skiplauncher >"$work/log" 2>&1 || status=$?
[ $status -eq 1 ] && grep -F "Game data files are corrupt. Please reinstall." "$work/log" || {
  echo "It ended with status $status."
  cat "$work/log"
  exit 1
}
