#pragma once

// The path of a camera flight, from "CurveEditor/NAME.curve.json":
//     { "points": [[0, -900, 500], [400, -300, 350], [0, 200, 300]], "lookAt": [[0, 0, 0], [90, 300, 30]] }
// The camera passes through the points. "lookAt" holds at most two points, and the view moves from the first to
// the second on the way.

#include "tools/kzassets/compilers.h"

void CompileCurve(const std::filesystem::path& path, CompiledAsset* asset);
