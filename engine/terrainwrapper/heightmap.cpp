/*
 * Decodes a square grid of heights, builds a pyramid of height ranges over it, and answers height,
 * normal and ray queries from the two. Load has to succeed first, as it fills mHeights and then
 * derives mLevels from it. A ray enters at the single square of the top level, descends through
 * the squares whose bounds it meets, and is tested against triangles in the cells. The ray's
 * distance is shared by all these steps, so each hit narrows the rest of the search.
 */
#include "engine/terrainwrapper/heightmap.h"

#include "engine/utilities/debug/kzlog.h"

bool Heightmap::Load(std::span<const u8> file, f32 worldSize, f32 heightScale, const KZString& name) {
    *this = Heightmap();
    const auto refuse = [&](const char* problem) {
        KZLogPrintf(KZLogCategory::Terrain, KZLogLevel::Error, "%s: %s", name.GetUtf8Ptr(), problem);
        return false;
    };
    u64 size = 1;
    // This finds the smallest power of two whose grid can hold the file. Both 131072 and 100000
    // bytes give 256, but only the first fills the grid exactly and passes the check below. An
    // empty file stops at 1 and fails it too.
    while (size * size * sizeof(u16) < file.size())
        size *= 2;
    if (size > cMaxSize)
        return refuse("The height field is too large.");
    if (size * size * sizeof(u16) != file.size())
        return refuse("Height fields must be square! Their side must be a power of two.");
    // The negated comparison also refuses a NaN.
    if (!(worldSize > 0.0f) || !std::isfinite(worldSize) || !std::isfinite(heightScale))
        return refuse("The height field's biome has no valid size.");

    mSize = static_cast<i32>(size);
    mWorldSize = worldSize;
    // Dividing by the number of samples puts the last one a spacing short of the world's size: 256
    // samples over 512 units lie 2 apart and end at 510.
    mSpacing = worldSize / static_cast<f32>(mSize);
    mHeights.resize(size * size);
    const u8* sample = file.data();
    for (i32 y = mSize - 1; y >= 0; --y) {
        // Each sample is put together from its bytes, low byte first, whatever the byte order of
        // the machine. 0 becomes minus half of heightScale, and 65535 plus half.
        for (i32 x = 0; x < mSize; ++x, sample += sizeof(u16))
            mHeights[y * mSize + x] =
                (static_cast<f32>(sample[0] | sample[1] << 8) / 65535 - 0.5f) * heightScale;
    }
    BuildMinMaxLevels();
    return true;
}

void Heightmap::BuildMinMaxLevels() {
    // The side halves down to a single square, so a map of 256 samples gets nine levels.
    for (i32 size = mSize; size >= 1; size /= 2) {
        // A cell spans four samples, and a larger square four squares of the level below.
        const auto getPart = [&](i32 x, i32 y, i32 right, i32 up) -> Range {
            // Until the new level is pushed, the last one is the level below, with rows of 2 *
            // size squares.
            if (!mLevels.empty())
                return mLevels.back()[(2 * y + up) * 2 * size + 2 * x + right];
            const f32 height = GetSample(x + right, y + up);
            return {height, height};
        };
        KZArray<Range> level;
        level.reserve(size * size);
        for (i32 y = 0; y < size; ++y) {
            for (i32 x = 0; x < size; ++x) {
                Range range = {cMaxFloat, -cMaxFloat};
                for (i32 corner = 0; corner < 4; ++corner) {
                    const Range part = getPart(x, y, corner & 1, corner >> 1);
                    range = {std::min(range.mMin, part.mMin), std::max(range.mMax, part.mMax)};
                }
                level.push_back(range);
            }
        }
        mLevels.push_back(std::move(level));
    }
}

template <class Sample>
auto Heightmap::Interpolate(f32 x, f32 y, Sample&& sample) const {
    // Negative coordinates and NaN become 0, which keeps the casts to integers valid. At the upper
    // limit, column + 1 lies outside the grid, and GetSample clamps it.
    const auto toGrid = [this](f32 coordinate) {
        return coordinate > 0.0f ? std::min(coordinate / mSpacing, static_cast<f32>(mSize - 1)) : 0.0f;
    };
    const f32 gridX = toGrid(x), gridY = toGrid(y);
    const i32 column = static_cast<i32>(gridX), row = static_cast<i32>(gridY);
    const auto sampleRow = [&](i32 at) {
        const auto left = sample(column, at);
        return left + (sample(column + 1, at) - left) * (gridX - static_cast<f32>(column));
    };
    const auto near = sampleRow(row);
    return near + (sampleRow(row + 1) - near) * (gridY - static_cast<f32>(row));
}

