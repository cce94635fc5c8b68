#!/usr/bin/env bash
# Runs every test. ./test.sh address and ./test.sh thread run them under that sanitizer; further arguments go to
# ctest and choose: ./test.sh -R models builds and runs the tests with "models" in their name.
source "$(dirname "$0")/scripts/prepare.sh"

preset=release
if [[ ${1:--} != -* ]]; then
  preset=$1
  shift
  grep -qF "\"name\": \"$preset\"" CMakePresets.json || {
    echo "There is no build \"$preset\". To run the tests with that word in their names: ./test.sh -R $preset" >&2
    exit 1
  }
fi
install_packages play
note=
install_packages test || note="Packages are missing, as the first lines say, so tests may have failed or been left out."
use_temporary_player_folder
[ "$("${CXX:-c++}" -dumpversion)" != 12 ] || warnings_are_errors=ON # CI has this compiler. Others warn of other things.
export TSAN_OPTIONS="ignore_noninstrumented_modules=1 ${TSAN_OPTIONS:-}" # the system's libraries hide their locks
configure_house "$preset" # so that ctest knows the tests, also in a folder that was made without GoogleTest
chosen=()
if [ $# -gt 0 ]; then
  mapfile -t chosen < <(ctest --test-dir "$folder" -N "$@" | sed -n 's/^ *Test *#[0-9]*: //p')
  [ ${#chosen[@]} -gt 0 ] || { echo "No test fits these arguments: $*" >&2; exit 1; }
fi
build_house "$preset" "${chosen[@]}"
results=$folder/Testing/Temporary
rm -f "$results/LastTestsFailed.log"
status=0
ctest --test-dir "$folder" --output-on-failure --no-tests=error -j "$(nproc)" "$@" || status=$?
grep -s '^SKIPPED: ' "$results/LastTest.log" || true
# The output above can be very long, and CI shows only its end.
[ ! -f "$results/LastTestsFailed.log" ] || scripts/showfailures.py "$results"
[ -z "$note" ] || echo "$note" >&2
exit $status
