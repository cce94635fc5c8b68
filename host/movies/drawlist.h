#pragma once

// What a movie looks like at one moment: triangles in drawing order, ready for a graphics device.
//
// All of it is drawn with one vertex format, one sampler (smooth, clamped) and one blend state: colour =
// texture × vertex colour, blended by its alpha. Masks are already cut. Only the texture changes from batch
// to batch, and text and shapes share one.

#include "host/types.h"

#include <memory>
#include <mutex>
#include <vector>

namespace host::movies {

struct Vertex {
    f32 x, y; // pixels from the upper left corner
    f32 u, v;
    u32 color; // bytes red, green, blue, alpha; alpha is not multiplied in
};

// A picture, either pixels of the player's own or a texture of the program. Renderers keep their texture of
// an image beside a weak pointer to it.
class Image {
public:
    // Pixels are bytes red, green, blue, alpha, row by row.
    Image(u32 width, u32 height, std::vector<u32> pixels);
    // The texture is whatever the program's renderer understands. It ends with the image, on either thread.
    Image(u32 width, u32 height, std::shared_ptr<void> texture);

    u32 GetWidth() const { return mWidth; }
    u32 GetHeight() const { return mHeight; }
    void* GetTexture() const { return mTexture.get(); }

    // The rows that changed after `version` (0: all), and their pixels; `version` moves on. The page that
    // glyphs are kept on grows while it is in use, others change never. Any thread may ask.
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
    std::shared_ptr<void> mTexture;
    mutable std::mutex mMutex; // guards what follows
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
    u64 number = 0; // grows with each list of a movie
    u32 width = 0;  // of the picture, in pixels
    u32 height = 0;
    std::vector<Vertex> vertices;
    std::vector<u32> indices; // three for each triangle
    std::vector<DrawBatch> batches;
};

// Hands the newest draw list from the thread that advances a movie to the one that draws; may outlive both.
class Display {
public:
    std::shared_ptr<const DrawList> GetNewest() const;
    void Publish(std::shared_ptr<const DrawList> list);

private:
    mutable std::mutex mMutex;
    std::shared_ptr<const DrawList> mNewest;
};

} // namespace host::movies
