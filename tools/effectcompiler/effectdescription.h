#pragma once

// The description at the head of an effect's source, checked and expanded: each variant becomes a technique, and
// names become the codes that effect files store.

#include "host/types.h"

#include <array>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

// Line numbers refer to the effect's own file.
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
    // The bytes are the minification and magnification filters, the address modes for u, v and w, and an unused one.
    // The default is linear filtering with wrapping.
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
