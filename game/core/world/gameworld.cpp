#include "game/core/world/gameworld.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzgraphicsassets.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/models/kzinstancedgrannydrawable.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kzsettingspayloads.h"
#include "engine/terrainwrapper/terrainobject.h"
#include "engine/threads/kzframejob.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/roads/roadblock.h"
#include "game/core/world/gameworldeditorproperties.h"
#include "game/core/world/worldgridpartition.h"

#include <algorithm>

namespace {

const KZVector3 cEndless(cMaxFloat, cMaxFloat, cMaxFloat);

// Returns the housing with the smallest distance, and the first one in a tie. The distance function returns cMaxFloat
// to skip a housing.
template <class GetDistance>
PowerCoreHousingBlock* FindNearest(const KZArray<KZSafePtr<PowerCoreHousingBlock>>& housings,
                                   GetDistance getDistance) {
    PowerCoreHousingBlock* nearest = nullptr;
    f32 least = cMaxFloat;
    for (PowerCoreHousingBlock* housing : housings) {
        if (const f32 distance = housing ? getDistance(*housing) : cMaxFloat; distance < least) {
            least = distance;
            nearest = housing;
        }
    }
    return nearest;
}

} // namespace

GameWorld::GameWorld()
    : mWorldBounds{-cEndless, cEndless}, mMinCameraExtent(-cEndless), mMaxCameraExtent(cEndless) {}

GameWorld::~GameWorld() {
    DeleteBlocks(false);
    DestroyEnvironment();
}

void GameWorld::Initialize() {
    gpObjectManager->ChangeHandle(this, cGameWorldHandle);
    if (gpAssetManager) // The terrain blocks shots, so the game needs it even when nothing is drawn.
        mTerrain = KZCreate<TerrainObject>("Terrain");
    if (gpGraphicsManager) {
        mInstancingEnabled = gpGraphicsManager->IsInstancingEnabled();
        CreateEnvironment();
    }
    StartLoad();
}

void GameWorld::DestroyWorldObjects() {
    mUpdateEnabled = false;
    DestroyEnvironment();
    mDynamicBlocks.clear();
    mWorldGridPartition.reset();
    gpObjectManager->UnregisterMessageTarget(this, false); // The next world takes over the handle.
}

void GameWorld::AssertInFrameJob(const char* operation) {
    KZ_ASSERT(gFrameJob != KZFrameJob::None, "%s can only be called from within the Update job", operation);
}

// Placing and removing blocks.

bool GameWorld::PlaceBlock(Block* block, BlockChangeMode mode) {
    AssertInFrameJob("GameWorld::PlaceBlock");
    mBlocks.push_back(block);
    AddToBlockLists(block);
    if (mode == BlockChangeMode::Insert && mWorldGridPartition)
        mWorldGridPartition->InsertBoxes(block, GetBlockMeshBounds(*block, block->GetPosition()));
    else if (mode == BlockChangeMode::Insert || mode == BlockChangeMode::Rebuild)
        UpdateWorldBounds();
    mDirty = true;
    return true;
}

bool GameWorld::RemoveBlock(Block* block, BlockChangeMode mode) {
    AssertInFrameJob("GameWorld::RemoveBlock");
    const auto found = std::ranges::find(mBlocks, block, &KZSafePtr<Block>::Get);
    if (!block || found == mBlocks.end())
        return false;
    mBlocks.erase(found);
    RebuildBlockLists();
    if (mode == BlockChangeMode::Rebuild)
        UpdateWorldBounds();
    else
        RemoveFromGrid(*block);
    mDirty = true;
    return true;
}

void GameWorld::RemoveBlocks(const KZArray<KZSafePtr<Block>>& blocks) {
    const KZHashSet<const Block*> removed(blocks.begin(), blocks.end());
    std::erase_if(mBlocks, [&](const Block* block) { return removed.contains(block); });
    RebuildBlockLists();
    mDirty = true;
}

