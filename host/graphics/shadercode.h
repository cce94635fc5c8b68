#pragma once

// The compiled form of a shader, which the shader compiler writes and a device reads. It holds GLSL text and
// a vertex shader's inputs. A signature and a checksum make sure that damaged or foreign code is rejected
// before it reaches a driver.

#include "host/graphics/resources.h"

#include <optional>
#include <span>
#include <string_view>

namespace host::graphics {

struct ShaderCode {
    ShaderStage stage = ShaderStage::Vertex;
    std::vector<ShaderInput> inputs;
    std::string text;
};

std::vector<u8> WriteShaderCode(const ShaderCode& code);
std::optional<ShaderCode> ReadShaderCode(std::span<const u8> bytes);

// Returns the attribute location that all layouts and vertex shaders use for a semantic, or -1 if it has
// none.
i32 GetInputLocation(std::string_view semantic, u32 index);

} // namespace host::graphics
