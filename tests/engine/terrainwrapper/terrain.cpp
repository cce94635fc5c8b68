/*
 * Checks terrain heights, ray hits, masks, blends, patch levels and scattered objects on small
 * made-up terrains. The helpers turn functions and value lists into the bytes of a file and pass
 * them through the real Load, so the tests cover the loaders too. Expected results come from
 * formulas, from a slower scan of all cells or from the mesh's own triangles, and ReportsOf
 * catches the messages about bad input.
 */
#include "engine/fileio/kzstream.h"
#include "engine/graphics/terrain/terraindrawable.h"
#include "engine/graphics/terrain/terrainmesh.h"
#include "engine/math/kzrandom.h"
#include "engine/terrainwrapper/tdomanager.h"
#include "engine/terrainwrapper/terrainsettings.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <set>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Samples lie 4 units apart. The function gives heights from -100 to 100.
template <class Function>
Heightmap MakeHeightmap(i32 size, Function&& getHeight) {
    std::vector<u16> samples;
    // The first stored row is the one with the highest y. Heights map linearly to 16 bits: -100
    // becomes 0, 0 becomes 32768 and 100 becomes 65535, and anything beyond would wrap in the
    // cast.
    for (i32 y = size - 1; y >= 0; --y) {
        for (i32 x = 0; x < size; ++x)
            samples.push_back(
                static_cast<u16>(std::lround((getHeight(4.0 * x, 4.0 * y) / 200 + 0.5) * 65535)));
    }
    Heightmap heightmap;
    EXPECT_TRUE(heightmap.Load({reinterpret_cast<const u8*>(samples.data()), 2 * samples.size()}, 4.0f * size,
                               200, "test.heightfield"));
    return heightmap;
}

f64 GetHills(f64 x, f64 y) {
    return 30 * std::sin(x / 17) * std::cos(y / 23);
}

// The file is the header's words followed by one byte for each value. The header is free to be
// wrong, and the result says whether the mask accepted it.
bool LoadMask(MaskImage* mask, std::vector<u32> header, const std::vector<u8>& values) {
    std::string bytes(reinterpret_cast<const char*>(header.data()), 4 * header.size());
    bytes.append(values.begin(), values.end());
    KZStream stream;
    stream.AttachBuffer(bytes.data(), bytes.size());
    return mask->Load(&stream, "test.mask");
}

// The height follows from the number of values, so four values with width 2 make two rows.
MaskImage MakeMask(u32 width, const std::vector<u8>& values) {
    MaskImage mask;
    EXPECT_TRUE(LoadMask(&mask, {0x4B53414D, 7, width, static_cast<u32>(values.size() / width)}, values));
    return mask;
}

TEST(Heightmaps, InterpolateAndContinueBeyondTheBorder) {
    const Heightmap ramp = MakeHeightmap(8, [](f64 x, f64 y) { return x - 2 * y; });
    // The samples end at 28, and a position beyond them takes the border's height: x = 1e30 and y
    // = 4 give 28 - 8 = 20. Both -100 and NaN count as x = 0, which gives -8.
    const f32 cases[][3] = {{4, 8, -12}, {5, 9.5f, -14}, {-100, 4, -8}, {1e30f, 4, 20}, {NAN, 4, -8}};
    for (const auto& [x, y, height] : cases)
        EXPECT_NEAR(ramp.GetHeight(x, y), height, 0.01) << x;
    // The height x - 2y rises by 1 along x and falls by 2 along y, so the normal points along (-1,
    // 2, 1).
    EXPECT_LT((ramp.GetNormal(13, 9) - KZVector3(-1, 2, 1).GetNormalized()).Length(), 0.001);
}

