// effectcompiler SOURCE OUT: compiles an effect into the file that the game reads.
// effectcompiler --shader STAGE ENTRYPOINT: one HLSL shader from standard input to standard output, or its
// errors and exit status 1. The game runs this on shaders that its device refuses.

#include "tools/effectcompiler/effectcompiler.h"
#include "tools/effectcompiler/hlsl.h"

#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <iostream>
#include <iterator>

static int CompileShader(const char* stage, const char* entryPoint) {
    constexpr unsigned cMostSeconds = 60;
    alarm(cMostSeconds); // the game waits
    const std::string source(std::istreambuf_iterator<char>(std::cin), {});
    HlslShader shader;
    std::string errors;
    const bool isCompiled = CompileHlsl(
        source, entryPoint, static_cast<host::graphics::ShaderStage>(std::atoi(stage)), &shader, &errors);
    if (isCompiled)
        errors.assign(shader.code.begin(), shader.code.end());
    std::cout.write(errors.data(), std::ssize(errors)).flush();
    return isCompiled ? 0 : 1;
}

int main(int argumentCount, char** arguments) {
    if (argumentCount == 4 && std::strcmp(arguments[1], "--shader") == 0)
        return CompileShader(arguments[2], arguments[3]);
    if (argumentCount != 3) {
        std::fputs("effectcompiler SOURCE OUT\n", stderr);
        return 2;
    }
    const CompiledEffect effect = CompileEffect(arguments[1]);
    for (const std::string& error : effect.errors)
        std::fprintf(stderr, "%s\n", error.c_str());
    if (!effect.errors.empty())
        return 1;
    std::ofstream file(arguments[2], std::ios::binary);
    file.write(reinterpret_cast<const char*>(effect.file.data()), std::ssize(effect.file));
    file.close();
    if (!file)
        std::fprintf(stderr, "%s: cannot be written\n", arguments[2]);
    return file ? 0 : 1;
}
