#pragma once

// Identifies the content that decides a match, such as towers and levels, so that two players can compare theirs. It
// depends on the sources alone, because another compiler may round the numbers in their assets differently.

#include "tools/kzassets/database.h"

// The database's assets must be those of the sources.
std::string MakeMatchVersion(const std::filesystem::path& contentFolder, const BuiltAssets& sources,
                             const std::vector<DatabaseAsset>& assets);
