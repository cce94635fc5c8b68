#pragma once

// Compiles HLSL at run time. The separate program "effectcompiler" does the work, so source that crashes the
// compiler cannot crash the game.

#include "host/graphics/resources.h"

namespace host::graphics {

// Returns code for Device::CreateShader. On failure, it returns an empty array and sets `errors`.
std::vector<u8> CompileShader(const std::string& source, const std::string& entryPoint, ShaderStage stage,
                              std::string* errors);

} // namespace host::graphics
