#pragma once

// Turns one HLSL shader into code for a graphics device and tells what it uses. Any thread.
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

// What a stage takes from the one before it (the vertex shader from the vertex buffers), or hands to the next.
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

// The source's #line directives say where its errors are reported. False with one line for each error.
bool CompileHlsl(const std::string& source, const std::string& entryPoint, host::graphics::ShaderStage stage,
                 HlslShader* shader, std::string* errors);
