// The stored forms of the world: the level, and the checkpoint of a running game.
//
// Levels come from other players. The reader checks what the game will later trust, and when it refuses a stream
// it deletes every game object that the stream has made.

#include "game/core/world/gameworld.h"

#include "engine/core/kzglobalsettings.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/kzenginesettings.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/terrainwrapper/terrainobject.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/missions/eventssystem.h"
#include "game/core/roads/roadblock.h"
#include "game/core/roads/roadedge.h"
#include "game/core/towers/boosttower.h"
#include "game/core/world/storedblocks.h"

namespace {

constexpr u32 cVersion = 16;
constexpr u32 cCheckpointVersion = 2;

} // namespace

bool MayBeStoredWithBlocks(u32 typeHash) {
    return !KZClassTypes::IsDerivedFrom(typeHash, KZMessageTarget::cTypeHash) ||
           KZClassTypes::IsDerivedFrom(typeHash, Block::cTypeHash) || typeHash == RoadEdge::cTypeHash ||
           typeHash == KZGrannyDrawable::cTypeHash || typeHash == EventsSystem::cTypeHash;
}

const char* FindFaultInBlocks(const KZArray<KZSafePtr<Block>>& blocks) {
    KZHashSet<const Block*> seen;
    for (Block* block : blocks) {
        if (!block || !block->GetDescription())
            return "a block is missing or has no type";
        if (!seen.insert(block).second)
            return "a block is listed twice";
        if (!block->IsWithinLimits())
            return "a block lies too far away";
        if (block->GetParent() && !block->GetParent()->IsA(BoostTower::cTypeHash))
            return "a block is attached to another object";
    }
    return ValidateRoads(blocks) ? nullptr : "its roads are not sound";
}

bool ReadBlocks(KZSerializeContext* context, KZStream* stream, KZArray<KZSafePtr<Block>>* blocks) {
    const std::size_t firstObject = context->mObjects.size();
    const char* fault = KZSerialize(context, stream, false, blocks) ? FindFaultInBlocks(*blocks)
                                                                    : "its blocks cannot be read";
    if (!fault)
        return true;
    KZLogPrintf(KZLogCategory::World, KZLogLevel::Error, "The level in %s is refused: %s.",
                context->mStreamName.GetUtf8Ptr(), fault);
    context->DestroyCreatedObjects(firstObject);
    blocks->clear();
    return false;
}

void GameWorld::RenumberBlocks() {
    KZHashMap<u32, u32> newIndices;
    for (u32 i = 0; i < mBlocks.size(); ++i) {
        if (Block* block = mBlocks[i])
            newIndices.try_emplace(std::exchange(block->mEditorIndex, i), i);
    }
    for (BlockGroup& group : mBlockGroups) {
        std::erase_if(group.mBlockIndices, [&](u32 index) { return !newIndices.contains(index); });
        for (u32& index : group.mBlockIndices)
            index = newIndices[index];
    }
}

// The level.

bool GameWorld::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    if (!stream)
        return false;
    if (isWriting) {
        RenumberBlocks();
    } else {
        DeleteBlocks(false);
        mUseCustomDuplicatePoint = false;
        mMapDuplicatePoint = KZVector3();
        mBlockTransformEditorData.clear();
        mWaterHeight = 0.0f;
        mWaterEnabled = false;
        mWaterSurfaceColor = {0.7f, 0.7f, 0.7f, 1.0f};
    }

    u32 version = cVersion;
    bool ok = KZSerialize(context, stream, isWriting, &version);
    if (ok && (version < 1 || version > cVersion)) {
        KZLogPrintf(KZLogCategory::World, KZLogLevel::Error, "The level in %s has the unknown version %u.",
                    context->mStreamName.GetUtf8Ptr(), version);
        ok = false;
    }
    ok = ok && SerializeFields(context, stream, isWriting, version);
    if (ok && version < 6)
        mReflectionMapTexture = mSkyboxTexture;

    if (!isWriting)
        FinishReading();
    UpdateWorldBounds();
    if (!mIsEditorWorld && !IsEditorModeSelected()) // The editor marks its world only after reading it.
        DefaultCameraExtents();
    return ok;
}

