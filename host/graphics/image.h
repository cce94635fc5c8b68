#pragma once

#include "host/types.h"

#include <string>
#include <vector>

namespace host::graphics {

enum class ImageFile { Jpeg, Png };

// The pixels are RGBA, with the top row first.
bool WriteImage(const std::string& path, ImageFile kind, u32 width, u32 height,
                const std::vector<u8>& pixels);

} // namespace host::graphics
