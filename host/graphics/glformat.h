#pragma once

// How OpenGL stores and reads each pixel format.

#include "host/graphics/format.h"

namespace host::graphics {

struct GlFormat {
    Format format;
    u8 blockBytes;
    bool isCompressed; // in blocks of 4 x 4 pixels
    u32 internalFormat;
    u32 layout; // the layout for uploads and read-backs; 0 if compressed
    u32 type;
    const char* swizzle = nullptr; // set if the channels are read in a different order
};

// Returns null for an unsupported format.
const GlFormat* FindGlFormat(Format format);

} // namespace host::graphics
