#pragma once

#include "tools/kzassets/compilers.h"

// Opens a movie in the root movie, as the game does, and reports what its log then says: unknown types and members, and
// errors of its script. Notes the files that were read. Without a root movie in the content, nothing can be known.
void CheckMovie(const std::filesystem::path& contentFolder, const std::string& source, CompiledAsset* asset);
