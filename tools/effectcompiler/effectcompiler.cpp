/*
 * Runs the program "effectcompiler" on the source and splits its output into the parts of a
 * CompiledEffect. A leading '+' marks a dependency, another character an error, and this marker is
 * cut off. A nonzero status turns the output itself into an error.
 */
#include "tools/effectcompiler/effectcompiler.h"

#include "host/graphics/program.h"

#include <sstream>

CompiledEffect CompileEffect(const std::filesystem::path& source) {
    const host::graphics::ProgramResult result =
        host::graphics::RunProgram("effectcompiler", {"--effect", source.string()}, {});
    CompiledEffect effect;
    if (result.status != 0) {
        effect.dependencies.push_back(source);
        effect.errors.push_back(source.string() + ": " + result.output +
                                ", most likely over the latest change");
        return effect;
    }
    // The output has a line for each dependency and each error, then an empty line, then the file.
    std::istringstream lines(result.output);
    for (std::string line; std::getline(lines, line) && !line.empty();) {
        if (line[0] == '+')
            effect.dependencies.push_back(line.substr(1));
        else
            effect.errors.push_back(line.substr(1));
    }
    // Reading the empty line consumed its newline, so the position is that of the file's first
    // byte.
    const auto file = result.output.begin() + lines.tellg();
    effect.file.assign(file, result.output.end());
    return effect;
}
