#pragma once

#include "host/types.h"

#include <vector>

namespace host::window {

// A square of 0xAARRGGBB pixels, with the top row first.
struct Icon {
    i32 side = 0;
    std::vector<u32> pixels;
};

} // namespace host::window
