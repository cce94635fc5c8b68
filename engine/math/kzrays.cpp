/*
 * Tests rays against spheres, boxes and triangles, moves a ray and its hit between world and
 * object space, and walks a segment through a grid. ToLocal rescales the distance limit for a test
 * in object space, and FromLocal converts the resulting hit back, so hits on objects of different
 * scales can be compared. The tests keep no state; the caller's limit carries the nearest hit from
 * one to the next.
 */
#include "engine/math/kzrays.h"

#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

KZRayPickResult KZRayPickResult::ToLocal(const KZMatrix44& worldToLocal) const {
    KZRayPickResult local = *this;
    local.mOrigin = worldToLocal.TransformPoint(mOrigin);
    local.mDirection = worldToLocal.TransformVector(mDirection);
    // The length must be read before Normalize discards it. For an object scaled by 2, the local
    // direction has the length 0.5, so a limit of 10 becomes 5.
    local.mDistance = mDistance * local.mDirection.Length();
    local.mDirection.Normalize();
    return local;
}

void KZRayPickResult::FromLocal(const KZRayPickResult& local, const KZMatrix44& localToWorld) {
    // The local direction is a unit vector, so its transformed length is the number of world units
    // per local unit: 5 becomes 10 again at scale 2.
    mDistance = local.mDistance * localToWorld.TransformVector(local.mDirection).Length();
    mHitPoint = localToWorld.TransformPoint(local.mHitPoint);
    mObjectHit = local.mObjectHit;

    // Transform the normal by the cross products of the axes, which keeps it perpendicular to its face under
    // non-uniform scaling.
    const KZVector3 x = localToWorld.GetXAxis(), y = localToWorld.GetYAxis(), z = localToWorld.GetZAxis();
    mNormal = y.Cross(z) * local.mNormal.x + z.Cross(x) * local.mNormal.y + x.Cross(y) * local.mNormal.z;
    // In a mirrored matrix the cross products point the opposite way. The negative length turns
    // the normal outwards again.
    mNormal.SetLength(x.Cross(y).Dot(z) < 0.0f ? -1.0f : 1.0f);
}

bool RayIntersectsSphere(const KZVector3& origin, const KZVector3& direction, const KZVector3& center,
                         f32 radius, f32 max) {
    const KZVector3 toCenter = center - origin;
    // This is the squared distance to the centre less the squared radius. It is 0 or below when
    // the ray starts on or in the sphere, which counts as a hit without consulting max.
    const f32 outside = toCenter.LengthSquared() - radius * radius;
    if (outside <= 0.0f)
        return true;
    const f32 along = toCenter.Dot(direction);
    // The ray meets the sphere at along plus or minus the square root of this. Aimed at a centre 5
    // away with the radius 3, outside is 16, root is 25 - 16 = 9 and the entry is at 5 - 3 = 2. A
    // negative value means that the line misses.
    const f32 root = along * along - outside;
    return along > 0.0f && root >= 0.0f && along - std::sqrt(root) < max;
}

bool RayIntersectsBox(const KZVector3& origin, const KZVector3& direction, const KZVector3& boxMin,
                      const KZVector3& boxMax, f32 max, f32* distance) {
    // The box is the overlap of three slabs, one per axis. The ray is inside it from the last slab
    // entry to the first slab exit. Starting enter at 0 gives the distance 0 for an origin inside
    // the box.
    f32 enter = 0.0f, leave = max;
    for (u32 axis = 0; axis < 3; ++axis) {
        // A ray parallel to the slab never crosses its faces, so only the origin's position
        // counts. Dividing would give 0 / 0 for an origin exactly on a face.
        if (direction[axis] == 0.0f) {
            if (origin[axis] < boxMin[axis] || origin[axis] > boxMax[axis])
                return false;
            continue;
        }
        const f32 a = (boxMin[axis] - origin[axis]) / direction[axis];
        const f32 b = (boxMax[axis] - origin[axis]) / direction[axis];
        enter = std::max(enter, std::min(a, b));
        leave = std::min(leave, std::max(a, b));
    }
    if (enter > leave || enter >= max)
        return false;
    *distance = enter;
    return true;
}

