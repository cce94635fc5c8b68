#pragma once

// Finds names that nothing defines, such as those of events, bones and projectiles (names.h). The game would only play
// or draw less than its author expects.

#include "tools/kzassets/database.h"

// Returns "FILE:LINE: text" for each. All sources must have been compiled, or names would be missing that they define.
std::vector<std::string> CheckNames(const std::filesystem::path& contentFolder, const BuiltAssets& assets,
                                    const Database& database);
