#!/usr/bin/env bash
# Runs every test. ./test.sh address and ./test.sh thread run them under that sanitizer; further arguments go to
# ctest, as in ./test.sh release -R models.
source "$(dirname "$0")/scripts/prepare.sh"

preset=${1:-release}
shift || true
folder=build
[ "$preset" = release ] || folder=build/$preset
build_house "$preset"
ctest --test-dir "$folder" --output-on-failure --no-tests=error -j "$(nproc)" "$@"
