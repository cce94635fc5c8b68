#pragma once

// What a movie looks like at one moment: triangles in drawing order, ready for a graphics device.
//
// Everything is drawn with one vertex format, one sampler (linear, clamped) and one blend state. The colour
// is the texture times the vertex colour, and is alpha-blended. Masks have already been applied. Only the
// texture changes between batches, and text and shapes share one.

#include "host/types.h"

#include <memory>
#include <mutex>
#include <vector>

namespace host::movies {

struct Vertex {
    f32 x, y; // pixels from the upper left corner
    f32 u, v;
    u32 color; // RGBA bytes; alpha is not premultiplied
};

// An image, which holds either the movie player's own pixels or one of the program's textures. A renderer
// keeps its texture for an image together with a weak pointer to it.
class Image {
public:
    // The pixels are RGBA bytes, row by row.
    Image(u32 width, u32 height, std::vector<u32> pixels);
    // The texture can be anything that the program's renderer understands. It is released with the image,
    // which may happen on either thread.
    Image(u32 width, u32 height, std::shared_ptr<void> texture);

    u32 GetWidth() const { return mWidth; }
    u32 GetHeight() const { return mHeight; }
    std::shared_ptr<void> GetTexture() const; // null for an image that has pixels
    void SetTexture(std::shared_ptr<void> texture);

    // GetChanges returns the rows that changed after `version`, or all rows for 0, and updates `version`.
    // Only the glyph atlas's pages change after creation. It is thread-safe.
    struct Rows {
        u32 first = 0;
        std::vector<u32> pixels; // empty when nothing changed
    };
    Rows GetChanges(u32& version) const;

    // Copies a rectangle of pixels to (x, y).
    void Write(u32 x, u32 y, u32 width, u32 height, const u32* pixels);

private:
    u32 mWidth;
    u32 mHeight;
    mutable std::mutex mMutex; // guards the members below
    std::shared_ptr<void> mTexture;
    std::vector<u32> mPixels;
    std::vector<u32> mRowVersions;
    u32 mVersion = 1;
};

struct DrawBatch {
    std::shared_ptr<const Image> image;
    u32 firstIndex;
    u32 indexCount;
};

struct DrawList {
    // Returns whether an opaque rectangle fills the output, so that nothing behind the movie can be seen.
    bool FillsOutput() const;

    u64 number = 0; // increases with each list of a movie
    u32 width = 0;  // the size of the output in pixels
    u32 height = 0;
    std::vector<Vertex> vertices;
    std::vector<u32> indices; // three for each triangle
    std::vector<DrawBatch> batches;
};

// Passes the newest draw list from the thread that advances a movie to the thread that draws it. It may
// outlive both.
class Display {
public:
    std::shared_ptr<const DrawList> GetNewest() const;
    void Publish(std::shared_ptr<const DrawList> list);

private:
    mutable std::mutex mMutex;
    std::shared_ptr<const DrawList> mNewest;
};

} // namespace host::movies
