#pragma once

// How OpenGL stores and reads each pixel format.

#include "host/graphics/format.h"

namespace host::graphics {

struct GlFormat {
    Format format;
    u8 blockBytes;
    bool isCompressed; // in blocks of 4 x 4 pixels
    u32 internalFormat;
    u32 layout; // of the pixels given and read back; 0 for compressed ones
    u32 type;
    const char* swizzle = nullptr; // where channels are not read in their own order
};

// Null for a format that textures cannot have.
const GlFormat* FindGlFormat(Format format);

} // namespace host::graphics
