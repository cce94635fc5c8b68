#pragma once

// The asset database that the game reads: each asset's name, class, and the assets that must be loaded before
// it.

#include "tools/kzassets/cache.h"

struct DatabaseAsset {
    std::string mName;
    u32 mClassHash = 0;
    std::vector<u32> mDependencies; // indices into the database
};

struct Database {
    std::vector<DatabaseAsset> mAssets;
    std::string mFile;                  // rad.radbin
    std::vector<std::string> mWarnings; // "FILE:LINE: text"
};

// A text in a source that is the name of another asset makes that one a dependency.
Database MakeDatabase(const std::filesystem::path& contentFolder, const BuiltAssets& assets);