TEST(Heightmaps, FindTheHitThatAScanOfAllCellsFinds) {
    // The fixed seed gives the same rays in every run, so a failing index can be repeated.
    KZMersenneTwister random(1);
    const auto draw = [&](f32 min, f32 max) {
        return std::lerp(min, max, static_cast<f32>(random.NextReal()));
    };
    // The flat half has boxes without height.
    const Heightmap heightmap = MakeHeightmap(32, [](f64 x, f64 y) { return x < 64 ? 0 : GetHills(x, y); });
    int numHits = 0;
    for (int i = 0; i < 600; ++i) {
        KZRayPickResult ray;
        // The terrain is 128 wide, so some rays start outside it, and some below the ground.
        ray.mOrigin = {draw(-10, 138), draw(-10, 138), draw(-20, 60)};
        const KZVector3 directions[] = {{draw(-1, 1), draw(-1, 1), draw(-1, 0.2f)}, {0, 0, -1}, {1, 0, 0}};
        ray.mDirection = directions[i % 3].GetNormalized();
        // Every fifth ray is short, so that a hit beyond its reach must not count.
        ray.mDistance = i % 5 ? cMaxFloat : 30;
        // Copied before IntersectRay changes the ray, so that both searches start alike.
        KZRayPickResult scanned = ray;
        bool isHit = false;
        // Tries every cell without a shortcut. The same ray goes through all of them, so its
        // distance ends at the nearest hit, and IntersectRay must match that exactly.
        for (i32 cell = 0; cell < 32 * 32; ++cell)
            isHit |= heightmap.IntersectCell(scanned, cell % 32, cell / 32);
        ASSERT_EQ(heightmap.IntersectRay(ray), isHit) << i;
        ASSERT_EQ(ray.mDistance, scanned.mDistance) << i;
        if (isHit) {
            ASSERT_NEAR(ray.mHitPoint.z, heightmap.GetHeight(ray.mHitPoint.x, ray.mHitPoint.y), 8);
            ASSERT_GT(ray.mNormal.z, 0);
        }
        numHits += isHit;
    }
    // Guards against a test that passes because nearly all rays miss.
    EXPECT_GT(numHits, 150);
}

TEST(TerrainFiles, AreRefusedByNameWhenShortOrOversized) {
    // In turn: nothing, an odd number of bytes, a full square with a side of 257, and one sample
    // more than a square of 4096.
    for (const size_t size : {0, 31, 2 * 257 * 257, 2 * 4096 * 4096 + 2}) {
        Heightmap heightmap;
        EXPECT_THAT(
            ReportsOf([&] { EXPECT_FALSE(heightmap.Load(std::vector<u8>(size), 100, 1, "a.heightfield")); }),
            HasSubstr("a.heightfield"));
        // After a failed load the height map can still be asked and reports no hit.
        KZRayPickResult ray;
        EXPECT_FALSE(heightmap.IntersectRay(ray));
    }
    constexpr u32 cMagic = MaskImage::cMagic;
    // Each is followed by four values. In turn: the header is cut short, the magic is wrong, 2 by
    // 3 needs six values, and 65536 by 65536 is 2^32, which wraps to 0 in 32 bits and would seem
    // to need no values.
    const std::vector<u32> headers[] = {
        {cMagic, 0}, {1, 0, 2, 2}, {cMagic, 0, 2, 3}, {cMagic, 0, 65536, 65536}};
    for (const std::vector<u32>& header : headers) {
        MaskImage mask = MakeMask(1, {9});
        EXPECT_THAT(ReportsOf([&] {
                        EXPECT_FALSE(LoadMask(&mask, header, {1, 2, 3, 4}));
                    }),
                    HasSubstr("test.mask"));
        // A refused file leaves the earlier mask as it was.
        EXPECT_EQ(mask.GetValue(0, 0), 9);
    }
}

TEST(TerrainBlends, ShareWhatTheMasksLeave) {
    // Each texel has four bytes, and the third channel's mask shows in the second of them. Where
    // that mask is 255 it takes everything; where it is 0, the second channel gets a third of 255,
    // which is 85.
    TerrainBlend::Channel channels[5] = {{true, {}, ""}, {true, {}, ""}, {true, MakeMask(1, {255, 0}), ""}};
    // The mask's first row is the texture's last.
    EXPECT_THAT(TerrainBlend(channels).mTexels, ElementsAre(85, 0, 0, 0, 0, 255, 0, 0));

    // Where two masks are both 255, they are scaled down to 128 each. The fourth channel is
    // dropped for its size and the fifth is switched off, so their bytes stay 0.
    channels[1] = {true, MakeMask(1, {255, 51}), ""};
    channels[3] = {true, MakeMask(2, {255, 255}), "wide.mask"};
    channels[4] = {false, MakeMask(1, {255, 255}), ""};
    EXPECT_THAT(ReportsOf([&] {
                    EXPECT_THAT(TerrainBlend(channels).mTexels, ElementsAre(51, 0, 0, 0, 128, 128, 0, 0));
                }),
                HasSubstr("Mask textures must all be the same dimensions: wide.mask"));
}

