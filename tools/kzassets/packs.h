#pragma once

#include "tools/kzassets/cache.h"

// Packs the compiled assets into files beside the program: a map, data0000.kzz, and the packs that it lists.
// Each is read whole when the game wants one of its assets, so an asset lies beside those of its folder.
bool WritePacks(const std::filesystem::path& programFolder, const std::filesystem::path& compiledFolder,
                const BuiltAssets& assets);
