#pragma once

#include "host/graphics/resources.h"

#include <filesystem>
#include <string>
#include <vector>

// Compiles a picture into a texture file with mip levels. It returns an empty file and the reason if the picture
// cannot be read or lacks the layout that its kind requires:
//     a cube     six squares side by side: right, left, front, back, above, below, as seen from the middle
//     a volume   as many squares side by side as each has rows; it has no mip levels
// A cursor keeps a copy of its pixels in main memory.
std::string CompileTexture(const std::filesystem::path& picture, host::graphics::TextureKind kind,
                           std::string* error, bool keepsPixels = false);

struct GreyPicture {
    u32 mWidth = 0;
    u32 mHeight = 0;
    std::vector<u16> mValues; // the top row first; 65535 is white
};

// Reads the brightness of a picture with 8 or 16 bits per channel. Returns an empty picture and the reason if the
// file cannot be read.
GreyPicture ReadGreyPicture(const std::filesystem::path& picture, std::string* error);
