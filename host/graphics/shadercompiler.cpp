#include "host/graphics/shadercompiler.h"

#include "host/graphics/program.h"

namespace host::graphics {

std::vector<u8> CompileShader(const std::string& source, const std::string& entryPoint, ShaderStage stage,
                              std::string* errors) {
    const ProgramResult result = RunProgram(
        "effectcompiler", {"--shader", std::to_string(static_cast<u32>(stage)), entryPoint}, source);
    if (result.status == 0)
        return {result.output.begin(), result.output.end()};
    *errors = result.output;
    return {};
}

} // namespace host::graphics
