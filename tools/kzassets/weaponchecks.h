#pragma once

// Finds towers that never fire or whose shots do nothing, and auras that no projectile hands on. This depends on several
// records: a tower, its projectiles, their auras and the items for the tower.

#include "tools/kzassets/cache.h"

// Returns "FILE:LINE: text" for each. All sources must have been compiled.
std::vector<std::string> CheckWeapons(const std::filesystem::path& contentFolder, const BuiltAssets& assets);
