#pragma once

// The asset database that the game reads: each asset's name, class, and the assets that must be loaded before
// it.

#include "tools/kzassets/cache.h"

struct Database {
    std::string mFile;                  // rad.radbin
    std::vector<std::string> mWarnings; // "FILE:LINE: text"
};

// A text in a source that is the name of another asset makes that one a dependency.
Database MakeDatabase(const std::filesystem::path& contentFolder, const BuiltAssets& assets);
