#pragma once

// A block that a road passes through. Roads are open chains of these blocks, joined by road edges: a block has at
// most two edges, and neither ConnectRoadBlocks nor the reader of a level lets a road close into a ring. All of
// this belongs to the Update job.

#include "game/core/blocks/block.h"

#include <optional>

struct RoadDescription;
class RoadEdge;

// A longer road can be neither made nor stored.
constexpr u32 cMaxBlocksInRoad = 1000;
// A level with a wider curve is refused.
constexpr f32 cMaxFilletDistance = 1000.0f;

// The circular arc with which a road turns at a block.
struct RoadFillet {
    f32 mTurnAngle = 0.0f; // 0 for a straight road
    f32 mRadius = 0.0f;
    KZVector3 mCenter;
};

class RoadBlock : public Block {
public:
    RoadBlock();
    ~RoadBlock() override;

    f32 mFilletDistance = 1.0f;    // how far from the block its curve begins, in road widths
    KZString mRoadDescriptionName; // empty for the default road

    // The edge that comes from the previous block is the first.
    const KZArray<KZSafePtr<RoadEdge>>& GetRoadEdges() const { return mRoadEdges; }
    bool IsRoadEnd() const { return mRoadEdges.size() == 1; }
    RoadEdge* GetRoadEdgeTo(const RoadBlock* other) const;
    // The first edge that is not this one; null gives the first edge.
    RoadEdge* GetOtherRoadEdge(const RoadEdge* edge) const;
    // Appends the neighbours.
    void GetConnectedBlocks(KZArray<KZSafePtr<Block>>* blocks) const;
    // The edges of the road in order, from this block on and away from the given edge.
    KZArray<RoadEdge*> GetEdgesAwayFrom(const RoadEdge* edge);
    // The end of the road that lies behind the block, as seen from the edge.
    static RoadBlock* GetRoadTerminalBlock(RoadBlock* block, RoadEdge* edge);

    // Removes the edge from both of its blocks, without deleting it.
    void RemoveRoadEdge(RoadEdge* edge);
    // Deletes the edges as well.
    void RemoveAllRoadEdges();
    void MarkRoadEdgesDirty();
    // Gives the whole road this block's description, and points all its edges away from this block.
    void PropagateRoadSettings();

    // Requests the description that mRoadDescriptionName names. The first update does it too.
    void LoadRoadDescription();
    // Returns null until it has loaded.
    RoadDescription* GetRoadDescription() const;

    // The middle of the road's surface at this block.
    KZVector3 GetAnchorPoint() const;
    // All zero unless the block has two edges.
    RoadFillet ComputeFillet(f32 tangentLength) const;
    // 1 when the road, coming in over the edge, turns right at this block, and -1 when it turns left.
    f32 GetTurnSign(const RoadEdge* edge) const;

    void Initialize() override;
    bool InitializeBlock(BlockDescription* description) override;
    BlockEditorProperties* CreateEditorProperties(const KZVector3Int<i32>& gridCoordinates) const override;
    bool RayTest(KZRayPickResult& ray) override;
    void OnLoadComplete() override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    friend void ConnectRoadBlocks(RoadBlock* a, RoadBlock* b);

    // From this block's anchor to those of the previous and the next block, when it has both.
    std::optional<std::pair<KZVector3, KZVector3>> GetLegs() const;
    void ReleaseRoadDescription();

    KZArray<KZSafePtr<RoadEdge>> mRoadEdges;
    KZSafePtr<KZAsset> mRoadDescriptionAsset; // holds a reference
    bool mIsDescriptionRequested = false;
    KZMatrix44 mCachedPlacement; // the placement at which the edges were last updated

    KZ_CLASS(RoadBlock, Block)
};

// Joins two blocks by a new edge that leads from a to b. Does nothing when that would fork the road or close it.
void ConnectRoadBlocks(RoadBlock* a, RoadBlock* b);
void DisconnectRoadBlocks(RoadBlock* a, RoadBlock* b);

// For the reader of a level, once all its blocks are read: whether they form open chains in which every edge and
// its two blocks name each other. Logs what is wrong. The level must be refused when this returns false.
bool ValidateRoads(const KZArray<KZSafePtr<Block>>& blocks);
