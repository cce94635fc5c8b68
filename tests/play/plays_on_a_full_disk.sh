#!/usr/bin/env bash
# plays_on_a_full_disk.sh PROGRAM: the graphics driver finds no room for its shader cache, or would take the last room,
# which the player's progress needs.
source "$(dirname "$0")/common.bash"
mkdir "$XDG_CACHE_HOME"
export size
on_small_disk() { exec unshare -rm bash -c 'mount -t tmpfs -o size=$size none "$XDG_CACHE_HOME" && exec "$@"' _ "$@"; }
plays_or_ended() { grep "Checkpoint save successful" "$work/log" || ! kill -0 $game; }

for size in 64k 1400k; do
  (on_small_disk true) || exit 77 # The system allows no mount.
  : >"$work/log"
  [ $size = 64k ] || export XDG_DATA_HOME=$XDG_CACHE_HOME
  on_small_disk "$1" -skiplauncher -debugport 0 -gfx_quality 0 -windowsize 160 120 -mode GameplayMode \
    -mission Beta/Landfall.mission >"$work/log" 2>&1 &
  game=$!
  wait_for plays_or_ended
  end_game
  ! grep "the disk is full" "$work/log" || fail "the player's progress has no room"
done
