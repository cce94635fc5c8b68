// The world's bounds, its grid of blocks, and ray casts.

#include "game/core/world/gameworld.h"

#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/graphics/models/kzmodelinstancedescription.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/math/kzrays.h"
#include "engine/terrainwrapper/terrainobject.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/roads/roadblock.h"
#include "game/core/roads/roadedge.h"
#include "game/core/world/worldgridpartition.h"

#include <algorithm>

namespace {

constexpr f32 cCellEdge = 5 * cVoxelSize;
constexpr u32 cDynamicBlocksPerUpdate = 200;

// The box around a box of the block's model, with the block at the position.
KZBoundingBox PlaceBox(const KZBoundingBox& box, const Block& block, const KZVector3& position) {
    KZBoundingBox placed;
    if (!box.IsValid())
        return placed;
    const KZMatrix44 matrix = block.GetModelMatrix();
    const KZVector3 shift = position - block.GetPosition();
    for (u32 corner = 0; corner < 8; ++corner) {
        const KZVector3 point((corner & 1 ? box.mMax : box.mMin).x, (corner & 2 ? box.mMax : box.mMin).y,
                              (corner & 4 ? box.mMax : box.mMin).z);
        placed.AddPoint(matrix.TransformPoint(point) + shift);
    }
    return placed;
}

void Grow(KZBoundingBox& box, const KZBoundingBox& other) {
    if (other.IsValid())
        box.Merge(other);
}

bool HitWater(KZRayPickResult& ray, f32 height) {
    if (ray.mDirection.z == 0.0f)
        return false;
    const f32 distance = (height - ray.mOrigin.z) / ray.mDirection.z;
    if (!(distance >= 0.0f && distance < ray.mDistance))
        return false;
    ray.mDistance = distance;
    ray.mHitPoint = ray.mOrigin + ray.mDirection * distance;
    ray.mNormal = KZVector3::cUnitZ;
    ray.mObjectHit = nullptr;
    return true;
}

} // namespace

KZBoundingBox GameWorld::GetBlockBounds(const Block& block, const KZVector3& position) {
    const KZModelInstanceDescription* description = block.GetModelDescription();
    return description ? PlaceBox(description->GetBoundingBox(), block, position) : KZBoundingBox();
}

KZArray<KZBoundingBox> GameWorld::GetBlockMeshBounds(const Block& block, const KZVector3& position) {
    KZArray<KZBoundingBox> boxes;
    const KZModelInstanceDescription* description = block.GetModelDescription();
    const KZGrannyModel* file = description ? description->GetFirstModel() : nullptr;
    for (u32 model = 0; file && model < file->GetModels().size(); ++model) {
        for (u32 mesh = 0; mesh < file->GetModels()[model]->meshes.size(); ++mesh) {
            const KZBoundingBox box = PlaceBox(file->GetMeshBounds(model, mesh).mBox, block, position);
            if (box.IsValid())
                boxes.push_back(box);
        }
    }
    return boxes;
}

bool GameWorld::BelongsInGrid(const Block& block) const {
    const BlockDescription* description = block.GetDescription();
    return description && (mIsEditorWorld || !(description->mIsEditorOnlyMid ||
                                               block.HasAttributeFlag(BlockAttributeFlags::EditorOnly)));
}

void GameWorld::UpdateWorldBounds() {
    mWorldBounds = CreateWorldGridPartition();
    if (gpLightManager)
        gpLightManager->SetSceneBounds(mWorldBounds.mMin, mWorldBounds.mMax);
}

void GameWorld::AddToGrid(const KZArray<KZSafePtr<Block>>& blocks) {
    const auto fits = [this](const Block* block) {
        return block->mTransforms.size() < 2 &&
               mWorldGridPartition->Covers(GetBlockBounds(*block, block->GetPosition()));
    };
    if (!mWorldGridPartition || !std::ranges::all_of(blocks, fits)) {
        UpdateWorldBounds();
        return;
    }
    for (Block* block : blocks) {
        Grow(mWorldBounds, block->GetVoxelBounds());
        if (BelongsInGrid(*block))
            mWorldGridPartition->InsertBoxes(block, GetBlockMeshBounds(*block, block->GetPosition()));
    }
    if (gpLightManager)
        gpLightManager->SetSceneBounds(mWorldBounds.mMin, mWorldBounds.mMax);
}

// Returns the bounds of the blocks' voxels.
KZBoundingBox GameWorld::CreateWorldGridPartition() {
    AssertInFrameJob("GameWorld::CreateWorldGridPartition");
    mDynamicBlocks.clear();
    mDynamicBlockCursor = 0;
    mWorldGridPartition.reset();

    KZBoundingBox worldBox, gridBox;
    KZArray<Block*> members;
    for (Block* block : mBlocks) {
        if (!block) {
            KZLogPrintf(KZLogCategory::World, KZLogLevel::Warning,
                        "NULL block found in world when attempting to create the world grid partition.");
            continue;
        }
        Grow(worldBox, block->GetVoxelBounds());
        if (!BelongsInGrid(*block))
            continue;
        members.push_back(block);
        Grow(gridBox, GetBlockBounds(*block, block->GetPosition()));
        if (mIgnoreBlockTransformsInBounds)
            continue;
        for (const BlockTransform& transform : block->mTransforms)
            Grow(gridBox, GetBlockBounds(*block, transform.mTargetPosition));
    }

    if (!mBlocks.empty())
        mWorldGridPartition = std::make_unique<WorldGridPartition>(gridBox, cCellEdge);
    for (Block* block : members) {
        const bool moves = block->mTransforms.size() >= 2;
        if (moves)
            mDynamicBlocks.push_back({block, block->GetPosition(), {}});
        mWorldGridPartition->InsertBoxes(block, GetBlockMeshBounds(*block, block->GetPosition()),
                                         moves ? &mDynamicBlocks.back().mCells : nullptr);
    }
    return worldBox.IsValid() ? worldBox : KZBoundingBox{KZVector3(), KZVector3()};
}

