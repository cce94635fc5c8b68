#pragma once

// The level compiler. It builds a world of the game's own blocks, checks it, and stores it as the editor does.
// content/levels.md describes the source.
//
// Both functions set up the engine's object and message managers while they run, so only one may run at a time,
// and no other thread may make records meanwhile.

#include "tools/kzassets/compilers.h"

// Compiles the text of a level.
void CompileLevel(const std::filesystem::path& contentFolder, const std::filesystem::path& path,
                  CompiledAsset* asset);

// Checks a map file that the editor has saved, and takes it as it is.
void CompileMapFile(const std::filesystem::path& contentFolder, const std::filesystem::path& path,
                    CompiledAsset* asset);
