#pragma once

// The triangles of one display object.

#include "host/movies/drawlist.h"
#include "host/movies/geometry.h"

#include <algorithm>

namespace host::movies {

constexpr u32 cWhite = 0xFFFFFFFF;

// The texture coordinate for plain colour, on both axes. The corner of every atlas page is white.
constexpr f32 cPlain = 1.0f / 512.0f;

// Multiplies the alpha of a colour.
inline u32 Fade(u32 color, f32 alpha) {
    return (color & 0xFFFFFF) | u32(f32(color >> 24) * std::clamp(alpha, 0.0f, 1.0f) + 0.5f) << 24;
}

struct Mesh {
    // The indices since the previous part are drawn with this image. Null means plain colour.
    struct Part {
        std::shared_ptr<const Image> image;
        size_t indexEnd;
    };

    std::vector<Vertex> vertices;
    std::vector<u32> indices;
    std::vector<Part> parts;

    void Clear();
    void FinishPart(const std::shared_ptr<const Image>& image);
    // The corners are in order around the quad. The first gets the texture coordinates `from`, and the third
    // gets `to`.
    void AddQuad(const Point (&corners)[4], Point from, Point to, u32 color);
};

} // namespace host::movies
