#pragma once

// Compiles HLSL while the program runs. The work is done by the program "effectcompiler" beside the running
// one, so that source which breaks the compiler breaks nothing else.

#include "host/graphics/resources.h"

namespace host::graphics {

// Code for Device::CreateShader. Empty with the reason.
std::vector<u8> CompileShader(const std::string& source, const std::string& entryPoint, ShaderStage stage,
                              std::string* errors);

} // namespace host::graphics