f32 Heightmap::GetHeight(f32 x, f32 y) const {
    return Interpolate(x, y, [this](i32 column, i32 row) { return GetSample(column, row); });
}

KZVector3 Heightmap::GetNormal(f32 x, f32 y) const {
    return Interpolate(x, y, [this](i32 column, i32 row) { return ComputeNormal(column, row, 1); });
}

KZVector3 Heightmap::ComputeNormal(i32 x, i32 y, i32 step) const {
    // The height differences span two steps, so that distance is the z component. With a spacing
    // of 2, a step of 1 and heights rising from 0 to 4 along x, this is (-4, 0, 4) before
    // normalising, a slope of 45 degrees.
    return KZVector3(GetSample(x - step, y) - GetSample(x + step, y),
                     GetSample(x, y - step) - GetSample(x, y + step), static_cast<f32>(2 * step) * mSpacing)
        .GetNormalized();
}

KZBoundingBox Heightmap::GetSquareBounds(u32 level, i32 x, i32 y) const {
    // A row has mSize >> level squares: at level 3, a map of 256 has 32, each 8 spacings wide.
    const Range range = mLevels[level][y * (mSize >> level) + x];
    const f32 side = static_cast<f32>(1 << level) * mSpacing;
    const f32 left = static_cast<f32>(x) * side, front = static_cast<f32>(y) * side;
    return {{left, front, range.mMin}, {left + side, front + side, range.mMax}};
}

bool Heightmap::IntersectRay(KZRayPickResult& ray) const {
    // A ray that holds a NaN would pass every box test.
    if (mLevels.empty() || !std::isfinite(ray.mOrigin.Dot(ray.mDirection)) || !(ray.mDistance > 0.0f))
        return false;
    return IntersectNode(ray, static_cast<u32>(mLevels.size() - 1), 0, 0);
}

bool Heightmap::IntersectNode(KZRayPickResult& ray, u32 level, i32 x, i32 y) const {
    // The boxes of flat ground have no height, so without a margin, rounding could make a ray miss them.
    const KZVector3 margin = KZVector3(0.01f, 0.01f, 0.01f) * mSpacing;
    const KZBoundingBox box = GetSquareBounds(level, x, y);
    f32 distance;
    // The current distance is the limit, so boxes that begin behind an earlier hit are ruled out
    // here.
    if (!RayIntersectsBox(ray.mOrigin, ray.mDirection, box.mMin - margin, box.mMax + margin, ray.mDistance,
                          &distance))
        return false;
    if (level == 0)
        return IntersectCell(ray, x, y);

    // The nearest quarter comes first, so that its hit rules out the others.
    const i32 nearest = (ray.mDirection.x < 0.0f ? 1 : 0) | (ray.mDirection.y < 0.0f ? 2 : 0);
    bool isHit = false;
    for (i32 i = 0; i < 4; ++i) {
        // Bit 0 selects the right half and bit 1 the far half. A ray towards negative x and
        // positive y has nearest = 1 and visits 1, 0, 3, 2.
        const i32 quarter = i ^ nearest;
        isHit |= IntersectNode(ray, level - 1, 2 * x + (quarter & 1), 2 * y + (quarter >> 1));
    }
    return isHit;
}

bool Heightmap::IntersectCell(KZRayPickResult& ray, i32 x, i32 y) const {
    // The last row and column of cells have no samples on their far side. They exist only to keep
    // the levels' sides powers of two.
    if (x >= mSize - 1 || y >= mSize - 1)
        return false;
    const auto intersect = [&](const KZVector3& a, const KZVector3& b, const KZVector3& c) {
        if (!RayIntersectsTriangle(ray.mOrigin, ray.mDirection, a, b, c, ray.mDistance, &ray.mDistance,
                                   &ray.mHitPoint))
            return false;
        // Both triangles list their corners so that this cross product points up.
        ray.mNormal = (b - a).Cross(c - a).GetNormalized();
        return true;
    };
    const KZVector3 nearLeft = GetVertex(x, y), nearRight = GetVertex(x + 1, y);
    const KZVector3 farLeft = GetVertex(x, y + 1), farRight = GetVertex(x + 1, y + 1);
    // Cell (2, 3) is odd and is split from near left to far right. Its neighbours are split the
    // other way.
    const bool isOdd = (x ^ y) & 1;
    const bool hitsFirst = intersect(farLeft, nearLeft, isOdd ? farRight : nearRight);
    // The second triangle has to be tested even after a hit on the first, because it may be
    // nearer. With hitsFirst on the left, it would be skipped.
    return intersect(isOdd ? nearLeft : farLeft, nearRight, farRight) || hitsFirst;
}