// A stored road block brings its neighbours along, so a road is dynamic as a whole or not at all.
KZHashSet<const Block*> GameWorld::GetDynamicBlocks() const {
    KZHashSet<const Block*> dynamicBlocks;
    KZArray<KZSafePtr<Block>> open;
    std::ranges::copy_if(mBlocks, std::back_inserter(open),
                         [](const Block* block) { return block && block->IsDynamic(); });
    while (!open.empty()) {
        const Block* block = open.back();
        open.pop_back();
        if (block && dynamicBlocks.insert(block).second && block->IsA(RoadBlock::cTypeHash))
            static_cast<const RoadBlock*>(block)->GetConnectedBlocks(&open);
    }
    return dynamicBlocks;
}

void GameWorld::DeleteBlocks(bool dynamicOnly) {
    const KZHashSet<const Block*> dynamicBlocks =
        dynamicOnly ? GetDynamicBlocks() : KZHashSet<const Block*>();
    std::erase_if(mBlocks, [&](Block* block) {
        if (block && dynamicOnly && !dynamicBlocks.contains(block))
            return false;
        gpObjectManager->AddToDeleteList(block);
        return true;
    });
    RebuildBlockLists();
    mDynamicBlocks.clear();
    mDynamicBlockCursor = 0;
    if (mBlocks.empty())
        mWorldGridPartition.reset();
}

void GameWorld::RebuildBlockLists() {
    mBuildableBlocks.clear();
    mSpawnBlocks.clear();
    mRoadBlocks.clear();
    mHousingBlocks.clear();
    for (Block* block : mBlocks) {
        if (KZ_ASSERT(block, "Why does our game world contain a NULL block object?"))
            AddToBlockLists(block);
    }
}

void GameWorld::AddToBlockLists(Block* block) {
    if (block->IsA(BuildableBlock::cTypeHash))
        mBuildableBlocks.push_back(static_cast<BuildableBlock*>(block));
    else if (block->IsA(SpawnBlock::cTypeHash) && block->IsSpawnBlock())
        mSpawnBlocks.push_back(static_cast<SpawnBlock*>(block));
    else if (block->IsA(RoadBlock::cTypeHash))
        mRoadBlocks.push_back(static_cast<RoadBlock*>(block));
    else if (block->IsA(PowerCoreHousingBlock::cTypeHash))
        mHousingBlocks.push_back(static_cast<PowerCoreHousingBlock*>(block));
}

// Finding blocks.

KZArray<KZSafePtr<Block>> GameWorld::GetBlocksOfType(const KZClassType* type) const {
    KZArray<KZSafePtr<Block>> blocks;
    std::ranges::copy_if(mBlocks, std::back_inserter(blocks),
                         [&](const Block* block) { return block && block->GetClassType() == type; });
    return blocks;
}

KZArray<Block*> GameWorld::GetBlocksOfGroup(const KZString& name) const {
    KZArray<Block*> blocks;
    if (name == "*") {
        blocks.assign(mBlocks.begin(), mBlocks.end());
    } else if (const auto group = std::ranges::find(mBlockGroups, name, &BlockGroup::mName);
               group != mBlockGroups.end()) {
        for (const u32 index : group->mBlockIndices)
            blocks.push_back(index < mBlocks.size() ? mBlocks[index].Get() : nullptr);
    }
    std::erase(blocks, nullptr);
    return blocks;
}

void GameWorld::GetPowerCoreHousings(KZArray<KZSafePtr<PowerCoreHousingBlock>>* housings) const {
    std::ranges::copy_if(mHousingBlocks, std::back_inserter(*housings),
                         [](const Block* block) { return block; });
}

SpawnBlock* GameWorld::FindSpawnBlock(const KZString& name) const {
    for (SpawnBlock* block : mSpawnBlocks) {
        if (block && block->GetName() == name)
            return block;
    }
    return nullptr;
}

PowerCoreHousingBlock* GameWorld::FindPowerCoreHousing(const KZString& name) const {
    for (PowerCoreHousingBlock* housing : mHousingBlocks) {
        if (!housing)
            continue;
        KZLogPrintf(KZLogCategory::PowerCoreSystem, KZLogLevel::Verbose, "Found Housing Named: %s",
                    housing->GetName().GetUtf8Ptr());
        if (housing->GetName() == name)
            return housing;
    }
    return nullptr;
}

PowerCoreHousingBlock* GameWorld::FindNearestPowerCoreHousing(const KZVector3& point) const {
    return FindNearest(mHousingBlocks,
                       [&](const Block& housing) { return (housing.GetPosition() - point).LengthSquared(); });
}

