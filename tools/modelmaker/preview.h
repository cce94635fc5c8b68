#pragma once

#include "host/models/models.h"
#include "host/types.h"

#include <filesystem>
#include <vector>

// Draws preview pictures of models for their authors. They are seen as in the game, 45 degrees from above, lit by a
// sun and a soft sky.

namespace modelmaker {

struct Picture {
    u32 width = 0, height = 0;
    std::vector<u8> pixels; // red, green, blue, alpha

    Picture() = default;
    Picture(u32 pictureWidth, u32 pictureHeight)
        : width(pictureWidth), height(pictureHeight), pixels(size_t(width) * height * 4) {}
    void Paste(const Picture& other, u32 x, u32 y);
};

struct Framing {
    u32 size = 0;          // in pixels
    f32 pixelsPerUnit = 0; // 0 makes an icon: the model fills the picture and has no ground
    bool isBackwards = false;
};

// The texture gives the colours. A picture of the surfaces may lie beside it, such as palette_surface.png beside
// palette.png. Without an animation the model is at rest.
Picture DrawModel(const host::models::GrannyFile& model, const host::models::GrannyAnimation* animation,
                  f32 time, const std::filesystem::path& texture, const Framing& framing);

} // namespace modelmaker
