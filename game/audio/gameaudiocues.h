#pragma once

// The names of the game's cue types; a type is the index. They name events of the sound banks.

#include "host/types.h"

#include <span>

std::span<const char* const> GetGameAudioCueNames();
