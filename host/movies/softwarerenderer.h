#pragma once

// Draws a draw list without a graphics device: for tests, tools and whoever writes a renderer. Not fast.

#include "host/movies/drawlist.h"

#include <string>

namespace host::movies {

// Pixels are bytes red, green, blue, alpha, row by row.
struct Picture {
    u32 width = 0;
    u32 height = 0;
    std::vector<u32> pixels;

    bool WritePng(const std::string& path) const;
};

// The movie over a plain background (bytes as in a pixel). Textures of the program's own are left out.
Picture Render(const DrawList& list, u32 background);

} // namespace host::movies
