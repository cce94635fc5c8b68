/*
 * Renders glyphs with FreeType when they are first asked for, and packs them into white pages
 * whose alpha holds the shapes. Find looks in the map and, on a miss, renders the outline and
 * hands its pixels to Place, which appends them to the current shelf. Only the last page takes new
 * pictures. Clear drops pages and map together, because a picture names its page by index.
 */
#include "host/movies/glyphatlas.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include <algorithm>

namespace host::movies {

namespace {

// In pixels. cPlain is 1/512, which is 2 pixels into a page of 1024, so smooth sampling there
// touches nothing but white.
constexpr u32 cWhiteCorner = 4;

} // namespace

GlyphAtlas::GlyphAtlas() {
    AddPage();
}

void GlyphAtlas::AddPage() {
    // White throughout, so that smooth sampling darkens no edge; only the alpha varies.
    mPages.push_back(
        std::make_shared<Image>(cPageSize, cPageSize, std::vector<u32>(cPageSize * cPageSize, 0xFFFFFF)));
    const std::vector<u32> white(cWhiteCorner * cWhiteCorner, 0xFFFFFFFF);
    mPages.back()->Write(0, 0, cWhiteCorner, cWhiteCorner, white.data());
    mShelfX = cWhiteCorner + 1;
    mShelfY = 0;
    mShelfHeight = cWhiteCorner;
}

void GlyphAtlas::StartShelf() {
    mShelfX = 0;
    mShelfY += mShelfHeight + 1;
    mShelfHeight = 0;
}

void GlyphAtlas::Clear() {
    mPages.clear();
    mPictures.clear();
    AddPage();
    ++mGeneration;
}

bool GlyphAtlas::IsPage(const std::shared_ptr<const Image>& image) const {
    return std::find(mPages.begin(), mPages.end(), image) != mPages.end();
}

const GlyphPicture& GlyphAtlas::Find(const Glyph& glyph, u32 width, u32 height, u32 quarter) {
    // The quarter has two bits and must be 0 to 3, or it would spill into the height.
    const u64 key = u64(glyph.face->id) << 56 | u64(glyph.index) << 32 | u64(width & 0x7FFF) << 17 |
                    u64(height & 0x7FFF) << 2 | quarter;
    // The entry exists before rendering, so a glyph that fails stays an empty picture and is not
    // tried again.
    const auto [entry, isNew] = mPictures.try_emplace(key);
    GlyphPicture& picture = entry->second;
    if (!isNew)
        return picture;

    const FT_Face face = glyph.face->handle;
    // FreeType counts in 64ths, and at 72 dpi a point is a pixel: width 25 means 12.5 pixels, or
    // 25 * 32 = 800.
    if (FT_Set_Char_Size(face, FT_F26Dot6(width * 32), FT_F26Dot6(height * 32), 72, 72) ||
        FT_Load_Glyph(face, glyph.index, FT_LOAD_TARGET_LIGHT | FT_LOAD_FORCE_AUTOHINT) ||
        face->glyph->format != FT_GLYPH_FORMAT_OUTLINE)
        return picture;
    FT_Outline_Translate(&face->glyph->outline, FT_Pos(quarter * 16), 0);
    if (FT_Render_Glyph(face->glyph, FT_RENDER_MODE_NORMAL))
        return picture;
    const FT_Bitmap& bitmap = face->glyph->bitmap;
    std::vector<u32> pixels;
    pixels.reserve(size_t(bitmap.width) * bitmap.rows);
    for (u32 row = 0; row < bitmap.rows; ++row) {
        for (u32 column = 0; column < bitmap.width; ++column)
            pixels.push_back(u32(bitmap.buffer[i64(row) * bitmap.pitch + column]) << 24 | 0xFFFFFF);
    }
    picture.width = u16(bitmap.width);
    picture.height = u16(bitmap.rows);
    picture.left = i16(face->glyph->bitmap_left);
    picture.top = i16(face->glyph->bitmap_top);
    Place(picture, pixels);
    return picture;
}

void GlyphAtlas::Place(GlyphPicture& picture, std::span<const u32> pixels) {
    // A pixel stays free around each, which smooth sampling may touch.
    const u32 width = picture.width + 1u;
    const u32 height = picture.height + 1u;
    // On a new page the first full shelf starts at row 5, below the white corner, which leaves
    // 1019 rows.
    if (width > cPageSize || height > cPageSize - cWhiteCorner - 1) {
        picture.width = picture.height = 0;
        return;
    }
    if (mShelfX + width > cPageSize)
        StartShelf();
    if (mShelfY + height > cPageSize) {
        AddPage();
        StartShelf();
    }
    picture.page = u16(mPages.size() - 1);
    picture.x = u16(mShelfX);
    picture.y = u16(mShelfY);
    mPages.back()->Write(mShelfX, mShelfY, picture.width, picture.height, pixels.data());
    mShelfX += width;
    mShelfHeight = std::max<u32>(mShelfHeight, height);
}

} // namespace host::movies