PowerCoreHousingBlock* GameWorld::FindPowerCoreHousingForPosition(const KZVector3& point) const {
    return FindNearest(mHousingBlocks, [&](const Block& housing) {
        // An unnamed housing has no graph, and an empty name would find another one's.
        const PathGraph* graph = gPathSystem && !housing.GetName().IsEmpty()
                                     ? gPathSystem->GetPathGraph(housing.GetName())
                                     : nullptr;
        const PathNode* node = graph ? graph->GetClosestNode(point, true) : nullptr;
        return node ? (node->GetPosition() - point).LengthSquared() : cMaxFloat;
    });
}

BuildableBlock* GameWorld::FindBuildableBlockAt(const KZVector3& position) const {
    constexpr f32 cTolerance = 10.0f;
    for (BuildableBlock* pad : mBuildableBlocks) {
        if (!pad)
            continue;
        const KZVector3 offset = position - pad->GetBuildPosition();
        if (std::abs(offset.x) <= cTolerance && std::abs(offset.y) <= cTolerance &&
            std::abs(offset.z) <= cTolerance)
            return pad;
    }
    return nullptr;
}

// Keyframes and groups.

void GameWorld::MoveBlocksToTransform(const KZString& name) {
    for (Block* block : mBlocks) {
        if (block && !block->mTransforms.empty())
            block->MoveTo(block->mTransforms[std::max(block->FindBlockTransform(name), 0)].mTargetPosition);
    }
    UpdateWorldBounds();
}

void GameWorld::ResetBlocksToRootKeyframe(bool apply) {
    for (Block* block : mBlocks) {
        if (!block || !KZ_ASSERT(!block->mTransforms.empty(), "Error: Block does not contain root keyframe."))
            continue;
        block->MoveTo(apply ? block->mTransforms[0].mTargetPosition : block->GetPosition());
        block->NormalizeBlockTransforms();
    }
}

void GameWorld::ExecuteBlockGroupAnimationFromBucket(
    const KZMessageData_ExecuteBlockGroupAnimationFromBucket& request) {
    for (Block* block : GetBlocksOfGroup(request.mBlockGroupName)) {
        if (request.mAction == KZAnimationAction::Play)
            block->PlayAnimationFromBucket(request.mAnimationBucketName, request.mLoopState);
        else if (request.mAction == KZAnimationAction::Stop)
            block->StopAnimation();
    }
}

void GameWorld::ExecuteBlockGroupParticleEffect(
    const KZMessageData_ExecuteBlockGroupParticleEffect& request) {
    KZMessageData_ExecuteBlockParticleEffect single;
    single.mAction = request.mAction;
    for (const Block* block : GetBlocksOfGroup(request.mBlockGroupName))
        KZPost<MessageType::ExecuteBlockParticleEffect>(cNoHandle, block->GetHandle(), single);
}

// The frame.

void GameWorld::Update(f32 deltaTime) {
    if (!mUpdateEnabled)
        return;
    DynamicBlockUpdate();
    // A block's update posts messages, whose handlers may place or remove blocks.
    for (std::size_t i = 0; i < mBlocks.size(); ++i) {
        Block* block = mBlocks[i];
        if (!block)
            continue;
        if (!block->mTransforms.empty())
            block->UpdateBlockTransformation(deltaTime);
        block->Update(deltaTime);
    }
    UpdateRoadParts();
    UpdateEnvironment();
    mDirty = false;
    UpdateComponents(deltaTime);
}

void GameWorld::AsyncUpdate(f32 deltaTime) {
    if (!mUpdateEnabled)
        return;
    for (const auto& [key, drawable] : mInstancedBlockDrawables)
        drawable->ClearInstances();

    const bool showEditorModels = IsEditorModeSelected();
    for (Block* block : mBlocks) {
        const KZGrannyDrawable* model = block ? block->GetModelInstancePtr() : nullptr;
        if (!model || !block->GetDescription() ||
            (block->GetDescription()->mIsEditorOnlyMid && !showEditorModels))
            continue;
        const bool isInstanced = mInstancingEnabled && !block->HasSeparateDrawMeshes();
        if (!isInstanced || model->GetAnimationController())
            block->AsyncUpdateComponents(IsPaused() ? 0.0f : deltaTime);
        if (!isInstanced)
            block->SubmitVisualComponents();
        else if (block->IsVisible() && model->IsEnabled())
            AddBlockInstance(*block);
    }

    for (const auto& [key, drawable] : mInstancedBlockDrawables)
        drawable->Submit();
    KZGameObject::AsyncUpdate(deltaTime);
}

