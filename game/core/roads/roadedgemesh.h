#pragma once

// The triangles of one piece of road, bent along the road's course. It must not change once it is submitted.

#include "engine/graphics/kztechniquedrawable.h"
#include "engine/math/kzrays.h"

struct KZMaterialDescription;

struct RoadEdgeVertex {
    KZPackedVector3 mPosition;
    KZPackedVector3 mNormal;
    KZPackedVector3 mTangent;
    KZPackedVector3 mBinormal;
    f32 mUV[2] = {};
};

class RoadEdgeMesh : public KZMeshBase {
public:
    RoadEdgeMesh();
    ~RoadEdgeMesh() override;

    void AddVertex(const RoadEdgeVertex& vertex) { mTriangles.mVertices.push_back(vertex); }
    // Drops a triangle that names a vertex which has not been added.
    void AddTriangle(u32 a, u32 b, u32 c);
    const KZArray<RoadEdgeVertex>& GetVertices() const { return mTriangles.mVertices; }

    void SetMaterial(const KZMaterialDescription* material);
    const KZMaterialDescription* GetMaterial() const;

    void ComputeBounds();
    const KZSphere& GetBounds() const { return mBounds; }
    // Shortens the ray to its nearest hit.
    bool RayTest(KZRayPickResult& ray) const;

    void Render(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) const {
        mTriangles.Draw(context, effect, passCount);
    }

private:
    KZTriangleMesh<RoadEdgeVertex, u32> mTriangles;
    KZSafePtr<const KZMaterialDescription> mMaterial;
    KZSphere mBounds;

    KZ_CLASS(RoadEdgeMesh, KZMeshBase)
};