bool RayIntersectsTriangle(const KZVector3& origin, const KZVector3& direction, const KZVector3& a,
                           const KZVector3& b, const KZVector3& c, f32 max, f32* distance, KZVector3* point) {
    // Solves origin + direction * t = a + ab * u + ac * v by Cramer's rule, and leaves as soon as
    // one unknown is out of range.
    const KZVector3 ab = b - a, ac = c - a;
    const KZVector3 p = direction.Cross(ac);
    const f32 determinant = ab.Dot(p);
    // The determinant nears 0 when the ray runs parallel to the triangle or the triangle has
    // almost no area. Its sign depends on the side that is hit, hence the absolute value.
    if (std::abs(determinant) < 1e-8f)
        return false;
    // u and v say how far the point lies from a towards b and c.
    const KZVector3 fromA = origin - a;
    const f32 u = fromA.Dot(p) / determinant;
    if (u < 0.0f || u > 1.0f)
        return false;
    const KZVector3 q = fromA.Cross(ab);
    const f32 v = direction.Dot(q) / determinant;
    if (v < 0.0f || u + v > 1.0f)
        return false;
    const f32 t = ac.Dot(q) / determinant;
    if (t < 0.0f || t >= max)
        return false;
    *distance = t;
    *point = origin + direction * t;
    return true;
}

bool TestSegmentAgainstBoxBounds(const KZVector3& from, const KZVector3& to, const KZBoundingBox& box,
                                 KZCollisionHit* hit) {
    const KZVector3 center = box.GetCenter();
    const KZVector3 direction = (to - from).GetNormalized();
    // If from equals to, the direction stays zero and the nearest point is from itself.
    const KZVector3 nearest = from + direction * direction.Dot(center - from);
    const f32 distance = (center - nearest).Length();
    if (distance >= (box.mMax - box.mMin).Length() * 0.5f)
        return false;
    // Overwrites hit without comparing it to the distance already there, and leaves mObject alone.
    // A caller looking for the closest object must do both itself.
    hit->mDistance = distance;
    hit->mPosition = nearest;
    return true;
}

void TraverseVoxelSpace(const KZVector3& from, const KZVector3& to, f32 cellSize,
                        KZArray<KZVoxelStep>* steps) {
    constexpr u32 cMaxSteps = 1024;

    // For each axis, this holds the cell, the step direction, the number of faces left to cross, and the
    // position of the next face on the segment (0 to 1). Counting faces makes the walk end in the last cell
    // despite rounding.
    struct Axis {
        i32 mCell;
        i32 mStep;
        i64 mLeft;
        f32 mNext;
        f32 mSpacing;
    };
    const auto begin = [&](f32 a, f32 b) {
        const i32 first = static_cast<i32>(std::floor(a / cellSize));
        const i32 last = static_cast<i32>(std::floor(b / cellSize));
        // Going up, the next face is the cell's upper one; going down, it is the lower one. With
        // cells of 10, going from 5 to 27 starts in cell 0 with the face at 10, two faces left,
        // mNext = 5 / 22 and mSpacing = 10 / 22.
        const f32 face = static_cast<f32>(last > first ? first + 1 : first) * cellSize;
        // If a equals b, these divisions are by zero, but mLeft is then 0 and the loop never reads
        // the results.
        return Axis{first, last > first ? 1 : -1, std::abs(i64(last) - first), (face - a) / (b - a),
                    cellSize / std::abs(b - a)};
    };
    Axis axes[3] = {begin(from.x, to.x), begin(from.y, to.y), begin(from.z, to.z)};

    steps->clear();
    KZVector3 normal;
    for (;;) {
        steps->push_back({{axes[0].mCell, axes[1].mCell, axes[2].mCell}, normal});
        Axis* next = nullptr;
        for (Axis& axis : axes) {
            // On a tie the earlier axis wins, so a segment through an edge or corner still moves
            // one axis at a time and lists the cell in between.
            if (axis.mLeft > 0 && (!next || axis.mNext < next->mNext))
                next = &axis;
        }
        if (!next)
            return;
        // Checked only when faces remain, so a walk of exactly 1024 cells ends without the
        // warning.
        if (steps->size() == cMaxSteps)
            break;
        next->mCell += next->mStep;
        next->mNext += next->mSpacing;
        --next->mLeft;
        // The entry face looks back against the movement: a step towards +X enters through a face
        // with the normal -X.
        const f32 side = static_cast<f32>(-next->mStep);
        normal = next == &axes[0]   ? KZVector3(side, 0, 0)
                 : next == &axes[1] ? KZVector3(0, side, 0)
                                    : KZVector3(0, 0, side);
    }
    KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning,
                "TraverseVoxelSpace cutting traversal short.  Try using a shorter raytrace line.");
}
