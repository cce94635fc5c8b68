#pragma once

// A texture atlas for small images that are rendered once and drawn often: glyphs at the sizes in use, and
// the corners of rectangles. They are packed into pages. Every page also has a white area for plain colour,
// so most of a movie is drawn with one texture.

#include "host/movies/fonts.h"
#include "host/movies/geometry.h"

#include <span>

namespace host::movies {

struct AtlasPicture {
    u16 page = 0;
    u16 x = 0; // the position on the page
    u16 y = 0;
    u16 width = 0;
    u16 height = 0;
    i16 left = 0; // the offset from the pen, in pixels
    i16 top = 0;  // the height above the baseline
};

class Atlas {
public:
    static constexpr u32 cPageSize = 1024;
    static constexpr f32 cPixel = 1.0f / cPageSize; // one pixel in texture coordinates

    Atlas();

    // Sizes are in half pixels. `quarter` shifts the glyph to the right by that many quarters of a pixel.
    const AtlasPicture& FindGlyph(const Glyph& glyph, u32 width, u32 height, u32 quarter) {
        const u64 key = u64(glyph.face->id) << 48 | u64(glyph.index & 0xFFFF) << 32 |
                        u64(width & 0x7FFF) << 17 | u64(height & 0x7FFF) << 2 | quarter;
        Recent& recent = mRecent[(glyph.index * 4 + quarter) % mRecent.size()];
        if (recent.key != key)
            recent = {key, &LoadGlyph(key, glyph, width, height, quarter)};
        return *recent.picture;
    }

    // Returns the image of a rectangle's top left corner. All lengths are in pixels, and a thickness of 0
    // fills the corner. Edges fade over `softness`, half of which lies in a margin outside the rectangle. The
    // last row and column of the image can be stretched along the edges.
    const AtlasPicture& FindCorner(f32 radius, f32 thickness, f32 softness);
    static f32 GetMargin(f32 softness) { return std::ceil(softness / 2.0f); }

    const std::shared_ptr<const Image>& GetPage(u32 index) const { return mPages[index]; }
    size_t GetPageCount() const { return mPages.size(); }
    bool IsPage(const Image* image) const;

    // Discards all images, for when other sizes will be needed. Existing draw lists keep their pages.
    void Clear();
    // The generation changes whenever images are discarded, which makes older meshes stale.
    u32 GetGeneration() const { return mGeneration; }

private:
    struct Recent {
        u64 key = 0;
        const AtlasPicture* picture = nullptr;
    };

    const AtlasPicture& LoadGlyph(u64 key, const Glyph& glyph, u32 width, u32 height, u32 quarter);
    void AddPage();
    void StartShelf();
    // `pixels` holds the coverage of each pixel.
    void Place(AtlasPicture& picture, u32 width, u32 height, const std::vector<u8>& pixels);

    std::vector<std::shared_ptr<const Image>> mPages;
    std::shared_ptr<Image> mLastPage;
    std::unordered_map<u64, AtlasPicture> mPictures;
    std::array<Recent, 512> mRecent; // a cache for mPictures, because text looks up every letter
    // Images are packed in rows ("shelves") on the last page.
    u32 mShelfX = 0;
    u32 mShelfY = 0;
    u32 mShelfHeight = 0;
    u32 mGeneration = 0;
};

} // namespace host::movies
