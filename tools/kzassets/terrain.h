#pragma once

// Heightfields and masks, from a grey picture or from a recipe. content/terrain.md describes both.

#include "tools/kzassets/compilers.h"

void CompileHeightfield(const std::filesystem::path& path, CompiledAsset* asset);
void CompileMask(const std::filesystem::path& path, CompiledAsset* asset);
