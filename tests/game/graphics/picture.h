#pragma once

// What the renderer has drawn, for tests to look at.

#include "engine/graphics/device/kzgraphicsdevice.h"
#include "host/graphics/image.h"

#include <cstdlib>
#include <string>
#include <vector>

struct Picture {
    u32 width = 0;
    u32 height = 0;
    std::vector<u8> pixels; // red, green, blue, 255

    struct Color {
        int r, g, b;
    };
    // The mean around a point, which is given in fractions of width and height from the upper left corner.
    Color GetColor(f32 x, f32 y) const;
};

inline Picture::Color Picture::GetColor(f32 x, f32 y) const {
    constexpr u32 cReach = 1;
    const u32 column = static_cast<u32>(x * static_cast<f32>(width));
    const u32 row = static_cast<u32>(y * static_cast<f32>(height));
    int sums[3] = {};
    for (u32 i = row - cReach; i <= row + cReach; ++i)
        for (u32 j = column - cReach; j <= column + cReach; ++j)
            for (u32 channel = 0; channel < 3; ++channel)
                sums[channel] += pixels[(i * width + j) * 4 + channel];
    return {sums[0] / 9, sums[1] / 9, sums[2] / 9};
}

// On the render thread.
inline Picture ReadBackBuffer() {
    const host::graphics::TextureRef& texture = gpGraphicsDevice->GetBackBuffer()->GetTexture();
    Picture picture{texture->GetDescription().width, texture->GetDescription().height,
                    gpGraphicsDevice->GetHostDevice()->ReadTexture(texture)};
    for (std::size_t i = 3; i < picture.pixels.size(); i += 4) // the screen has no use for them
        picture.pixels[i] = 255;
    return picture;
}

// Writes the picture into the folder that the variable KZ_PICTURES names, if it is set.
inline void ShowPicture(const std::string& name, const Picture& picture) {
    if (const char* folder = std::getenv("KZ_PICTURES"))
        host::graphics::WriteImage(std::string(folder) + "/" + name + ".png", host::graphics::ImageFile::Png,
                                   picture.width, picture.height, picture.pixels);
}
