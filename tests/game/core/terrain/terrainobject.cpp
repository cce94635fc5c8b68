/*
 * Loads a terrain into a simulation, asks it for heights and ray hits before and after it is
 * moved, and checks that a file which yields no terrain answers no ray.
 */
#include "engine/terrainwrapper/terrainobject.h"

#include "engine/math/kzrays.h"
#include "tests/game/simulation.h"

#include <gtest/gtest.h>

namespace {

// The simulation has no graphics device.
TEST(TerrainObjects, AnswerQueriesWhereverTheyArePlaced) {
    Simulation simulation;
    auto* terrain = KZCreate<TerrainObject>();
    terrain->SetBiomeFileName("Terrain/landfall.biome");
    simulation.WaitForAssets({terrain});
    ASSERT_TRUE(terrain->IsReady());
    constexpr KZVector3 cHill = {-1500, 150, 0};
    const f32 height = terrain->GetHeightAtWorldXY(cHill);
    EXPECT_GT(height, 50);

    KZMatrix44 transform;
    transform.SetRotationAboutAxis(KZVector3::cUnitZ, 1.0f);
    transform.SetTranslation({700, -300, 10});
    terrain->SetTransform(transform);
    // The turn is about the z axis and cHill has z 0, so only the translation changes the height,
    // by 10.
    const KZVector3 moved = transform.TransformPoint(cHill);
    EXPECT_NEAR(terrain->GetHeightAtWorldXY(moved), height + 10, 0.1);

    KZRayPickResult ray;
    ray.mOrigin = {moved.x, moved.y, 1000};
    ray.mDirection = -KZVector3::cUnitZ;
    // From z 1000 a ray of 100 ends at 900, above the ground, and the miss must leave mDistance
    // unchanged.
    ray.mDistance = 100;
    EXPECT_FALSE(terrain->HitTest(ray));
    EXPECT_EQ(ray.mDistance, 100);
    ray.mDistance = cMaxFloat;
    ASSERT_TRUE(terrain->HitTest(ray));
    EXPECT_NEAR(ray.mHitPoint.z, height + 10, 1);
    EXPECT_NEAR(ray.mDistance, 1000 - ray.mHitPoint.z, 0.1);

    // Another player's map may name anything.
    for (const char* name : {"Terrain/nothing.biome", "Roads/road_a.road"}) {
        terrain->SetBiomeFileName(name);
        simulation.WaitForAssets({terrain});
        // A hit shortens mDistance, so it is set back before each ray.
        ray.mDistance = cMaxFloat;
        EXPECT_FALSE(terrain->IsReady() || terrain->HitTest(ray)) << name;
    }
}

} // namespace
