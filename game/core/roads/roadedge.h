#pragma once

// The stretch of road between two road blocks. It computes its course, lays the pieces of the road's description
// along it, draws them and answers ray tests. An edge that is dirty rebuilds its whole road in its next update.
// It belongs to the Update job.

#include "engine/core/kzgameobject.h"
#include "engine/math/kzshapes.h"
#include "game/core/roads/roadpath.h"

#include <memory>

struct KZRayPickResult;
class RoadBlock;
class RoadEdgeDrawable;
class RoadEdgeMesh;
class RoadSegmentPicker;

class RoadEdge : public KZGameObject {
public:
    RoadEdge();
    ~RoadEdge() override;

    RoadBlock* GetFirstBlock() const;
    RoadBlock* GetSecondBlock() const;
    // The second block for the first one, and the first for any other.
    RoadBlock* GetOtherBlock(const RoadBlock* block) const;
    void SwapEnds();

    // Setting the flag also marks the two neighbouring edges.
    void SetDirty(bool dirty);
    bool IsDirty() const { return mIsDirty; }
    // Moves the built road along with its first block, without rebuilding it.
    void ShiftToBlock();

    // How far from the block the inner borders of this edge and its neighbour cross; 0 on a straight road.
    f32 GetMaxClearance(const RoadBlock* block) const;
    // Computes the course from where the blocks are now.
    void UpdatePath();
    f32 GetLength() const { return mPath.GetLength(); }
    RoadFrame EvaluatePath(f32 distance) const { return mPath.Evaluate(distance); }

    // Rebuilds every edge of the road.
    void CreateMesh();
    void ClearMeshes();
    RoadEdgeDrawable* GetDrawable() const;

    // Tests the drawn triangles, or else a plain slab under the road. A hit shortens the ray.
    bool RayTest(KZRayPickResult& ray, bool testVisibleSurface);
    // The box around that slab.
    KZBoundingBox GetHullBounds() const;

    void Initialize() override;
    void Update(f32 deltaTime) override;
    void SubmitVisualComponents() override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    friend void ConnectRoadBlocks(RoadBlock* a, RoadBlock* b);

    f32 ComputeClearance(const RoadEdge* other, const RoadBlock* shared) const;
    RoadPathEnd GetPathEnd(const RoadBlock* block) const;
    void BuildGeometry(RoadSegmentPicker& picker);

    KZSafePtr<RoadBlock> mFirstBlock;
    KZSafePtr<RoadBlock> mSecondBlock;
    KZSafePtr<RoadEdgeDrawable> mDrawable;
    KZArray<std::unique_ptr<RoadEdgeMesh>> mHullMeshes;
    KZBoundingBox mHullBounds; // as built
    RoadPath mPath;
    KZVector3 mBuildPosition; // the first block's position at the last rebuild
    bool mIsDirty = true;

    KZ_CLASS(RoadEdge, KZGameObject)
};
