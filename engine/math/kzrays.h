#pragma once

#include "engine/allocator/kzcontainers.h"

#include "engine/math/kzshapes.h"

class KZTypedClass;

// A ray and the nearest hit found so far. Each further test uses mDistance as its limit and shortens it on a
// hit.
struct KZRayPickResult {
    KZVector3 mOrigin;
    KZVector3 mDirection; // a unit vector
    f32 mDistance = cMaxFloat;
    KZVector3 mHitPoint;
    KZVector3 mNormal;
    KZTypedClass* mObjectHit = nullptr;

    // ToLocal transforms the ray into an object's space. FromLocal copies the hit of such a ray back into
    // world space.
    KZRayPickResult ToLocal(const KZMatrix44& worldToLocal) const;
    void FromLocal(const KZRayPickResult& local, const KZMatrix44& localToWorld);
};

// The object that a segment came closest to.
struct KZCollisionHit {
    KZTypedClass* mObject = nullptr;
    KZVector3 mPosition = {1e8f, 1e8f, 1e8f};
    f32 mDistance = 1e8f;
};

// Ray tests. Directions must be unit vectors, and only hits closer than `max` count. A ray that starts inside
// a sphere or box hits it at distance 0. Results are written only on a hit, so one variable can be both the
// limit and the result of many tests.
bool RayIntersectsSphere(const KZVector3& origin, const KZVector3& direction, const KZVector3& center,
                         f32 radius, f32 max);
bool RayIntersectsBox(const KZVector3& origin, const KZVector3& direction, const KZVector3& boxMin,
                      const KZVector3& boxMax, f32 max, f32* distance);
// Both sides of the triangle can be hit.
bool RayIntersectsTriangle(const KZVector3& origin, const KZVector3& direction, const KZVector3& a,
                           const KZVector3& b, const KZVector3& c, f32 max, f32* distance, KZVector3* point);

// A coarse test that returns true if the infinite line through `from` and `to` passes within half the box's
// diagonal of its centre. `hit` receives the line's distance from the centre and its closest point.
bool TestSegmentAgainstBoxBounds(const KZVector3& from, const KZVector3& to, const KZBoundingBox& box,
                                 KZCollisionHit* hit);

struct KZVoxelStep {
    KZVector3Int<i32> mCell;
    KZVector3 mNormal; // the normal of the entry face; zero for the first cell
};

// Lists the grid cells that the segment crosses, in order. It stops with a warning after 1024 cells.
void TraverseVoxelSpace(const KZVector3& from, const KZVector3& to, f32 cellSize,
                        KZArray<KZVoxelStep>* steps);
