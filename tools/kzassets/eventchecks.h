#pragma once

// Finds missions that lack an events file whose events their towers, mobs or scripts trigger. The game would play none of
// those sounds and effects.

#include "tools/kzassets/cache.h"

// Returns "FILE:LINE: text" for each. All sources must have been compiled.
std::vector<std::string> CheckMissionEvents(const std::filesystem::path& contentFolder,
                                            const BuiltAssets& assets);
