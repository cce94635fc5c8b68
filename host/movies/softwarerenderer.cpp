#include "host/movies/softwarerenderer.h"

#include <stb/stb_image_write.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_map>

namespace host::movies {

namespace {

using Color = std::array<f32, 4>;

Color Unpack(u32 color) {
    Color result;
    for (u32 i = 0; i < 4; ++i)
        result[i] = f32(color >> (8 * i) & 0xFF) / 255.0f;
    return result;
}

u32 Pack(const Color& color) {
    u32 result = 0;
    for (u32 i = 0; i < 4; ++i)
        result |= u32(std::clamp(color[i], 0.0f, 1.0f) * 255.0f + 0.5f) << (8 * i);
    return result;
}

// Samples bilinearly, clamping at the edges.
Color Sample(const std::vector<u32>& pixels, i32 width, i32 height, f32 u, f32 v) {
    const f32 x = u * f32(width) - 0.5f;
    const f32 y = v * f32(height) - 0.5f;
    const i32 left = i32(std::floor(x));
    const i32 top = i32(std::floor(y));
    Color result = {};
    for (i32 i = 0; i < 4; ++i) {
        const i32 column = left + (i & 1);
        const i32 row = top + (i >> 1);
        const f32 share = (1.0f - std::abs(x - f32(column))) * (1.0f - std::abs(y - f32(row)));
        const Color texel = Unpack(pixels[size_t(std::clamp(row, 0, height - 1)) * size_t(width) +
                                          size_t(std::clamp(column, 0, width - 1))]);
        for (u32 channel = 0; channel < 4; ++channel)
            result[channel] += texel[channel] * share;
    }
    return result;
}

f32 GetSide(const Vertex& a, const Vertex& b, f32 x, f32 y) {
    return (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x);
}

void DrawTriangle(Picture& picture, const std::vector<u32>& texture, const Image& image, Vertex a, Vertex b,
                  Vertex c) {
    f32 area = GetSide(a, b, c.x, c.y);
    if (area == 0.0f)
        return;
    if (area < 0.0f) {
        std::swap(b, c);
        area = -area;
    }
    // A pixel on a common edge belongs to one of the two triangles only.
    const auto isOwn = [](const Vertex& from, const Vertex& to) {
        return to.y < from.y || (to.y == from.y && to.x > from.x);
    };
    const std::array<std::pair<const Vertex*, const Vertex*>, 3> edges = {{{&b, &c}, {&c, &a}, {&a, &b}}};
    const auto clampTo = [](f32 value, u32 size) { return u32(std::clamp(value, 0.0f, f32(size))); };
    const u32 left = clampTo(std::floor(std::min({a.x, b.x, c.x})), picture.width);
    const u32 right = clampTo(std::ceil(std::max({a.x, b.x, c.x})), picture.width);
    const u32 top = clampTo(std::floor(std::min({a.y, b.y, c.y})), picture.height);
    const u32 bottom = clampTo(std::ceil(std::max({a.y, b.y, c.y})), picture.height);
    const Color colors[3] = {Unpack(a.color), Unpack(b.color), Unpack(c.color)};
    for (u32 y = top; y < bottom; ++y) {
        for (u32 x = left; x < right; ++x) {
            f32 shares[3];
            bool isInside = true;
            for (u32 i = 0; i < 3; ++i) {
                const auto [from, to] = edges[i];
                const f32 side = GetSide(*from, *to, f32(x) + 0.5f, f32(y) + 0.5f);
                isInside &= side > 0.0f || (side == 0.0f && isOwn(*from, *to));
                shares[i] = side / area;
            }
            if (!isInside)
                continue;
            const auto mix = [&](f32 first, f32 second, f32 third) {
                return first * shares[0] + second * shares[1] + third * shares[2];
            };
            Color color = Sample(texture, i32(image.GetWidth()), i32(image.GetHeight()), mix(a.u, b.u, c.u),
                                 mix(a.v, b.v, c.v));
            for (u32 i = 0; i < 4; ++i)
                color[i] *= mix(colors[0][i], colors[1][i], colors[2][i]);
            u32& pixel = picture.pixels[size_t(y) * picture.width + x];
            Color below = Unpack(pixel);
            for (u32 i = 0; i < 3; ++i)
                below[i] += (color[i] - below[i]) * color[3];
            below[3] += (1.0f - below[3]) * color[3];
            pixel = Pack(below);
        }
    }
}

} // namespace

Picture Render(const DrawList& list, u32 background) {
    Picture picture{list.width, list.height, std::vector<u32>(size_t(list.width) * list.height, background)};
    std::unordered_map<const Image*, std::vector<u32>> textures;
    for (const DrawBatch& batch : list.batches) {
        std::vector<u32>& texture = textures[batch.image.get()];
        if (texture.empty()) {
            u32 version = 0;
            texture = batch.image->GetChanges(version).pixels;
        }
        if (texture.empty())
            continue;
        for (u32 i = batch.firstIndex; i < batch.firstIndex + batch.indexCount; i += 3) {
            DrawTriangle(picture, texture, *batch.image, list.vertices[list.indices[i]],
                         list.vertices[list.indices[i + 1]], list.vertices[list.indices[i + 2]]);
        }
    }
    return picture;
}

bool Picture::WritePng(const std::string& path) const {
    return stbi_write_png(path.c_str(), int(width), int(height), 4, pixels.data(), int(width * 4)) != 0;
}

} // namespace host::movies
