#pragma once

#include "tools/kzassets/cache.h"

struct PackedAsset {
    std::string mName;
    std::string mBytes;
    u64 mTime = 0; // of two packs that hold the same asset, the game takes the newer one
    // The database entry. A dependency must be in the game already, or come earlier in the list.
    u32 mClassHash = 0;
    std::vector<std::string> mDependencies;
};

// Returns true for the bytes of an asset that no server would take, not even in a pack of its own.
bool IsTooLargeToPublish(const std::string& bytes);

// Writes a map, data0000.kzz, and the packs that it lists. The game reads a pack whole when it wants one of its
// assets, so the order of the list is kept. With entries, the map adds its assets to the game's database.
bool WritePacks(const std::filesystem::path& folder, std::vector<PackedAsset> files, bool hasEntries);
