#include "host/graphics/image.h"

#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_image_write.h>
#pragma GCC diagnostic pop

namespace host::graphics {

bool WriteImage(const std::string& path, ImageFile kind, u32 width, u32 height,
                const std::vector<u8>& pixels) {
    constexpr int cQuality = 90;
    const auto w = static_cast<int>(width);
    const auto h = static_cast<int>(height);
    return (kind == ImageFile::Jpeg ? stbi_write_jpg(path.c_str(), w, h, 4, pixels.data(), cQuality)
                                    : stbi_write_png(path.c_str(), w, h, 4, pixels.data(), w * 4)) != 0;
}

} // namespace host::graphics
