#include "tools/kzassets/texture.h"

#include "host/types.h"

#include <algorithm>
#include <memory>
#include <vector>

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#pragma GCC diagnostic ignored "-Wshadow"
#define STB_IMAGE_STATIC
#define STB_IMAGE_IMPLEMENTATION
#include <stb/stb_image.h>
#pragma GCC diagnostic pop

namespace {

struct Level {
    u32 mWidth;
    u32 mHeight;
    std::vector<u8> mPixels; // red, green, blue, alpha
};

// Half the size, never below 1. Colours count as much as they are opaque, so that edges do not darken.
Level Halve(const Level& from) {
    Level to{std::max(1u, from.mWidth / 2), std::max(1u, from.mHeight / 2), {}};
    for (u32 y = 0; y < to.mHeight; ++y) {
        for (u32 x = 0; x < to.mWidth; ++x) {
            u32 sums[4] = {};
            u32 plainSums[3] = {};
            for (u32 corner = 0; corner < 4; ++corner) {
                const u32 column = std::min(2 * x + corner % 2, from.mWidth - 1);
                const u32 row = std::min(2 * y + corner / 2, from.mHeight - 1);
                const u8* pixel = &from.mPixels[(row * from.mWidth + column) * 4];
                for (u32 i = 0; i < 3; ++i) {
                    sums[i] += pixel[i] * pixel[3];
                    plainSums[i] += pixel[i];
                }
                sums[3] += pixel[3];
            }
            for (u32 i = 0; i < 3; ++i)
                to.mPixels.push_back(static_cast<u8>(sums[3] ? sums[i] / sums[3] : plainSums[i] / 4));
            to.mPixels.push_back(static_cast<u8>((sums[3] + 2) / 4));
        }
    }
    return to;
}

} // namespace

std::string CompileTexture(const std::filesystem::path& picture, std::string* error) {
    int width = 0;
    int height = 0;
    const std::unique_ptr<u8, void (*)(void*)> pixels(stbi_load(picture.c_str(), &width, &height, nullptr, 4),
                                                      &stbi_image_free);
    if (!pixels) {
        *error = stbi_failure_reason();
        return {};
    }
    std::vector<Level> levels;
    levels.push_back({static_cast<u32>(width), static_cast<u32>(height),
                      std::vector<u8>(pixels.get(), pixels.get() + size_t(width) * size_t(height) * 4)});
    while (levels.back().mWidth > 1 || levels.back().mHeight > 1)
        levels.push_back(Halve(levels.back()));

    // No copy of the pixels for the processor, then a DDS file of plain 32-bit colours.
    std::string file(1, '\0');
    file += "DDS ";
    const u32 header[31] = {124,
                            0x2100F, // size, pixel format, pitch and mip count are given
                            levels[0].mHeight,
                            levels[0].mWidth,
                            levels[0].mWidth * 4,
                            0,
                            static_cast<u32>(levels.size()),
                            0,
                            0,
                            0,
                            0,
                            0,
                            0,
                            0,
                            0,
                            0,
                            0,
                            0,
                            32,
                            0x41,
                            0,
                            32,
                            0x000000FF,
                            0x0000FF00,
                            0x00FF0000,
                            0xFF000000,
                            0x401008, // a texture with mip levels
                            0,
                            0,
                            0,
                            0};
    file.append(reinterpret_cast<const char*>(header), sizeof header);
    for (const Level& level : levels)
        file.append(reinterpret_cast<const char*>(level.mPixels.data()), level.mPixels.size());
    return file;
}
