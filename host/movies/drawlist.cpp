/*
 * Holds the pixels and triangles that are handed from one thread to another. An image numbers its
 * writes and notes for each row the last write that touched it, so that a reader who remembers a
 * version copies just what came later. Display swaps whole lists, which readers keep alive through
 * their shared pointers.
 */
#include "host/movies/drawlist.h"

#include "host/movies/mesh.h"

#include <algorithm>

namespace host::movies {

// Rows start at version 1, so a reader that starts with 0 gets them all. Missing pixels are filled
// with transparent black, which keeps every row offset in range.
Image::Image(u32 width, u32 height, std::vector<u32> pixels)
    : mWidth(width), mHeight(height), mPixels(std::move(pixels)), mRowVersions(height, 1) {
    mPixels.resize(size_t(width) * height);
}

Image::Image(u32 width, u32 height, std::shared_ptr<void> texture)
    : mWidth(width), mHeight(height), mTexture(std::move(texture)) {}

std::shared_ptr<void> Image::GetTexture() const {
    const std::lock_guard lock(mMutex);
    return mTexture;
}

void Image::SetTexture(std::shared_ptr<void> texture) {
    const std::lock_guard lock(mMutex);
    // The parameter now holds the old texture and outlives the lock, so the texture's deleter does
    // not run under the mutex.
    mTexture.swap(texture);
}

Image::Rows Image::GetChanges(u32& version) const {
    const std::lock_guard lock(mMutex);
    const auto isNew = [&](u32 row) { return row > version; };
    const auto first = std::find_if(mRowVersions.begin(), mRowVersions.end(), isNew);
    // The result is one range from the first to the last changed row. With row versions 1, 3, 1, 2
    // and a reader at 1, it covers rows 1 to 3, including the unchanged row 2.
    const auto end = std::find_if(mRowVersions.rbegin(), mRowVersions.rend(), isNew).base();
    version = mVersion;
    if (first == mRowVersions.end())
        return {};
    const auto getOffset = [&](auto row) { return (row - mRowVersions.begin()) * mWidth; };
    return {u32(first - mRowVersions.begin()),
            {mPixels.begin() + getOffset(first), mPixels.begin() + getOffset(end)}};
}

// The rectangle must lie within the image, as nothing is clipped.
void Image::Write(u32 x, u32 y, u32 width, u32 height, const u32* pixels) {
    const std::lock_guard lock(mMutex);
    ++mVersion;
    for (u32 row = 0; row < height; ++row) {
        std::copy_n(pixels + size_t(row) * width, width, mPixels.begin() + size_t(y + row) * mWidth + x);
        mRowVersions[y + row] = mVersion;
    }
}

bool DrawList::FillsOutput() const {
    const auto isCorner = [&](u32 index, bool isRight, bool isLower) {
        const Vertex& vertex = vertices[index];
        return (isRight ? vertex.x >= f32(width) : vertex.x <= 0.0f) &&
               (isLower ? vertex.y >= f32(height) : vertex.y <= 0.0f) && vertex.color >> 24 == 0xFF &&
               vertex.u == cPlain && vertex.v == cPlain;
    };
    // A rectangle is two triangles, with the corners 0, 1, 2 and 0, 2, 3 (Mesh::AddQuad).
    for (size_t i = 0; i + 6 <= indices.size(); i += 3) {
        // The search moves on by one triangle, because a rectangle can follow any number of them.
        // Several rectangles that cover the output together are not recognised.
        const u32* corners = &indices[i];
        if (isCorner(corners[0], false, false) && isCorner(corners[1], true, false) &&
            isCorner(corners[2], true, true) && corners[3] == corners[0] && corners[4] == corners[2] &&
            isCorner(corners[5], false, true))
            return true;
    }
    return false;
}

std::shared_ptr<const DrawList> Display::GetNewest() const {
    const std::lock_guard lock(mMutex);
    return mNewest;
}

void Display::Publish(std::shared_ptr<const DrawList> list) {
    const std::lock_guard lock(mMutex);
    mNewest.swap(list); // the old list is freed outside of the lock
}

} // namespace host::movies
