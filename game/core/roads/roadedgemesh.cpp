#include "game/core/roads/roadedgemesh.h"

#include "engine/graphics/models/kzmaterialdescription.h"

#include <algorithm>

RoadEdgeMesh::RoadEdgeMesh() = default;
RoadEdgeMesh::~RoadEdgeMesh() = default;

void RoadEdgeMesh::AddTriangle(u32 a, u32 b, u32 c) {
    if (std::max({a, b, c}) < mTriangles.mVertices.size())
        mTriangles.mIndices.insert(mTriangles.mIndices.end(), {a, b, c});
}

void RoadEdgeMesh::SetMaterial(const KZMaterialDescription* material) {
    mMaterial = material;
}

const KZMaterialDescription* RoadEdgeMesh::GetMaterial() const {
    return mMaterial;
}

void RoadEdgeMesh::ComputeBounds() {
    KZBoundingBox box;
    for (const RoadEdgeVertex& vertex : mTriangles.mVertices)
        box.AddPoint(vertex.mPosition.Unpack());
    mBounds = {box.IsValid() ? box.GetCenter() : KZVector3(), 0.0f};
    for (const RoadEdgeVertex& vertex : mTriangles.mVertices)
        mBounds.mRadius = std::max(mBounds.mRadius, (vertex.mPosition.Unpack() - mBounds.mCenter).Length());
}

bool RoadEdgeMesh::RayTest(KZRayPickResult& ray) const {
    if (!RayIntersectsSphere(ray.mOrigin, ray.mDirection, mBounds.mCenter, mBounds.mRadius, ray.mDistance))
        return false;
    const auto getCorner = [this](size_t i) {
        return mTriangles.mVertices[mTriangles.mIndices[i]].mPosition.Unpack();
    };
    bool isHit = false;
    for (size_t i = 0; i < mTriangles.mIndices.size(); i += 3) {
        const KZVector3 a = getCorner(i), b = getCorner(i + 1), c = getCorner(i + 2);
        if (!RayIntersectsTriangle(ray.mOrigin, ray.mDirection, a, b, c, ray.mDistance, &ray.mDistance,
                                   &ray.mHitPoint))
            continue;
        ray.mNormal = (b - a).Cross(c - a).GetNormalized();
        isHit = true;
    }
    return isHit;
}
