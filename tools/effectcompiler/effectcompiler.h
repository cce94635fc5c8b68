#pragma once

// Compiles an effect: an HLSL file that begins with a description of its techniques.
//
//     /* effect
//     {
//         "samplers": { "gSamplerBase": { "filter": "Linear", "address": "Wrap" } },
//         "defaults": { "gIntensity": 1.0 },
//         "states": { "Additive": { "Blend": true, "TargetFactor": "One", "DepthWrite": false } },
//         "techniques": [
//             { "name": "Solid", "vertex": "SolidVertex", "pixel": "SolidPixel", "layout": "PosUV" },
//             { "name": "Glow", "variants": [ "FOG", { "LIGHTS": [0, 1, 4] } ],
//               "vertex": "SolidVertex", "pixel": "GlowPixel", "layout": "PosUV",
//               "states": [ "Additive", { "Cull": "None" } ] }
//         ]
//     }
//     */
//     #include "common.hlsl"
//     ...
//
// Variants make a technique for every combination of values, named Glow_false_0 to Glow_true_4, and define the names
// given as macros (0 and 1 for switches). A technique of several passes has "passes", a list of objects with "name",
// "vertex", "pixel", "geometry", "layout" and "states". States are those of KZRenderState and KZTargetState;
// "Target1.WriteMask" refers to a render target other than the first. Samplers also take "min", "mag", "mip", "u",
// "v", "w" and "mipBias".
//
// Every constant buffer and texture needs a register, the same in all shaders; the texture in t3 is sampled through
// s3. Matrices are declared row_major and are the second operand, as in mul(position, gWorldMatrix). Each file is
// included only once.

#include "host/types.h"

#include <filesystem>
#include <string>
#include <vector>

struct CompiledEffect {
    std::vector<u8> file;                            // empty when there are errors
    std::vector<std::filesystem::path> dependencies; // every file read, the effect's own first
    std::vector<std::string> errors;                 // "FILE:LINE: text"
};

// Uses all cores and is thread-safe. The work runs in the separate program "effectcompiler", because faulty HLSL
// sometimes crashes the HLSL compiler.
CompiledEffect CompileEffect(const std::filesystem::path& source);
