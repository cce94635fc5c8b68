#include "engine/graphics/primitives/kzprimitives.h"

#include <algorithm>
#include <numbers>

KZPrimitive KZPrimitives::CreateBox(const KZVector3& e) {
    KZPrimitive box;
    for (const f32 side : {-1.0f, 1.0f}) {
        // Each face is spanned by two edges whose cross product points out of the box.
        const KZVector3 axes[] = {{e.x, 0, 0}, {0, e.y, 0}, {0, 0, e.z}};
        for (u32 axis = 0; axis < 3; ++axis) {
            const KZVector3 center = axes[axis] * side;
            const KZVector3 u = axes[(axis + 1) % 3] * side;
            const KZVector3 v = axes[(axis + 2) % 3];
            const auto first = static_cast<u16>(box.mVertices.size());
            for (const KZVector3& corner : {center - u - v, center + u - v, center + u + v, center - u + v})
                box.mVertices.push_back(corner);
            for (const u32 corner : {0, 1, 2, 0, 2, 3})
                box.mIndices.push_back(static_cast<u16>(first + corner));
        }
    }
    return box;
}

static u16 FindOrAddVertex(KZArray<KZVector3>* vertices, const KZVector3& position) {
    constexpr f32 cSame = 1e-6f;
    const auto found = std::ranges::find_if(
        *vertices, [&](const KZVector3& vertex) { return (vertex - position).LengthSquared() < cSame; });
    const auto index = static_cast<u16>(found - vertices->begin());
    if (found == vertices->end())
        vertices->push_back(position);
    return index;
}

KZPrimitive KZPrimitives::CreateSphere(u32 triangles) {
    constexpr f32 a = 0.8506508f;
    constexpr f32 b = 0.5257311f;
    static constexpr f32 cCorners[12][3] = {{a, 0, b}, {a, 0, -b}, {-a, 0, b}, {-a, 0, -b},
                                            {0, b, a}, {0, b, -a}, {0, -b, a}, {0, -b, -a},
                                            {b, a, 0}, {b, -a, 0}, {-b, a, 0}, {-b, -a, 0}};
    static constexpr u32 cTriangles[20][3] = {{0, 1, 8},  {1, 5, 8},  {8, 5, 10}, {5, 3, 10}, {3, 2, 10},
                                              {2, 4, 10}, {10, 4, 8}, {4, 0, 8},  {1, 7, 5},  {3, 5, 7},
                                              {1, 0, 9},  {0, 6, 9},  {9, 6, 11}, {6, 2, 11}, {2, 3, 11},
                                              {3, 7, 11}, {11, 7, 9}, {7, 1, 9},  {2, 6, 4},  {0, 4, 6}};
    u32 parts = 1; // subdivisions of each edge
    while (parts * parts * std::size(cTriangles) < triangles)
        ++parts;

    KZPrimitive sphere;
    for (const auto& triangle : cTriangles) {
        const auto getCorner = [](u32 i) {
            return KZVector3(cCorners[i][0], cCorners[i][1], cCorners[i][2]);
        };
        const auto getPoint = [&](u32 i, u32 j) { // i rows away from the first corner, j along the row
            const KZVector3 point = getCorner(triangle[0]) * static_cast<f32>(parts - i) +
                                    getCorner(triangle[1]) * static_cast<f32>(i - j) +
                                    getCorner(triangle[2]) * static_cast<f32>(j);
            return FindOrAddVertex(&sphere.mVertices, point.GetNormalized());
        };
        for (u32 i = 0; i < parts; ++i) {
            for (u32 j = 0; j <= i; ++j) {
                sphere.mIndices.insert(sphere.mIndices.end(),
                                       {getPoint(i, j), getPoint(i + 1, j), getPoint(i + 1, j + 1)});
                if (j < i)
                    sphere.mIndices.insert(sphere.mIndices.end(),
                                           {getPoint(i, j), getPoint(i + 1, j + 1), getPoint(i, j + 1)});
            }
        }
    }
    return sphere;
}

KZPrimitive KZPrimitives::CreateCone(u32 segments) {
    KZPrimitive cone;
    cone.mVertices = {{0, 0, 0}, {0, 1, 0}};
    for (u32 i = 0; i < segments; ++i) {
        const f32 angle = static_cast<f32>(i) / static_cast<f32>(segments) * 2 * std::numbers::pi_v<f32>;
        cone.mVertices.push_back({std::cos(angle), 1, std::sin(angle)});
        const auto rim = static_cast<u16>(2 + i);
        const auto next = static_cast<u16>(2 + (i + 1) % segments);
        cone.mIndices.insert(cone.mIndices.end(), {0, rim, next, 1, next, rim});
    }
    return cone;
}