void GameWorld::RemoveFromGrid(const Block& block) {
    if (!mWorldGridPartition)
        return;
    mWorldGridPartition->RemoveFromCells(&block, GetBlockBounds(block, block.GetPosition()));
    const auto entry = std::ranges::find_if(
        mDynamicBlocks, [&](const DynamicBlockEntry& dynamic) { return dynamic.mBlock == &block; });
    if (entry == mDynamicBlocks.end())
        return;
    for (const WorldGridPartition::Cell& cell : entry->mCells)
        mWorldGridPartition->RemoveFromCell(&block, cell);
    mDynamicBlocks.erase(entry);
    mDynamicBlockCursor = 0;
}

void GameWorld::DynamicBlockUpdate() {
    AssertInFrameJob("GameWorld::DynamicBlockUpdate");
    const std::size_t end = std::min(mDynamicBlockCursor + cDynamicBlocksPerUpdate, mDynamicBlocks.size());
    for (std::size_t i = mDynamicBlockCursor; i < end; ++i) {
        // The position is compared, because a block may start and finish a movement between two checks.
        DynamicBlockEntry& entry = mDynamicBlocks[i];
        Block* block = entry.mBlock;
        if (!block || block->GetPosition() == entry.mFiledPosition)
            continue;
        for (const WorldGridPartition::Cell& cell : std::exchange(entry.mCells, {}))
            mWorldGridPartition->RemoveFromCell(block, cell);
        entry.mFiledPosition = block->GetPosition();
        mWorldGridPartition->InsertBoxes(block, GetBlockMeshBounds(*block, entry.mFiledPosition),
                                         &entry.mCells);
    }
    mDynamicBlockCursor = end == mDynamicBlocks.size() ? 0 : end;
}

bool GameWorld::RayCast(KZRayPickResult& ray, u32 flags, u32 blockTypeMask) const {
    bool isHit = false;
    if ((flags & cRayCast_Water) && mWaterEnabled)
        isHit |= HitWater(ray, mWaterHeight);
    if ((flags & cRayCast_Terrain) && mTerrain)
        isHit |= mTerrain->HitTest(ray);
    if ((flags & cRayCast_Blocks) && mWorldGridPartition) {
        KZArray<Block*> candidates;
        mWorldGridPartition->RayQuery(false, ray.mOrigin, ray.mDirection, ray.mDistance, &candidates);
        for (Block* block : candidates) {
            const bool isOfType =
                blockTypeMask == ~0u || (static_cast<u32>(block->GetAttributeFlags()) & blockTypeMask);
            if (isOfType && (block->mSelectable || !(flags & cRayCast_SelectableOnly)))
                isHit |= block->RayTest(ray);
        }
    }
    if (flags & cRayCast_Roads) {
        for (RoadBlock* block : mRoadBlocks)
            isHit |= block && block->RayTest(ray);
    }
    return isHit;
}

void GameWorld::UpdateRoadParts() {
    mRoadParts.clear();
    for (RoadBlock* block : mRoadBlocks) {
        if (!block)
            continue;
        mRoadParts.push_back({GetBlockBounds(*block, block->GetPosition()), block});
        for (RoadEdge* edge : block->GetRoadEdges()) {
            if (edge && edge->GetFirstBlock() == block)
                mRoadParts.push_back({edge->GetHullBounds(), edge});
        }
    }
}

bool GameWorld::IsBlockedByRoads(KZRayPickResult ray) const {
    constexpr KZVector3 cMargin(0.1f, 0.1f, 0.1f); // for rounding
    KZBoundingBox box;
    box.AddPoint(ray.mOrigin);
    box.AddPoint(ray.mOrigin + ray.mDirection * ray.mDistance);
    const KZVector3 min = box.mMin - cMargin, max = box.mMax + cMargin;
    return std::ranges::any_of(mRoadParts, [&](const RoadPart& part) {
        const KZBoundingBox& bounds = part.mBounds;
        if ((bounds.mMin.x > max.x) | (bounds.mMax.x < min.x) | (bounds.mMin.y > max.y) |
                (bounds.mMax.y < min.y) ||
            bounds.mMin.z > max.z || bounds.mMax.z < min.z || !part.mObject)
            return false;
        KZGameObject* object = part.mObject;
        if (object->IsA(RoadEdge::cTypeHash))
            return static_cast<RoadEdge*>(object)->RayTest(ray, false);
        f32 distance;
        return RayIntersectsBox(ray.mOrigin, ray.mDirection, bounds.mMin - cMargin, bounds.mMax + cMargin,
                                ray.mDistance, &distance) &&
               static_cast<Block*>(object)->Block::RayTest(ray);
    });
}

void GameWorld::DrawGridPartitionDebug(KZDebugPrimitiveDrawable* drawable) const {
    if (!drawable || !mWorldGridPartition)
        return;
    for (const KZBoundingBox& box : mWorldGridPartition->GetOccupiedCellBoxes()) {
        KZMatrix44 transform;
        transform.SetTranslation(box.GetCenter());
        drawable->AddBox(transform, (box.mMax - box.mMin) * 0.5f, {0.0f, 0.0f, 1.0f, 0.16f}, cFillSolid);
    }
}
