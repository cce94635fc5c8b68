// effectcompiler SOURCE OUT: compiles an effect into the file that the game reads.
//
// Two more forms serve our own programs and write to standard output:
// effectcompiler --effect SOURCE: the same, in the form that CompileEffect reads.
// effectcompiler --shader STAGE ENTRYPOINT: the code of one HLSL shader from standard input, or its errors
// and exit status 1. The game runs this on shaders that its device refuses.

#include "tools/effectcompiler/effectbuilder.h"
#include "tools/effectcompiler/hlsl.h"

#include <unistd.h>

#include <fstream>
#include <iostream>
#include <iterator>
#include <string_view>

static void Write(std::ostream& out, const std::vector<u8>& bytes) {
    out.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes)).flush();
}

static int CompileShader(const char* stage, const char* entryPoint) {
    const std::string source(std::istreambuf_iterator<char>(std::cin), {});
    HlslShader shader;
    std::string errors;
    if (!CompileHlsl(source, entryPoint, static_cast<host::graphics::ShaderStage>(std::atoi(stage)), &shader,
                     &errors)) {
        std::cout << errors;
        return 1;
    }
    Write(std::cout, shader.code);
    return 0;
}

static int HandOver(const CompiledEffect& effect) {
    for (const std::filesystem::path& dependency : effect.dependencies)
        std::cout << '+' << dependency.string() << '\n';
    for (const std::string& error : effect.errors)
        std::cout << '-' << error << '\n';
    std::cout << '\n';
    Write(std::cout, effect.file);
    return 0;
}

int main(int argumentCount, char** arguments) {
    const std::string_view option = argumentCount > 1 ? arguments[1] : "";
    if (option.starts_with("--")) {
        constexpr unsigned cMostSeconds = 120;
        alarm(cMostSeconds); // The caller is waiting, so the compiler must not hang.
    }
    if (option == "--shader" && argumentCount == 4)
        return CompileShader(arguments[2], arguments[3]);
    if (option == "--effect" && argumentCount == 3)
        return HandOver(BuildEffect(arguments[2]));
    if (argumentCount != 3) {
        std::cerr << "effectcompiler SOURCE OUT\n";
        return 2;
    }
    const CompiledEffect effect = BuildEffect(arguments[1]);
    for (const std::string& error : effect.errors)
        std::cerr << error << '\n';
    if (!effect.errors.empty())
        return 1;
    std::ofstream file(arguments[2], std::ios::binary);
    Write(file, effect.file);
    if (!file)
        std::cerr << arguments[2] << ": cannot be written\n";
    return file ? 0 : 1;
}
