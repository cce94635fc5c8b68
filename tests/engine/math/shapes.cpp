/*
 * Bounding spheres, the view frustum, rays and the walk through voxels are tested with shapes
 * simple enough to work out by hand. Tables hold the cases that differ only in numbers, and the
 * cases at the limits, such as touching, starting inside or ending short, decide which side counts
 * as a hit.
 */
#include "engine/math/kzrays.h"

#include <gtest/gtest.h>

namespace {

TEST(Sphere, GrowsByAsLittleAsNeeded) {
    const KZSphere unit{{0, 0, 0}, 1};
    const struct {
        const char* mName;
        KZSphere mFirst, mSecond, mMerged;
    } cases[] = {
        {"both empty", {}, {}, {}},
        {"an empty one becomes the other", {}, unit, unit},
        {"an empty one adds nothing", unit, {}, unit},
        {"inside", unit, {{0.5f, 0, 0}, 0.25f}, unit},
        {"around", unit, {{0.5f, 0, 0}, 4}, {{0.5f, 0, 0}, 4}},
        {"apart", unit, {{5, 0, 0}, 2}, {{3, 0, 0}, 4}},
    };
    for (const auto& test : cases) {
        KZSphere sphere = test.mFirst;
        // A default sphere is empty and must not pull the result towards the origin. In "apart"
        // the two reach from -1 to 7 along X, which gives centre 3 and radius 4.
        sphere.Merge(test.mSecond);
        EXPECT_EQ(sphere.mCenter, test.mMerged.mCenter) << test.mName;
        EXPECT_EQ(sphere.mRadius, test.mMerged.mRadius) << test.mName;
    }
    KZSphere grown = unit;
    // The sphere now has to reach from -1 to 3, so its centre moves to 1 and its radius grows to
    // 2.
    grown.AddPoint({3, 0, 0});
    EXPECT_EQ(grown.mCenter, KZVector3(1, 0, 0));
    EXPECT_EQ(grown.mRadius, 2);
}

TEST(Frustum, LeavesOutOnlyWhatIsWhollyOutside) {
    // Looks along +Y, 45 degrees to each side, from 1 to 100.
    const f32 depth = 100.0f / 99.0f;
    KZFrustum frustum;
    // The second row copies y into w. Depth is 100 / 99 * (y - 1), which is 0 at y = 1 and equals
    // w at y = 100.
    frustum.SetFromMatrix({1, 0, 0, 0, 0, 0, depth, 1, 0, 1, 0, 0, 0, 0, -depth, 0});
    EXPECT_FALSE(frustum.IsSphereOutside({0, 50, 0}, 1));
    // The side plane is x = y. At 51, 50 the centre is 1 / sqrt(2) = 0.71 outside it, less than
    // the radius, so the sphere still reaches in. At 52 it is 1.41 outside.
    EXPECT_FALSE(frustum.IsSphereOutside({51, 50, 0}, 1));
    EXPECT_TRUE(frustum.IsSphereOutside({52, 50, 0}, 1));
    EXPECT_TRUE(frustum.IsSphereOutside({0, -1, 0}, 1));
    EXPECT_TRUE(frustum.IsSphereOutside({0, 102, 0}, 1));
}

TEST(Rays, HitWhatTheyMeet) {
    const KZVector3 boxMin(-1, -1, -1), boxMax(1, 1, 1);
    // The box and the sphere share centre and half width, so they differ only near the corners: at
    // 0.9, 0.9 the squared distance from the axis is 1.62, which passes the sphere but hits the
    // box. Touching counts as a hit, and a ray from inside hits the box at distance 0.
    const struct {
        const char* mName;
        KZVector3 mOrigin, mDirection;
        f32 mMax;
        f32 mBox; // the distance, negative for a miss
        bool mSphere;
    } cases[] = {
        {"towards", {-5, 0, 0}, {1, 0, 0}, 100, 4, true},
        {"away", {-5, 0, 0}, {-1, 0, 0}, 100, -1, false},
        {"too short", {-5, 0, 0}, {1, 0, 0}, 3, -1, false},
        {"from inside", {0.5f, 0, 0}, {0, 0, 1}, 100, 0, true},
        {"beside, parallel to two axes", {-5, 2, 0}, {1, 0, 0}, 100, -1, false},
        {"along a face", {-5, 1, 0}, {1, 0, 0}, 100, 4, true},
        {"past the corner of the sphere", {-5, 0.9f, 0.9f}, {1, 0, 0}, 100, 4, false},
    };
    for (const auto& test : cases) {
        // Must keep this value on a miss, so the comparison with mBox also proves that a miss
        // doesn't write the distance.
        f32 distance = -1;
        const bool hit =
            RayIntersectsBox(test.mOrigin, test.mDirection, boxMin, boxMax, test.mMax, &distance);
        EXPECT_EQ(hit, test.mBox >= 0) << test.mName;
        EXPECT_EQ(distance, test.mBox) << test.mName;
        EXPECT_EQ(RayIntersectsSphere(test.mOrigin, test.mDirection, {}, 1, test.mMax), test.mSphere)
            << test.mName;
    }
}

TEST(Rays, NearestTriangleWins) {
    const KZVector3 origin(0.2f, 0.2f, 10), down(0, 0, -1);
    f32 nearest = 100;
    KZVector3 point;
    const auto test = [&](f32 z, bool flipped) {
        const KZVector3 a(0, 0, z), b(1, 0, z), c(0, 1, z);
        // nearest is both the limit and the result, so each hit shortens the ray for the triangles
        // after it. Swapping two corners turns the triangle's other side to the ray, which must
        // not matter.
        return RayIntersectsTriangle(origin, down, a, flipped ? c : b, flipped ? b : c, nearest, &nearest,
                                     &point);
    };
    EXPECT_TRUE(test(2, false));
    EXPECT_TRUE(test(5, true));
    // The hits were at distances 8 and then 5. This triangle is 7 away, beyond the nearest, and
    // the next lies behind the origin. Neither may change nearest or point.
    EXPECT_FALSE(test(3, false));
    EXPECT_FALSE(test(11, false));
    EXPECT_FLOAT_EQ(nearest, 5);
    EXPECT_FLOAT_EQ(point.z, 5);
}

TEST(Rays, SurviveTheWayIntoAStretchedSpaceAndBack) {
    KZMatrix44 world;
    world.SetRotationFromEuler(0, 0, 0.5f);
    // The stretch by 2, 1 and 3 stands on the left, so it applies before the turn.
    world = KZMatrix44(2, 0, 0, 0, 0, 1, 0, 0, 0, 0, 3, 0, 0, 0, 0, 1) * world;
    world.SetTranslation({5, 6, 7});

    // The plane x + z = 1 of the local space.
    const KZVector3 hit = world.TransformPoint({0.5f, 0, 0.5f});
    KZRayPickResult ray;
    ray.mOrigin = {20, 10, 30};
    ray.mDirection = (hit - ray.mOrigin).GetNormalized();
    const f32 distance = (hit - ray.mOrigin).Length();
    // The ray reaches twice as far as the plane, so the hit lies at half its length. That also
    // holds in local space, where the length has another scale.
    ray.mDistance = distance * 2;

    KZRayPickResult local = ray.ToLocal(XMMatrixInverse(world));
    local.mDistance /= 2;
    local.mHitPoint = local.mOrigin + local.mDirection * local.mDistance;
    EXPECT_LT((local.mHitPoint - KZVector3(0.5f, 0, 0.5f)).Length(), 1e-4f);
    local.mNormal = KZVector3(1, 0, 1).GetNormalized();

    ray.FromLocal(local, world);
    EXPECT_NEAR(ray.mDistance, distance, 1e-3f);
    EXPECT_LT((ray.mHitPoint - hit).Length(), 1e-3f);
    EXPECT_NEAR(ray.mNormal.Length(), 1, 1e-5f);
    // A normal can't be transformed like a direction: stretched by 2 and 3, (1, 0, 1) and (1, 0,
    // -1) become (2, 0, 3) and (2, 0, -3), whose product is -5 and not 0. The normal must stay
    // perpendicular to the transformed plane and keep its side.
    EXPECT_NEAR(ray.mNormal.Dot(world.TransformVector({1, 0, -1})), 0, 1e-4f);
    EXPECT_GT(ray.mNormal.Dot(world.TransformVector({1, 0, 1})), 0);
}

TEST(Voxels, SegmentCrossesEachCellOnce) {
    KZArray<KZVoxelStep> steps;
    TraverseVoxelSpace({15, 15, 5}, {-5, 42, 5}, 10, &steps);
    // Cells are 10 wide and rounded down, so x = -5 lies in cell -1. The segment crosses y = 20, x
    // = 10, y = 30, x = 0 and y = 40 in this order.
    const KZVector3Int<i32> cells[] = {{1, 1, 0}, {1, 2, 0}, {0, 2, 0}, {0, 3, 0}, {-1, 3, 0}, {-1, 4, 0}};
    ASSERT_EQ(steps.size(), std::size(cells));
    for (u32 i = 0; i < steps.size(); ++i)
        EXPECT_EQ(steps[i].mCell, cells[i]) << i;
    // The segment starts inside the first cell and enters it through no face. Later normals point
    // back to the cell just left, so a step towards +Y gives -Y.
    EXPECT_EQ(steps[0].mNormal, KZVector3());
    EXPECT_EQ(steps[1].mNormal, KZVector3(0, -1, 0));
    EXPECT_EQ(steps[2].mNormal, KZVector3(1, 0, 0));

    // The segment would cross about 100,000 cells, but the walk stops after 1024.
    TraverseVoxelSpace({0, 0, 0}, {1e6f, 1, 1}, 10, &steps);
    EXPECT_EQ(steps.size(), 1024u);
}

} // namespace
