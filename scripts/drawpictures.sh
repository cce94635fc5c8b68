#!/usr/bin/env bash
# Draws the pictures and the film that show the game itself again: those whose names are given, or all of them.
# It needs ffmpeg.
source "$(dirname "$0")/prepare.sh"

command -v ffmpeg >/dev/null || { echo "This needs ffmpeg. Install it first." >&2; exit 1; }
install_packages play
build_house release photographer playthrough
frames=$(mktemp -d)
trap 'rm -rf "$frames"' EXIT

# play PROGRAM ARGUMENT...: runs one of our programs, and shows what it printed only if it fails.
play() {
  "build/bin/$1" "${@:2}" -nodialogue &>"$frames/log" || { cat "$frames/log" >&2; exit 1; }
}

# shoot PLAN 'SECONDS COUNT INTERVAL' CAMERA OPTION...
shoot() {
  play photographer "tests/play/plans/$1.json" "$frames" "${@:2}"
}

# still PLAN SECONDS CAMERA WIDTH FILE. The picture is drawn at twice its size, which smooths its edges.
still() {
  shoot "$1" "$2 1 1" "$3" -windowsize $(($4 * 2)) $(($4 * 9 / 8))
  ffmpeg -v error -y -i "$frames/000.png" -vf "scale=$4:-1:flags=lanczos" -q:v 4 "$5"
}

[ $# -gt 0 ] || set -- Landfall TwoRoads SaltGate NightWatch Rivals launcher scene film
for name in "$@"; do
  case $name in
    Landfall) still landfall_gold 241.4 "" 896 content/Beta/Landfall.jpg ;;
    TwoRoads) still tworoads_gold 319.5 "" 896 content/Beta/TwoRoads.jpg ;;
    SaltGate) still saltgate_gold 273.9 "" 896 content/Beta/SaltGate.jpg ;;
    NightWatch) still nightwatch_gold 278.5 "0 -640 900 0 20 0" 896 content/Beta/NightWatch.jpg ;;
    Rivals) still network/rivals 88 "" 896 content/Beta/Rivals.jpg ;;
    launcher) still landfall_gold 241.4 "-640 -420 250 -215 -90 0" 1280 content/launcher/station.page.jpg ;;
    scene)
      play playthrough tests/play/plans/landfall_gold.json --seed 1 --pictures "$frames"
      ffmpeg -v error -y -i "$frames/wave07.png" -q:v 3 docs/scene.jpg
      ;;
    film)
      shoot landfall_gold "238 220 1" "560 -120 170 390 210 70  -420 -400 330 -290 10 0" -windowsize 640 360 -gfx_quality 3
      ffmpeg -v error -y -framerate 100/3 -i "$frames/%03d.png" -vf fade=in:0:10,fade=out:208:12 -pix_fmt yuv420p \
        -c:v libvpx-vp9 -crf 42 -b:v 0 content/media/landfall.webm
      ;;
    *) echo "There is no picture $name." >&2 && exit 1 ;;
  esac
done
