#pragma once

// Simple solids as triangle lists. Triangles are counter-clockwise when seen from outside.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"

struct KZPrimitive {
    KZArray<KZVector3> mVertices;
    KZArray<u16> mIndices; // three for each triangle
};

namespace KZPrimitives {

KZPrimitive CreateBox(const KZVector3& halfExtents);
// Creates a sphere of radius 1 by subdividing an icosahedron until it has at least that many triangles.
KZPrimitive CreateSphere(u32 triangles);
// Creates a cone with its tip at the origin and a base of radius 1 around (0, 1, 0).
KZPrimitive CreateCone(u32 segments);

} // namespace KZPrimitives