// A patch that has finished its morph must have the shape of the coarser level's triangles.
TEST(TerrainPatches, MorphOntoTheTrianglesOfTheCoarserLevels) {
    constexpr i32 cSide = TerrainMesh::cCells + 1;
    const Heightmap heightmap = MakeHeightmap(256, GetHills);
    TerrainSettings settings;
    settings.mDistanceForLOD1 = 100;
    settings.mDistanceForLOD2 = 200;
    // The hills stay within 30 of zero, so this limit never keeps the patch at a finer level.
    settings.mMaxHeightDeltaForLOD1 = settings.mMaxHeightDeltaForLOD2 = 100;
    TerrainMesh patch;
    patch.BuildVertices(heightmap, 0, 0, settings);
    const auto& vertices = patch.GetVertices();
    const KZArray<u16> indices = TerrainMesh::BuildIndices();
    for (const i32 level : {1, 2, 3}) {
        // The height of a vertex once its morph to the given level is complete. Level 1 is the
        // finest and has nothing to add.
        const auto getMorphed = [&](i32 index) {
            const TerrainMesh::Vertex& vertex = vertices[index];
            return vertex.mHeight + (level == 1   ? 0
                                     : level == 2 ? vertex.mMorphToLevel2
                                                  : vertex.mMorphToLevel3);
        };
        const auto [first, count] = TerrainMesh::GetIndexRange(level);
        i32 area = 0;
        for (u32 i = first; i < first + count; i += 3) {
            const i32 a = indices.at(i), b = indices.at(i + 1), c = indices.at(i + 2);
            // Twice the signed area of the triangle, in cells. Gaps or triangles with the wrong
            // winding would make the sum differ from the whole patch.
            area += (b % cSide - a % cSide) * (c / cSide - a / cSide) -
                    (b / cSide - a / cSide) * (c % cSide - a % cSide);
            for (const auto& [from, to] : {std::pair(a, b), {b, c}, {c, a}}) {
                // An index is row * cSide + column, so the mean of two corners is the vertex
                // halfway: 0 and 2 give 1. Edges of level 1 have no vertex between their ends.
                if (level > 1) {
                    ASSERT_NEAR(getMorphed((from + to) / 2),
                                (vertices[from].mHeight + vertices[to].mHeight) / 2, 0.001);
                }
            }
        }
        EXPECT_EQ(area, 2 * 128 * 128) << level;
        // The distances 50, 150 and 250 fall on either side of the limits 100 and 200.
        EXPECT_EQ(patch.SelectLevel(100.0f * level - 50, settings), level);
    }

    // A level can take the shape of the next one only if it has both halves of each of that one's edges.
    std::set<std::pair<i32, i32>> edges;
    for (const i32 level : {1, 2, 3}) {
        // Takes the edges of the level before and leaves the set empty for this one.
        const auto finerEdges = std::exchange(edges, {});
        const auto [first, count] = TerrainMesh::GetIndexRange(level);
        for (u32 i = 0; i < count; ++i) {
            // The next corner of the same triangle, wrapping at its end: corner 5 is followed by
            // 3.
            const i32 from = indices[first + i], to = indices[first + i / 3 * 3 + (i + 1) % 3];
            const i32 middle = (from + to) / 2;
            edges.emplace(from, to);
            ASSERT_TRUE(level == 1 ||
                        (finerEdges.contains({from, middle}) && finerEdges.contains({middle, to})));
        }
    }

    // A neighbour that is too rough for coarser levels stays fine, but its border moves with this patch's.
    settings.mMaxHeightDeltaForLOD1 = 0.1f;
    TerrainMesh neighbour;
    neighbour.BuildVertices(heightmap, 128, 0, settings);
    EXPECT_EQ(neighbour.SelectLevel(1000, settings), 1);
    EXPECT_EQ(neighbour.GetVertices()[cSide + 1].mMorphToLevel3, 0);
    // Column 128 of the patch and column 0 of its neighbour are the same points. They must agree
    // to the byte, or a crack would open between the two.
    for (i32 row = 0; row < cSide; ++row)
        ASSERT_EQ(std::memcmp(&vertices[row * cSide + 128], &neighbour.GetVertices()[row * cSide], 28), 0);

    patch.BuildVertices(MakeHeightmap(128, [](f64, f64) { return 0; }), 0, 0, settings);
    EXPECT_EQ(patch.GetVertices()[500].mNormal, 0x807F807Fu);
}

