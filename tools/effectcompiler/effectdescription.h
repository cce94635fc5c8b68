#pragma once

// What an effect's source says besides its shaders, checked and spelled out: variants as techniques of their
// own, names as the codes that effect files store.

#include "host/types.h"

#include <array>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

// The lines are those of the effect's own file.
struct PassDescription {
    u32 line = 1;
    std::string name;
    std::string entryPoints[3]; // of the vertex, pixel and geometry shader; empty for none
    std::string layout;
    std::vector<std::pair<u8, u8>> states; // render state and value
};

struct TechniqueDescription {
    std::string name;
    std::string variantFormat;
    std::string macros; // #define lines
    std::vector<PassDescription> passes;
};

struct EffectSampler {
    u32 line = 1;
    // Minifying and magnifying filter, address modes of u, v and w, an unused one. Linear and wrapping at
    // first.
    std::array<u8, 6> bytes = {6, 2, 1, 1, 1, 0};
    f32 mipBias = 0;
};

struct EffectDefault {
    u32 line = 1;
    std::vector<f64> values;
};

struct EffectDescription {
    std::vector<TechniqueDescription> techniques;
    std::map<std::string, EffectSampler> samplers; // by texture
    std::map<std::string, EffectDefault> defaults; // by constant
    std::string text;                              // the HLSL with its includes
};

EffectDescription ReadEffectDescription(const std::filesystem::path& source,
                                        std::vector<std::filesystem::path>* dependencies,
                                        std::vector<std::string>* errors);
