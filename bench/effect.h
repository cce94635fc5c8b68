#pragma once

// A graphics device without a window, and effects of a benchmark's own.

#include "engine/fileio/kzstream.h"
#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/graphics/effectsframework/kzeffect.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include <unistd.h>

namespace bench {

// Ends the program when there can be no device. Whatever it makes must be gone before it.
class Device {
public:
    explicit Device(u32 size) {
        KZWindowRecord window;
        KZGraphicsDevice::Create()->SetWindow({nullptr, size, size}, &window);
        gpGraphicsDevice->RenderThreadInitialize();
        if (!gpGraphicsDevice->IsReady())
            std::exit(1);
        KZEffect::InitializeRegistries();
    }
    ~Device() {
        KZEffect::ShutdownRegistries();
        delete gpGraphicsDevice;
    }
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;
};

// From an effect's source, which may include what all effects share.
inline KZRef<KZEffect> CompileEffect(const char* source) {
    namespace fs = std::filesystem;
    const fs::path programs = fs::read_symlink("/proc/self/exe").parent_path();
    const fs::path folder = fs::temp_directory_path() / ("effect" + std::to_string(getpid()));
    const fs::path compiled = folder / "bench.out";
    fs::create_directories(folder);
    fs::copy(programs / "../../content/Shaders/globals.hlsl", folder);
    std::ofstream(folder / "bench.fx") << source;
    auto effect = KZRef<KZEffect>::Adopt(gpGraphicsDevice->CreateEffect());
    KZStream stream;
    const std::string command = (programs / "effectcompiler").string() + " " +
                                (folder / "bench.fx").string() + " " + compiled.string();
    if (std::system(command.c_str()) != 0 || !stream.OpenAndReadAll(compiled.c_str()) ||
        !effect->Read("bench.fx", &stream))
        std::exit(1);
    fs::remove_all(folder);
    return effect;
}

} // namespace bench
