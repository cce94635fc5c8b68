#pragma once

// The compiled form of a shader, as the shader compiler writes it and a device takes it: OpenGL's own
// language with a vertex shader's inputs, under a mark and a check sum, so that damaged or foreign code is
// refused before it reaches a driver.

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

// The place that every layout and vertex shader gives to a vertex value; -1 for a semantic without one.
i32 GetInputLocation(std::string_view semantic, u32 index);

} // namespace host::graphics
