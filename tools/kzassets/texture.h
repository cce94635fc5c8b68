#pragma once

#include "host/graphics/resources.h"

#include <filesystem>
#include <string>

// The texture file of a picture, with its mip levels. Empty, with the reason, for a file that is no picture or does
// not have the form that the kind asks for:
//     a cube     six squares side by side: right, left, front, back, above, below, as seen from the middle
//     a volume   as many squares side by side as each has rows; it has no mip levels
std::string CompileTexture(const std::filesystem::path& picture, host::graphics::TextureKind kind,
                           std::string* error);
