#pragma once

// Reads DDS files into what a device makes textures of. Pixel formats that the device lacks are converted.

#include "host/graphics/resources.h"

#include <optional>
#include <span>

namespace host::graphics {

struct DdsImage {
    TextureDescription description;
    std::vector<u8> data;
};

// Nothing for a file that is cut short or holds what textures cannot have.
std::optional<DdsImage> ReadDds(std::span<const u8> file);

} // namespace host::graphics
