#pragma once

// Compiles one HLSL shader for the graphics device and reports the resources that it uses. It is thread-safe.
//
// The device has one slot for a texture and its sampler: what is declared as t3 is sampled through s3.

#include "host/graphics/shadercode.h"

#include <string>
#include <vector>

enum class HlslType { Float, Int, Bool };

struct HlslConstant {
    std::string name;
    HlslType type = HlslType::Float;
    u32 size = 0; // in bytes
    u32 offset = 0;

    bool operator==(const HlslConstant&) const = default;
};

struct HlslConstantBuffer {
    std::string name;
    u32 slot = 0;
    std::vector<HlslConstant> constants;

    bool operator==(const HlslConstantBuffer&) const = default;
};

struct HlslTexture {
    std::string name;
    u32 slot = 0;

    bool operator==(const HlslTexture&) const = default;
};

// An input or output of a shader stage. The vertex shader's inputs come from the vertex buffers.
struct HlslValue {
    i32 location = 0;     // one for each semantic
    std::string semantic; // "TEXCOORD0"
    std::string type;     // "float2"
};

struct HlslShader {
    std::vector<u8> code;
    std::vector<HlslValue> inputs;
    std::vector<HlslValue> outputs; // empty for pixel shaders
    bool writesPosition = false;
    std::vector<HlslConstantBuffer> constantBuffers;
    std::vector<HlslTexture> textures;
    bool usesStructuredBuffers = false;
};

// Errors are located by the source's #line directives. On failure it returns false, with one line for each error.
bool CompileHlsl(const std::string& source, const std::string& entryPoint, host::graphics::ShaderStage stage,
                 HlslShader* shader, std::string* errors);
