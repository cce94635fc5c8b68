#pragma once

// Pictures of glyphs at the sizes in use, packed into pages that text and plain colour are drawn with.

#include "host/movies/fonts.h"
#include "host/movies/geometry.h"

#include <span>

namespace host::movies {

struct GlyphPicture {
    u16 page = 0;
    u16 x = 0; // on the page
    u16 y = 0;
    u16 width = 0;
    u16 height = 0;
    i16 left = 0; // of the pen, in pixels
    i16 top = 0;  // above the baseline
};

class GlyphAtlas {
public:
    static constexpr u32 cPageSize = 1024;

    GlyphAtlas();

    // Sizes are in half pixels; `quarter` is how many quarters of a pixel the glyph is moved to the right.
    const GlyphPicture& Find(const Glyph& glyph, u32 width, u32 height, u32 quarter);

    const std::shared_ptr<Image>& GetPage(u32 index) const { return mPages[index]; }
    size_t GetPageCount() const { return mPages.size(); }
    std::shared_ptr<const Image> GetFirstPage() const { return mPages.front(); }
    bool IsPage(const std::shared_ptr<const Image>& image) const;

    // Forgets all glyphs, when other sizes will be needed. Draw lists that exist keep their pages.
    void Clear();
    // Changes whenever pictures are forgotten; meshes made before are then stale.
    u32 GetGeneration() const { return mGeneration; }

private:
    void AddPage();
    void StartShelf();
    void Place(GlyphPicture& picture, std::span<const u32> pixels);

    std::vector<std::shared_ptr<Image>> mPages;
    std::unordered_map<u64, GlyphPicture> mPictures;
    // Glyphs stand on shelves of the last page.
    u32 mShelfX = 0;
    u32 mShelfY = 0;
    u32 mShelfHeight = 0;
    u32 mGeneration = 0;
};

} // namespace host::movies
