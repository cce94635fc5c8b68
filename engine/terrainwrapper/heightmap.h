#pragma once

// The terrain's heights: a square grid in which sample (x, y) lies at (x, y) times the spacing. Each cell is two
// triangles, whose diagonal alternates from cell to cell. Once it is loaded, any thread may read it.

#include "engine/math/kzrays.h"
#include "engine/utilities/kzstring.h"

#include <algorithm>
#include <span>

class Heightmap {
public:
    static constexpr i32 cMaxSize = 4096;

    // Reads a heightfield of 16-bit samples without a header, starting at the far edge. The samples are
    // mapped to a range of `heightScale` centred on 0. If the file is not a square whose side is a power of
    // two, this logs an error with the name and leaves the heightmap empty.
    bool Load(std::span<const u8> file, f32 worldSize, f32 heightScale, const KZString& name);

    i32 GetSize() const { return mSize; }
    f32 GetWorldSize() const { return mWorldSize; }
    f32 GetSpacing() const { return mSpacing; }

    // The heightmap must not be empty for these. Coordinates outside it are clamped to the border.
    f32 GetSample(i32 x, i32 y) const {
        return mHeights[std::clamp(y, 0, mSize - 1) * mSize + std::clamp(x, 0, mSize - 1)];
    }
    KZVector3 GetVertex(i32 x, i32 y) const {
        return {static_cast<f32>(x) * mSpacing, static_cast<f32>(y) * mSpacing, GetSample(x, y)};
    }
    // Computes the normal from the samples that are `step` away on each side.
    KZVector3 ComputeNormal(i32 x, i32 y, i32 step) const;
    // Both interpolate bilinearly; the normal is not renormalised.
    f32 GetHeight(f32 x, f32 y) const;
    KZVector3 GetNormal(f32 x, f32 y) const;

    f32 GetLowestHeight() const { return mLevels.back()[0].mMin; }
    // Returns the bounds of a square of 2^level cells. x and y are measured in such squares.
    KZBoundingBox GetSquareBounds(u32 level, i32 x, i32 y) const;

    // Shortens the ray to its nearest hit. The cost grows with the cells that the ray passes closely.
    bool IntersectRay(KZRayPickResult& ray) const;
    // Works like IntersectRay, but tests only the two triangles of one cell.
    bool IntersectCell(KZRayPickResult& ray, i32 x, i32 y) const;

private:
    struct Range {
        f32 mMin, mMax;
    };

    void BuildMinMaxLevels();
    bool IntersectNode(KZRayPickResult& ray, u32 level, i32 x, i32 y) const;
    template <class Sample>
    auto Interpolate(f32 x, f32 y, Sample&& sample) const;

    i32 mSize = 0;
    f32 mWorldSize = 0.0f;
    f32 mSpacing = 0.0f;
    KZArray<f32> mHeights;
    KZArray<KZArray<Range>> mLevels; // level n holds the height ranges of squares of 2^n cells
};
