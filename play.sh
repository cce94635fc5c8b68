#!/usr/bin/env bash
# Builds what changed, compiles the content and starts the game with the arguments given.
source "$(dirname "$0")/scripts/prepare.sh"

build_house release vorlune2 kzassets kzdebug
build/bin/kzassets build content build/bin
exec build/bin/vorlune2 "$@"
