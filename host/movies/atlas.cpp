/*
 * Packs glyphs and rounded corners as white pictures with varying alpha into large shared pages. A
 * request looks up its key and draws the picture only if the key is new, and Place then finds room
 * for it. Pages are filled in shelves, which are rows of pictures as high as their tallest one,
 * and only the last page receives new pictures. Clear drops everything and changes the generation.
 */
#include "host/movies/atlas.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include <algorithm>
#include <cmath>

namespace host::movies {

namespace {

// Side of the opaque white square at the origin of each page.
constexpr u32 cWhiteCorner = 4;

} // namespace

Atlas::Atlas() {
    AddPage();
}

void Atlas::AddPage() {
    // The page is all white and only its alpha varies, so that linear filtering does not darken edges.
    mLastPage =
        std::make_shared<Image>(cPageSize, cPageSize, std::vector<u32>(cPageSize * cPageSize, 0xFFFFFF));
    mPages.push_back(mLastPage);
    const std::vector<u32> white(cWhiteCorner * cWhiteCorner, 0xFFFFFFFF);
    mLastPage->Write(0, 0, cWhiteCorner, cWhiteCorner, white.data());
    // The first shelf shares its height with the white square and starts one pixel to its right.
    mShelfX = cWhiteCorner + 1;
    mShelfY = 1;
    mShelfHeight = cWhiteCorner;
}

void Atlas::StartShelf() {
    mShelfX = 1;
    // The next shelf lies one pixel below the tallest picture. After the white square alone, that
    // is 1 + 4 + 1 = 6.
    mShelfY += mShelfHeight + 1;
    mShelfHeight = 0;
}

// References to pictures that were returned earlier are invalid after this call.
void Atlas::Clear() {
    mPages.clear();
    mPictures.clear();
    mRecent.fill({});
    AddPage();
    ++mGeneration;
}

bool Atlas::IsPage(const Image* image) const {
    return std::any_of(mPages.begin(), mPages.end(), [&](const auto& page) { return page.get() == image; });
}

const AtlasPicture& Atlas::LoadGlyph(u64 key, const Glyph& glyph, u32 width, u32 height, u32 quarter) {
    // A known key returns without looking at the other arguments, so it must encode all of them.
    // Its highest bit belongs to FindCorner. The entry exists before drawing, so a glyph that
    // fails is not tried again.
    const auto [entry, isNew] = mPictures.try_emplace(key);
    AtlasPicture& picture = entry->second;
    if (!isNew)
        return picture;

    const FT_Face face = glyph.face->handle;
    // FreeType counts in 64ths of a point, and at 72 dpi a point is a pixel. The sizes are thus in
    // half pixels: 24 * 32 / 64 = 12 pixels.
    if (FT_Set_Char_Size(face, FT_F26Dot6(width * 32), FT_F26Dot6(height * 32), 72, 72) ||
        FT_Load_Glyph(face, glyph.index, FT_LOAD_TARGET_LIGHT | FT_LOAD_FORCE_AUTOHINT) ||
        face->glyph->format != FT_GLYPH_FORMAT_OUTLINE)
        return picture;
    // Shifts the outline by quarters of a pixel, which must happen after hinting and before
    // rendering.
    FT_Outline_Translate(&face->glyph->outline, FT_Pos(quarter * 16), 0);
    if (FT_Render_Glyph(face->glyph, FT_RENDER_MODE_NORMAL))
        return picture;
    const FT_Bitmap& bitmap = face->glyph->bitmap;
    std::vector<u8> pixels;
    for (u32 row = 0; row < bitmap.rows; ++row) {
        // The pitch may differ from the width and may be negative, so rows are copied one by one.
        const u8* first = bitmap.buffer + i64(row) * bitmap.pitch;
        pixels.insert(pixels.end(), first, first + bitmap.width);
    }
    picture.left = i16(face->glyph->bitmap_left);
    picture.top = i16(face->glyph->bitmap_top);
    Place(picture, bitmap.width, bitmap.rows, pixels);
    return picture;
}

const AtlasPicture& Atlas::FindCorner(f32 radius, f32 thickness, f32 softness) {
    // Lengths are rounded to quarter pixels, so radii of 2.5 and 2.6 share one picture. Each gets
    // 12 bits and has to stay below 1023.875.
    const auto toQuarters = [](f32 length) { return u64(length * 4.0f + 0.5f) & 0xFFF; };
    const u64 key =
        u64(1) << 63 | toQuarters(radius) << 24 | toQuarters(thickness) << 12 | toQuarters(softness);
    const auto [entry, isNew] = mPictures.try_emplace(key);
    AtlasPicture& picture = entry->second;
    if (!isNew)
        return picture;

    const f32 margin = GetMargin(softness);
    // Large enough for the last row and column to lie beyond the curve and the inner edge of an
    // outline.
    const u32 size =
        u32(std::ceil(margin + std::max({radius, thickness + softness / 2.0f, softness / 2.0f}))) + 1;
    // Returns the coverage at a distance outside the figure's edge.
    const auto getStrength = [&](f32 distance) {
        // The coverage is one half on the edge itself and reaches 0 and 1 at half the softness to
        // either side.
        const f32 share = std::clamp(0.5f - distance / softness, 0.0f, 1.0f);
        return softness > 1.0f ? share * share * (3.0f - 2.0f * share) : share;
    };
    std::vector<u8> pixels;
    for (u32 y = 0; y < size; ++y) {
        for (u32 x = 0; x < size; ++x) {
            const Point toCenter = {margin + radius - f32(x) - 0.5f, margin + radius - f32(y) - 0.5f};
            // Only pixels to the upper left of the centre see the curve. The others measure to the
            // nearer straight edge.
            const f32 distance = toCenter.x > 0.0f && toCenter.y > 0.0f
                                     ? std::hypot(toCenter.x, toCenter.y) - radius
                                     : std::max(toCenter.x, toCenter.y) - radius;
            f32 strength = getStrength(distance);
            if (thickness > 0.0f)
                strength -= getStrength(distance + thickness);
            pixels.push_back(u8(strength * 255.0f + 0.5f));
        }
    }
    Place(picture, size, size, pixels);
    return picture;
}

void Atlas::Place(AtlasPicture& picture, u32 width, u32 height, const std::vector<u8>& pixels) {
    // Leave a one-pixel border around each image, because linear filtering may sample it.
    if (width + 2 > cPageSize || height + cWhiteCorner + 3 > cPageSize)
        return;
    // The width is checked first, because a new shelf moves mShelfY, which the next check needs.
    if (mShelfX + width + 1 > cPageSize)
        StartShelf();
    if (mShelfY + height + 1 > cPageSize) {
        AddPage();
        // The first shelf of a page is shortened by the white square. Starting at x = 1 and y = 6
        // ensures that every size accepted above fits.
        StartShelf();
    }
    picture.page = u16(mPages.size() - 1);
    picture.x = u16(mShelfX);
    picture.y = u16(mShelfY);
    picture.width = u16(width);
    picture.height = u16(height);
    std::vector<u32> white;
    for (const u8 strength : pixels)
        white.push_back(u32(strength) << 24 | 0xFFFFFF);
    mLastPage->Write(mShelfX, mShelfY, width, height, white.data());
    mShelfX += width + 1;
    mShelfHeight = std::max(mShelfHeight, height);
}

} // namespace host::movies