bool GameWorld::SerializeFields(KZSerializeContext* context, KZStream* stream, bool isWriting, u32 version) {
    const auto since = [&](u32 firstVersion, auto* member) {
        return version < firstVersion || KZSerialize(context, stream, isWriting, member);
    };
    f32 obsolete = 0.0f;
    return since(1, &mAmbientLightSettings) && since(1, &mDirectionalLightSettings) &&
           since(6, &mFogSettings) &&
           (isWriting ? since(1, &mBlocks) : ReadBlocks(context, stream, &mBlocks)) &&
           since(1, &mSkyboxTexture) && since(9, &mInitialSkyboxOrientation) &&
           since(10, &mCurrentSkyboxOrientation) && since(9, &mSkyboxRotationIncrements) &&
           since(6, &mReflectionMapTexture) && since(7, &mLUTTexture) &&
           since(2, &mUseCustomDuplicatePoint) && since(2, &mMapDuplicatePoint) &&
           since(3, &mBlockTransformEditorData) && since(4, &mWaterHeight) && since(5, &mBlockGroups) &&
           (version > 13 || since(8, &obsolete)) && since(8, &mTerrainOffset) &&
           since(8, &mTerrainDescriptionName) && since(8, &mBiomeDescriptionName) &&
           since(11, &mWaterEnabled) && since(12, &mWaterSurfaceColor) && since(13, &mBloomSettings) &&
           since(13, &mAmbientOcclusionSettings) && since(14, &mTerrainRotation) &&
           since(15, &mMinCameraExtent) && since(15, &mMaxCameraExtent) && since(16, &mCameraActionSettings);
}

void GameWorld::FinishReading() {
    SetSkyboxTexture(mSkyboxTexture);
    SetReflectionMapTexture(mReflectionMapTexture);
    SetLUTTexture(mLUTTexture);
    mCurrentSkyboxOrientation = mInitialSkyboxOrientation;
    const KZGlobalSettings* global = gGlobalSettings;
    const KZEngineSettings* settings = global ? global->GetEngineSettings() : nullptr;
    if (mTerrain && (!settings || settings->mGraphicsSettings.mTerrainSettings.mTerrainVisible))
        mTerrain->SetBiomeFileName(mBiomeDescriptionName);
    // The second player's copy must stay on the map as well.
    if (!(mMapDuplicatePoint.Length() <= 2.0f * cMaxBlockCoordinate))
        mUseCustomDuplicatePoint = false;
    RebuildBlockLists();
    mDirty = true;
}

void GameWorld::DefaultCameraExtents() {
    if (mMinCameraExtent == KZVector3(-cMaxFloat, -cMaxFloat, -cMaxFloat))
        mMinCameraExtent = mWorldBounds.mMin;
    if (mMaxCameraExtent == KZVector3(cMaxFloat, cMaxFloat, cMaxFloat))
        mMaxCameraExtent = mWorldBounds.mMax;
}

// Checkpoints.

bool GameWorld::SerializeCheckpoint(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    if (!stream)
        return false;
    const auto field = [&](auto* member) { return KZSerialize(context, stream, isWriting, member); };
    u32 version = cCheckpointVersion;
    if (!field(&version) || version < 1 || version > cCheckpointVersion)
        return false;

    bool ok;
    if (isWriting) {
        RenumberBlocks();
        const KZHashSet<const Block*> dynamicBlocks = GetDynamicBlocks();
        KZArray<KZSafePtr<Block>> blocks = mBlocks;
        std::erase_if(blocks, [&](const Block* block) { return !dynamicBlocks.contains(block); });
        ok = field(&blocks);
    } else {
        ok = ReadCheckpointBlocks(context, stream, version);
    }
    ok = ok && field(&mCurrentSkyboxOrientation) && field(&mBlockTransformEditorData) &&
         field(&mBlockGroups) && field(&mTerrainOffset) && field(&mTerrainRotation);

    if (!isWriting) {
        RebuildBlockLists();
        UpdateWorldBounds();
        mDirty = true;
    }
    return ok;
}

// Version 1 holds every block, and version 2 only the dynamic ones.
bool GameWorld::ReadCheckpointBlocks(KZSerializeContext* context, KZStream* stream, u32 version) {
    DeleteBlocks(version >= 2);
    mBlockTransformEditorData.clear();
    mBlockGroups.clear();
    KZArray<KZSafePtr<Block>> stored;
    if (!ReadBlocks(context, stream, &stored))
        return false;

    // Groups name blocks by index, so each stored block returns to its place and the others fill the gaps.
    KZArray<KZSafePtr<Block>> others = std::move(mBlocks);
    mBlocks.assign(others.size() + stored.size(), nullptr);
    for (Block* block : stored) {
        if (block->mEditorIndex < mBlocks.size() && !mBlocks[block->mEditorIndex])
            mBlocks[block->mEditorIndex] = block;
        else
            others.push_back(block);
    }
    auto next = others.begin();
    for (u32 i = 0; i < mBlocks.size(); ++i) {
        if (!mBlocks[i])
            mBlocks[i] = *next++;
        mBlocks[i]->mEditorIndex = i;
    }
    return true;
}
