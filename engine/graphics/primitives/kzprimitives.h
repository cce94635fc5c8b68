#pragma once

// Simple solids as triangles, counter-clockwise seen from outside.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"

struct KZPrimitive {
    KZArray<KZVector3> mVertices;
    KZArray<u16> mIndices; // three a triangle
};

namespace KZPrimitives {

KZPrimitive CreateBox(const KZVector3& halfExtents);
// Of radius 1, from an icosahedron whose sides are divided until there are at least as many triangles.
KZPrimitive CreateSphere(u32 triangles);
// Its tip at the origin, the circle of radius 1 around (0, 1, 0).
KZPrimitive CreateCone(u32 segments);

} // namespace KZPrimitives
