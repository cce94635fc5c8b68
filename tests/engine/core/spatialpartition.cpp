/*
 * Compares radius queries on a partition of about 2000 entries with a plain search through all of
 * them, then checks that building it from nothing empties it.
 */
#include "engine/core/auras/kzspatialpartition.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

TEST(SpatialPartition, FindsWhatLiesWithinTheRadius) {
    KZRect bounds;
    // A corner and a size: the area runs from -1000 to 1000 on both axes.
    bounds.Set(-1000, -1000, 2000, 2000);
    KZSpatialPartition partition(bounds, 4, 5);
    std::mt19937 random(3);
    std::uniform_real_distribution<f32> coordinate(-999, 999);
    KZArray<KZSpatialPartition::Entry> entries = {{-1000, -1000, 0, 2}};
    for (u32 handle = 10; handle < 2000; ++handle) {
        // Some are at the same point, so no division can separate them.
        const KZVector3 position = handle % 10
                                       ? KZVector3(coordinate(random), coordinate(random), coordinate(random))
                                       : KZVector3(500, 500, 0);
        entries.push_back({position.x, position.y, position.z, handle});
    }
    // The lower edge belongs to the area, as the first entry shows, but the upper edge does not.
    // Build() must drop this one, though the second query is centred right on it.
    entries.push_back({1000, 500, 0, 1}); // outside
    partition.Build(entries);
    entries.pop_back();
    for (const KZVector3& centre :
         {KZVector3(500, 500, 0), KZVector3(1000, 500, 0), KZVector3(0, 0, 0), KZVector3(-1100, -1000, 0)}) {
        KZArray<RuntimeHandle> found, expected;
        partition.QueryRadius(centre, 300, found);
        for (const KZSpatialPartition::Entry& entry : entries)
            if ((KZVector3(entry.x, entry.y, entry.z) - centre).LengthSquared() <= 300 * 300)
                expected.push_back(entry.mHandle);
        // Queries promise no order, while the expected handles are ascending already.
        std::sort(found.begin(), found.end());
        EXPECT_FALSE(found.empty());
        EXPECT_EQ(found, expected);
    }
    partition.Build({});
    KZArray<RuntimeHandle> found;
    partition.QueryRadius({500, 500, 0}, 300, found);
    EXPECT_TRUE(found.empty());
}