TEST(ScatteredObjects, FollowMaskWeightsAndGround) {
    const Heightmap ramp = MakeHeightmap(32, [](f64 x, f64) { return x / 2; });
    TDOLayerDescription layer;
    // The quarter is 64 by 64 units, and one object for every 16 square units makes 256.
    layer.mDensity = 1e6f / 16; // 256 in a quarter of the terrain
    layer.mNormalTracking = 100;
    layer.mScaleVariation = 100;
    for (const f32 probability : {1.0f, 3.0f})
        layer.mObjectDescriptions.emplace_back().mPlacementProbability = probability;
    layer.OnSerializeComplete(nullptr, false);
    // The first value belongs to low x and high y, which the position check below relies on.
    const MaskImage farLeft = MakeMask(2, {255, 0, 0, 0});

    KZArray<TDOInstance> instances;
    ReportsOf([&] { instances = GenerateObjects(layer, farLeft, ramp); });
    ASSERT_EQ(instances.size(), 256u);
    // Weights 1 and 3 give the second model three quarters of 256, which is 192.
    EXPECT_NEAR(std::ranges::count(instances, 1u, &TDOInstance::mModelIndex), 192, 25);
    for (const TDOInstance& instance : instances) {
        const KZVector3 position = instance.mTransform.GetTranslation(), up = instance.mTransform.GetZAxis();
        ASSERT_TRUE(position.x <= 64 && position.y >= 64);
        ASSERT_NEAR(position.z, position.x / 2, 0.01);
        ASSERT_TRUE(up.Length() >= 0.5f && up.Length() <= 2);
        // The ramp's normal is (-1, 0, 2). An object left upright would reach only 2 / sqrt(5),
        // about 0.894, so even the looser limit near the border demands a tilt.
        ASSERT_GT(up.GetNormalized().Dot(KZVector3(-1, 0, 2).GetNormalized()), position.x > 4 ? 0.9999 : 0.9);
    }
    // The same input must place the same objects. The last one is compared because it comes after
    // all the others.
    ReportsOf([&] {
        EXPECT_EQ(GenerateObjects(layer, farLeft, ramp).back().mTransform, instances.back().mTransform);
    });

    // With no probability to pick by, the failure is reported and every object falls back to model
    // 0 instead of being left out.
    const f32 probability = std::exchange(layer.mTotalProbability, 0.0f);
    for (TDODescription& object : layer.mObjectDescriptions)
        object.mPlacementProbability = 0.0f;
    EXPECT_THAT(ReportsOf([&] { instances = GenerateObjects(layer, farLeft, ramp); }),
                HasSubstr("PickModelIndex failed"));
    EXPECT_EQ(std::ranges::count(instances, 0u, &TDOInstance::mModelIndex), 256);
    layer.mTotalProbability = probability;

    // Far more objects than could be made: the layer is refused with a report and yields none.
    layer.mDensity = 1e30f;
    EXPECT_THAT(ReportsOf([&] { EXPECT_TRUE(GenerateObjects(layer, farLeft, ramp).empty()); }),
                HasSubstr("too many"));
}

} // namespace
