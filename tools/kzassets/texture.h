#pragma once

#include "host/graphics/resources.h"

#include <filesystem>
#include <string>
#include <vector>

// The texture file of a picture, with its mip levels. Empty, with the reason, for a file that is no picture or does
// not have the form that the kind asks for:
//     a cube     six squares side by side: right, left, front, back, above, below, as seen from the middle
//     a volume   as many squares side by side as each has rows; it has no mip levels
// A cursor keeps a copy of its pixels for the processor.
std::string CompileTexture(const std::filesystem::path& picture, host::graphics::TextureKind kind,
                           std::string* error, bool keepsPixels = false);

struct GreyPicture {
    u32 mWidth = 0;
    u32 mHeight = 0;
    std::vector<u16> mValues; // the top row first; 65535 is white
};

// The brightness of a picture with 8 or 16 bits a channel. Empty, with the reason, for a file that is no picture.
GreyPicture ReadGreyPicture(const std::filesystem::path& picture, std::string* error);
