#pragma once

// Renders a draw list without a graphics device. It is slow, and is meant for tests, for tools and as a
// reference for other renderers.

#include "host/movies/drawlist.h"

#include <string>

namespace host::movies {

// The pixels are RGBA bytes, row by row.
struct Picture {
    u32 width = 0;
    u32 height = 0;
    std::vector<u32> pixels;

    bool WritePng(const std::string& path) const;
};

// Renders the movie over a plain RGBA background. The program's own textures are left out.
Picture Render(const DrawList& list, u32 background);

} // namespace host::movies
