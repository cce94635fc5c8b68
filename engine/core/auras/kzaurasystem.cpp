/*
 * References in mDescriptionAssets hold the descriptions, and FindDescription caches lookups by
 * name under a lock. For area queries, QueueAsyncUpdate copies the objects' positions, a job then
 * runs AsyncUpdate to build one of the two partitions, and QueryRadius reads the other, so that
 * queries need no lock. gRenderBufferIndex decides which is which and must not change while the
 * job runs.
 */
#include "engine/core/auras/kzaurasystem.h"

#include "engine/assets/kzaddedassets.h"
#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/auras/kzauradescription.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/threads/kzparallelfor.h"
#include "engine/utilities/debug/kzjobprofiler.h"

#include <algorithm>

KZAuraSystem* gpAuraSystem = nullptr;

namespace {

constexpr f32 cHalfWorldSize = 10000.0f;
constexpr u32 cBucketSize = 16;
// Five halvings of the 20000-unit side give cells of 625 units. A cell of that size is not split
// further, however many entries it holds.
constexpr u32 cMaxDepth = 5;

KZSpatialPartition MakePartition() {
    KZRect bounds;
    bounds.Set(-cHalfWorldSize, -cHalfWorldSize, 2.0f * cHalfWorldSize, 2.0f * cHalfWorldSize);
    return {bounds, cBucketSize, cMaxDepth};
}

// The aura system holds its own reference, which keeps the asset loaded.
KZSerializedDataAsset* FindLoadedAsset(const KZString& name) {
    KZSerializedDataAsset* asset = nullptr;
    // A successful lookup takes a reference. It is given back at once, so that repeated lookups do
    // not pile up references.
    if (gpAssetManager->GetLoadedAsset(name, &asset, true))
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    return asset;
}

KZAuraDescription* GetDescription(const KZSerializedDataAsset* asset) {
    return asset ? KZCheckedCast<KZAuraDescription>(asset->GetObject()) : nullptr;
}

} // namespace

KZAuraSystem::KZAuraSystem() : mPartitions{MakePartition(), MakePartition()} {
    gpAuraSystem = this;
    if (gpJobProfiler)
        gpJobProfiler->RegisterJob(AsyncUpdateJob<KZAuraSystem>, "AuraSystemAsync");
}

KZAuraSystem::~KZAuraSystem() {
    // A system created later may have taken over the pointer, which must then stay.
    if (gpAuraSystem == this)
        gpAuraSystem = nullptr;
}

void KZAuraSystem::StartUp() {
    AddRequiredAssetsByExtension(&mDescriptionAssets, "aura");
    StartLoad();
}

void KZAuraSystem::Shutdown() {
    for (const KZAsset* asset : mDescriptionAssets)
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    mDescriptionAssets.clear();
}

void KZAuraSystem::OnLoadComplete() {
    KZPost<MessageType::AuraSystemLoadingComplete>(GetHandle(), cSubscribers);
}

void KZAuraSystem::RegisterMessages() {
    Subscribe(MessageType::AssetAdded);
}

void KZAuraSystem::HandleMessage(KZMessage* message) {
    KZRequireAddedAsset(this, *message, "aura", &mDescriptionAssets);
    if (!message->IsHandled())
        KZAssetLoader::HandleMessage(message);
}

KZAsset* KZAuraSystem::FindDescriptionAsset(const KZAuraDescription* description) const {
    const auto found =
        std::find_if(mDescriptionAssets.begin(), mDescriptionAssets.end(), [&](KZAsset* asset) {
            const auto* data = dynamic_cast<KZSerializedDataAsset*>(asset);
            return data && data->HasData() && data->GetObject() == description;
        });
    // A null description is refused here, because it could match an asset whose object is null.
    return description && found != mDescriptionAssets.end() ? *found : nullptr;
}

void KZAuraSystem::QueueAsyncUpdate() {
    const KZArray<KZGameObject*>& objects = gpObjectManager->GetGameObjects();
    // The array gets its full size first, so that each slice can write its own elements without a
    // lock.
    mPositions.resize(objects.size());
    const auto notePosition = [&](u32 index) {
        const KZGameObject* object = objects[index];
        // An object without a position is put outside the index's bounds.
        const KZVector3 position =
            object->IsA(KZGameObject3D::cTypeHash)
                ? static_cast<const KZGameObject3D*>(object)->GetWorldPlacement().mPosition
                : KZVector3(cMaxFloat, cMaxFloat, 0.0f);
        mPositions[index] = {position.x, position.y, position.z, object->GetHandle()};
    };
    // The positions are complete when this returns, and only then is the job queued. The job works
    // on these copies and does not touch the objects.
    KZParallelFor(objects.size(), notePosition, cLightWorkSliceSize);
    gpJobQueue->AddJob(AsyncUpdateJob<KZAuraSystem>, this, nullptr);
}

void KZAuraSystem::AsyncUpdate(f32 /*deltaTime*/) {
    // With index 0 this builds partition 1 while queries read partition 0. Once the index flips,
    // queries see the new one.
    mPartitions[gRenderBufferIndex ^ 1].Build(mPositions);
}

void KZAuraSystem::QueryRadius(const KZVector3& centre, f32 radius, KZArray<RuntimeHandle>& out) const {
    mPartitions[gRenderBufferIndex].QueryRadius(centre, radius, out);
}

KZAuraDescription* KZAuraSystem::FindDescription(const KZString& name) {
    KZSerializedDataAsset* asset = nullptr;
    {
        const KZScopedLock lock(mAssetsByNameLock);
        if (const auto found = mAssetsByName.find(name); found != mAssetsByName.end())
            asset = found->second;
    }
    // A missing entry, a null pointer and an asset without data all lead to a fresh lookup. The
    // lock is not held meanwhile, so two threads may look up the same name and both store the
    // result. A name that is not found is not cached and is tried again next time.
    if (!asset || !asset->HasData()) {
        asset = FindLoadedAsset(name);
        if (!asset)
            return nullptr;
        const KZScopedLock lock(mAssetsByNameLock);
        mAssetsByName[name] = asset;
    }
    return GetDescription(asset);
}

KZAuraDescription* GetAuraDescription(const KZString& name) {
    return gpAuraSystem ? gpAuraSystem->FindDescription(name) : GetDescription(FindLoadedAsset(name));
}

void SendAuraStackMessage(RuntimeHandle destination, const KZString& auraName, f32 stacks,
                          RuntimeHandle source, const KZAuraShieldValues* shield, RuntimeHandle auraSource,
                          bool allowStacking) {
    const KZAuraShieldValues values = shield ? *shield : KZAuraShieldValues();
    KZMessageData_AuraStack stack;
    stack.mAuraAsset = auraName;
    stack.mNumStacks = stacks;
    stack.mAllowStackingOnExistingAuras = allowStacking;
    // ApplyAuraStack compares auras by this field, not by the sender of the message.
    stack.mSource = source;
    stack.mAuraSource = auraSource;
    stack.mShieldBonusDamage = values.mBonusDamage;
    stack.mShieldPenetrationPercentage = values.mPenetrationPercentage;
    stack.mShieldEffectiveness = values.mEffectiveness;
    KZPost<MessageType::AuraStack>(source, destination, std::move(stack));
}

void SendAuraRemoveMessage(RuntimeHandle destination, const KZString& auraName, f32 stacks,
                           RuntimeHandle source) {
    KZPost<MessageType::AuraRemove>(source, destination, auraName, stacks, source);
}
