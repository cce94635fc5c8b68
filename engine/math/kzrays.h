#pragma once

#include "engine/allocator/kzcontainers.h"

#include "engine/math/kzshapes.h"

class KZTypedClass;

// A ray and the nearest thing that it hit. Whoever tests it against one more thing takes mDistance as the
// limit and shortens it on a hit.
struct KZRayPickResult {
    KZVector3 mOrigin;
    KZVector3 mDirection; // of unit length
    f32 mDistance = cMaxFloat;
    KZVector3 mHitPoint;
    KZVector3 mNormal;
    KZTypedClass* mObjectHit = nullptr;

    // The ray as an object sees it, and back: takes over the hit of a ray that ToLocal made.
    KZRayPickResult ToLocal(const KZMatrix44& worldToLocal) const;
    void FromLocal(const KZRayPickResult& local, const KZMatrix44& localToWorld);
};

// What a segment came closest to.
struct KZCollisionHit {
    KZTypedClass* mObject = nullptr;
    KZVector3 mPosition = {1e8f, 1e8f, 1e8f};
    f32 mDistance = 1e8f;
};

// Ray tests. Directions are of unit length, and a hit lies nearer than max. A ray that starts inside a sphere
// or box hits it, at distance 0. Results are written on a hit only, so that one variable can be limit and
// result of many tests.
bool RayIntersectsSphere(const KZVector3& origin, const KZVector3& direction, const KZVector3& center,
                         f32 radius, f32 max);
bool RayIntersectsBox(const KZVector3& origin, const KZVector3& direction, const KZVector3& boxMin,
                      const KZVector3& boxMax, f32 max, f32* distance);
// Hits either face.
bool RayIntersectsTriangle(const KZVector3& origin, const KZVector3& direction, const KZVector3& a,
                           const KZVector3& b, const KZVector3& c, f32 max, f32* distance, KZVector3* point);

// A coarse test: whether the endless line through from and to passes the box's centre nearer than half the
// box's diagonal. The hit gets that distance and the line's point nearest to the centre.
bool TestSegmentAgainstBoxBounds(const KZVector3& from, const KZVector3& to, const KZBoundingBox& box,
                                 KZCollisionHit* hit);

struct KZVoxelStep {
    KZVector3Int<i32> mCell;
    KZVector3 mNormal; // of the face through which the segment came in; zero for the first cell
};

// Every cell of a grid that the segment crosses, in order. Gives up with a warning after 1024.
void TraverseVoxelSpace(const KZVector3& from, const KZVector3& to, f32 cellSize,
                        KZArray<KZVoxelStep>* steps);