void GameWorld::AddBlockInstance(const Block& block) {
    KZSafePtr<KZInstancedGrannyDrawable>& drawable =
        mInstancedBlockDrawables[{block.GetMaterialIndex(), block.GetDescription()->mId}];
    if (!drawable) {
        drawable = KZCreate<KZInstancedGrannyDrawable>();
        drawable->SetModelInstanceDescription(block.GetModelDescription(), nullptr);
        drawable->SetMaterialIndex(block.GetMaterialIndex());
    }
    drawable->AddInstance(block.GetModelMatrix());
}

// Messages.

void GameWorld::RegisterMessages() {
    using enum MessageType;
    for (const MessageType type :
         {SetAmbientLightSettings, SetDirectionalLightSettings, SetFogSettings, MobSpawn, PowerCoreSpawn,
          TowerSpawn, RequestTowerSpawn, TowerUpgrade, RequestTowerUpgrade, TowerSell, RequestTowerSell,
          RequestFireSpecialWeapon, RemoveBlock, BoostAuraSelect, RequestBoostAuraSelect,
          ExecuteBlockGroupAnimationFromBucket, ExecuteBlockGroupParticleEffect})
        Subscribe(type);
    KZGameObject::RegisterMessages();
}

void GameWorld::HandleMessage(KZMessage* message) {
    static constexpr std::pair<MessageType, void (GameWorld::*)(KZMessage*)> cHandlers[] = {
        {MessageType::MobSpawn, &GameWorld::HandleMobSpawn},
        {MessageType::PowerCoreSpawn, &GameWorld::HandlePowerCoreSpawn},
        {MessageType::TowerSpawn, &GameWorld::HandleTowerSpawn},
        {MessageType::TowerUpgrade, &GameWorld::HandleTowerUpgrade},
        {MessageType::TowerSell, &GameWorld::HandleTowerSell},
        {MessageType::BoostAuraSelect, &GameWorld::HandleBoostAuraSelect},
        {MessageType::RequestTowerSpawn, &GameWorld::HandleRequestTowerSpawn},
        {MessageType::RequestTowerUpgrade, &GameWorld::HandleRequestTowerUpgrade},
        {MessageType::RequestTowerSell, &GameWorld::HandleRequestTowerSell},
        {MessageType::RequestFireSpecialWeapon, &GameWorld::HandleRequestFireSpecialWeapon},
        {MessageType::RequestBoostAuraSelect, &GameWorld::HandleRequestBoostAuraSelect},
    };
    for (const auto& [type, handler] : cHandlers) {
        if (type == message->mType)
            (this->*handler)(message);
    }

    if (const auto* ambient = KZRead<MessageType::SetAmbientLightSettings>(message))
        mAmbientLightSettings = ambient->mAmbient;
    if (const auto* sun = KZRead<MessageType::SetDirectionalLightSettings>(message))
        mDirectionalLightSettings = sun->mDirectional;
    if (const auto* fog = KZRead<MessageType::SetFogSettings>(message))
        mFogSettings = fog->mFog;
    if (const auto* edit = KZRead<MessageType::SetGameObjectProperties>(message)) {
        if (const auto* properties =
                dynamic_cast<GameWorldEditorProperties*>(edit->mpGameObjectEditorProperties.Get()))
            ApplyEditorProperties(*properties);
    }
    if (const auto* animation = KZRead<MessageType::ExecuteBlockGroupAnimationFromBucket>(message))
        ExecuteBlockGroupAnimationFromBucket(*animation);
    if (const auto* effects = KZRead<MessageType::ExecuteBlockGroupParticleEffect>(message))
        ExecuteBlockGroupParticleEffect(*effects);
    if (const u32* handle = KZRead<MessageType::RemoveBlock>(message))
        RemoveBlock(dynamic_cast<Block*>(gpObjectManager->GetObjectByHandle(*handle)),
                    BlockChangeMode::Remove);

    if (!message->IsHandled())
        KZGameObject::HandleMessage(message);
}
