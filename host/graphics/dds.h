#pragma once

// Reads DDS files into the form from which a device creates textures. Pixel formats that the device lacks are
// converted.

#include "host/graphics/resources.h"

#include <optional>
#include <span>

namespace host::graphics {

struct DdsImage {
    TextureDescription description;
    std::vector<u8> data;
};

// The most pixels that a texture may have in each direction, because every driver supports them.
constexpr u32 cMostPixels = 16384;

// Returns nothing if the file is truncated or holds an unsupported kind of texture.
std::optional<DdsImage> ReadDds(std::span<const u8> file);

} // namespace host::graphics
