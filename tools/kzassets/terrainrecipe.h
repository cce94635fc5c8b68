#pragma once

// Computes a recipe for a heightfield or a mask. content/terrain.md describes the language.

#include "tools/kzassets/compilers.h"

// A square of values from 0 to 1, with the terrain's far edge first. Empty when the recipe has a mistake; the asset
// receives an error for each.
std::vector<f32> EvaluateTerrainRecipe(const std::filesystem::path& path, bool isHeightfield,
                                       CompiledAsset* asset);
