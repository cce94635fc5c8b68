#include "engine/core/kzobjectmanager.h"

#include "engine/core/kzgamemanager.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/messages/kzmessagemanager.h"
#include "engine/threads/kzframejob.h"
#include "engine/threads/kzparallelfor.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>
#include <span>

KZObjectManager* gpObjectManager = nullptr;

namespace {

constexpr u32 cDeletionsAhead = 3; // that are prefetched
constexpr u32 cUpdateSliceSize = 128;
constexpr u32 cTowerSliceSize = 32;

std::atomic<RuntimeHandle> sNextRuntimeHandle = cFirstRuntimeHandle;

KZGameObject3D* AsPositioned(KZGameObject* object) {
    return object->IsA(KZGameObject3D::cTypeHash) ? static_cast<KZGameObject3D*>(object) : nullptr;
}

void AsyncUpdateInParallel(std::span<KZGameObject* const> objects, u32 sliceSize, f32 deltaTime) {
    KZParallelForSlices(objects.size(), sliceSize, [&](u32 first, u32 end) {
        // A level's blocks come in long runs and want no update, so prefetching for them would be wasted.
        while (first < end && !objects[first]->WantsAsyncUpdate())
            ++first;
        KZForEachPrefetched(objects.subspan(first, end - first), [deltaTime](KZGameObject* object) {
            if (object->WantsAsyncUpdate())
                object->AsyncUpdate(deltaTime);
        });
    });
}

} // namespace

KZObjectManager::KZObjectManager() {
    SetName("KZObjectManager");
    mGameObjectAdditions.Initialize(512, "mGameObjectAdditions RingBuffer");
    mDeletedTypedClasses.Initialize(2048, "mDeletedTypedClasses RingBuffer");
    SetSerializableHooks([](const KZClassType* type) { return gpObjectManager->CreateObject(type); },
                         [](KZTypedClass* object) { gpObjectManager->AddToDeleteList(object); });
}

KZObjectManager::~KZObjectManager() {
    SetSerializableHooks(nullptr, nullptr);
}

u32 KZObjectManager::Initialize(const KZManagerInitParams* params) {
    const u32 result = KZManager::Initialize(params);
    StartLoad();
    return result;
}

void KZObjectManager::Shutdown() {
    KZManager::Shutdown();
    ProcessDeleteList(true);
}

// Creating objects.

KZTypedClass* KZObjectManager::CreateObject(const KZClassType* type, const KZString& name) {
    KZTypedClass* object = type ? type->NewInstance() : nullptr;
    if (object)
        RegisterObject(object, name);
    return object;
}

void KZObjectManager::RegisterObject(KZTypedClass* object, const KZString& name) {
    if (!KZ_ASSERT(object, "The typed class can not be null!"))
        return;
    ++mNumLiveObjects;
    object->mStateWord = object->GetTypeHash();
    if (object->IsA(KZMessageTarget::cTypeHash)) {
        auto* target = static_cast<KZMessageTarget*>(object);
        if (target->GetNetworkObject()) {
            GiveHandle(target, mNextNetworkHandle++, &name);
            RegisterNetworkObject(target);
            target->OnNetworkObjectRegistered();
        } else {
            const RuntimeHandle handle = sNextRuntimeHandle++;
            KZ_ASSERT(!IsNetworkHandle(handle), "RuntimeHandle and RuntimeNetworkHandle collision");
            GiveHandle(target, handle, &name);
        }
    }
    if (object->IsA(KZGameObject::cTypeHash)) {
        KZLogPrintf(KZLogCategory::Object, KZLogLevel::Verbose, "Registering updateable object ( %p )",
                    object);
        mGameObjectAdditions.Push(static_cast<KZGameObject*>(object));
    }
    object->Initialize();
}

void KZObjectManager::RegisterMessageTarget(KZMessageTarget* target, RuntimeHandle fixedHandle) {
    if (target)
        GiveHandle(target, fixedHandle, nullptr);
}

void KZObjectManager::GiveHandle(KZMessageTarget* target, RuntimeHandle handle, const KZString* name) {
    target->SetHandle(handle);
    if (name) {
        KZString newName = name->IsEmpty() ? KZFormat("%s_%u", target->GetClassType()->mName, handle) : *name;
        newName.ToLower();
        target->SetName(newName);
    }
    KZLogPrintf(KZLogCategory::Object, KZLogLevel::Verbose,
                "Registering message target ( name ): %s ( %p ) - Handle: %u", target->GetName().GetUtf8Ptr(),
                target, handle);
    KZScopedLock lock(mMapLock);
    mMessageTargets.Add(handle, target);
}

void KZObjectManager::UnregisterMessageTarget(KZMessageTarget* target, bool notifyNetwork) {
    if (!KZ_ASSERT(target, "Tried to delete a NULL message target!"))
        return;
    const RuntimeHandle handle = target->GetHandle();
    KZLogPrintf(KZLogCategory::Object, KZLogLevel::Verbose,
                "Unregistering message target: %s ( %p ) - Handle: %u", target->GetName().GetUtf8Ptr(),
                target, handle);
    if (gpMessageManager && target->HearsBroadcasts())
        gpMessageManager->UnsubscribeAll(handle);
    if (target->GetNetworkObject())
        UnregisterNetworkObject(target, notifyNetwork);
    RemoveHandle(target);
}

void KZObjectManager::RemoveHandle(KZMessageTarget* target) {
    KZScopedLock lock(mMapLock);
    mMessageTargets.Remove(target->GetHandle(), target);
    target->ClearHandle();
}

void KZObjectManager::ChangeHandle(KZMessageTarget* target, RuntimeHandle fixedHandle) {
    UnregisterMessageTarget(target, false);
    RegisterMessageTarget(target, fixedHandle);
}

KZMessageTarget* KZObjectManager::GetObjectByHandle(RuntimeHandle handle) const {
    KZScopedLock lock(mMapLock);
    return mMessageTargets.Find(handle);
}

// Deleting objects.

void KZObjectManager::AddToDeleteList(KZTypedClass* object) {
    if (!object)
        return;
    KZLogPrintf(KZLogCategory::Object, KZLogLevel::Verbose, "Adding typed class ( %p ) to delete list",
                object);
    if (IsShutDown())
        DeleteObject(object);
    else
        mDeletedTypedClasses.Push(object);
}

void KZObjectManager::ShutdownObject(KZTypedClass* object, bool removeFromGameObjects) {
    KZLogPrintf(KZLogCategory::Object, KZLogLevel::Verbose, "Shutting down object at ( %p ) of type %u",
                object, object->GetTypeHash());
    if (object->IsA(KZSerializable::cTypeHash))
        static_cast<KZSerializable*>(object)->DestroyOwnedObjects();
    if (object->IsA(KZMessageTarget::cTypeHash))
        UnregisterMessageTarget(static_cast<KZMessageTarget*>(object), true);
    if (removeFromGameObjects && object->IsA(KZGameObject::cTypeHash))
        RemoveFromGameObjects(static_cast<KZGameObject*>(object));
}

void KZObjectManager::DeleteObject(KZTypedClass* object, bool removeFromGameObjects) {
    if (!object)
        return;
    ShutdownObject(object, removeFromGameObjects);
    KZLogPrintf(KZLogCategory::Object, KZLogLevel::Verbose, "Deleting object at ( %p ) of type %u", object,
                object->GetTypeHash());
    --mNumLiveObjects;
    delete object;
}

void KZObjectManager::ProcessDeleteList(bool untilEmpty) {
    KZArray<KZSafePtr<KZTypedClass>> objects;
    do {
        if (mDeletedTypedClasses.IsOverflowed())
            KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning,
                        "Ring buffer overflowed in %s - %s( %d )", "KZObjectManager::ProcessDeleteList",
                        __FILE__, __LINE__);
        objects.clear();
        mDeletedTypedClasses.Drain(&objects);
        // What the objects queue while they die waits for the next pass. One queued twice reads null by then.
        for (size_t i = 0; i < objects.size(); ++i) {
            if (i + cDeletionsAhead < objects.size())
                objects[i + cDeletionsAhead].Prefetch(sizeof(KZGameObject));
            DeleteObject(objects[i].Get());
        }
    } while (untilEmpty && !objects.empty());
}

void KZObjectManager::DeleteAllGameObjects() {
    KZLogPrintf(KZLogCategory::Object, KZLogLevel::Info, "Deleting all game objects");
    for (u32 i = 0; i < mGameObjects.size(); ++i) {
        if (KZGameObject* object = std::exchange(mGameObjects[i].mObject, nullptr)) {
            ++mNumGaps;
            DeleteObject(object, false);
        }
    }
    while (!mEffectObjects.empty()) {
        KZGameObject* object = mEffectObjects.back();
        mEffectObjects.pop_back();
        DeleteObject(object, false);
    }
    ClearUpdateLists();
    mUpdateListDirty = true;
}

// The list of game objects.

void KZObjectManager::RetrieveNewGameObjects() {
    KZ_ASSERT(gFrameJob != KZFrameJob::None || gpGameManager->IsShuttingDown(),
              "%s can only be called from within the Update or EndFrame job",
              "KZObjectManager::RetrieveNewGameObjects");
    KZArray<KZGameObject*> additions;
    mGameObjectAdditions.Drain(&additions);
    for (KZGameObject* object : additions) {
        const KZAsyncPhase phase = KZCheckPointerValue(object)->GetAsyncPhase();
        if (phase == KZAsyncPhase::Effects) {
            object->mObjectIndex = static_cast<u32>(mEffectObjects.size());
            mEffectObjects.push_back(object);
            continue;
        }
        const KZGameObject3D* positioned = AsPositioned(object);
        object->mObjectIndex = static_cast<u32>(mGameObjects.size());
        mGameObjects.push_back(
            {object, phase == KZAsyncPhase::Second, object->HasIndependentUpdate(),
             positioned && (positioned->GetParent() || !positioned->GetChildren().empty())});
        mUpdateListDirty |= mGameObjects.back().mIsLinked;
    }
}

void KZObjectManager::OnAttachmentChanged(KZGameObject3D* object) {
    // A new object has no entry yet.
    if (const u32 index = object->mObjectIndex;
        index < mGameObjects.size() && mGameObjects[index].mObject == object)
        mGameObjects[index].mIsLinked = true;
    mUpdateListDirty = true;
}

void KZObjectManager::RemoveFromGameObjects(KZGameObject* object) {
    if (IsShutDown())
        return;
    if (gFrameJob != KZFrameJob::None || gpGameManager->IsShuttingDown())
        RetrieveNewGameObjects();
    const u32 index = object->mObjectIndex;
    if (index < mEffectObjects.size() && mEffectObjects[index] == object) {
        mEffectObjects[index] = mEffectObjects.back();
        mEffectObjects[index]->mObjectIndex = index;
        mEffectObjects.pop_back();
    } else if (KZ_ASSERT(index < mGameObjects.size() && mGameObjects[index].mObject == object,
                         "Trying to remove an object from mGameObjects that is not in the list.")) {
        mGameObjects[index].mObject = nullptr;
        ++mNumGaps;
        mUpdateListDirty = true;
    }
}

void KZObjectManager::CloseGaps() {
    std::erase_if(mGameObjects, [](const GameObjectEntry& entry) { return !entry.mObject; });
    for (u32 i = 0; i < mGameObjects.size(); ++i)
        mGameObjects[i].mObject->mObjectIndex = i;
    mNumGaps = 0;
}

void KZObjectManager::ClearUpdateLists() {
    mGameObjectsToUpdate.clear();
    mHasIndependentUpdate.clear();
    for (KZArray<KZGameObject*>& objects : mAsyncUpdateObjects)
        objects.clear();
    mAttachedObjects.clear();
    mNumListedObjects = 0;
}

void KZObjectManager::AppendToUpdateLists(const GameObjectEntry& entry) {
    mGameObjectsToUpdate.push_back(entry.mObject);
    mHasIndependentUpdate.push_back(entry.mHasIndependentUpdate);
    mAsyncUpdateObjects[entry.mIsInSecondPhase].push_back(entry.mObject);
}

void KZObjectManager::UpdateGameObjectsToUpdate() {
    KZ_ASSERT_IN_UPDATE_JOB("KZObjectManager::UpdateGameObjectsToUpdate");
    RetrieveNewGameObjects();
    if (std::exchange(mUpdateListDirty, false)) {
        ++mUpdateListNumber;
        ClearUpdateLists();
        if (mNumGaps > mGameObjects.size() / 4)
            CloseGaps();
    }
    if (mNumListedObjects == mGameObjects.size())
        return;

    // The attached objects come last, so they make room for the new ones.
    for (const GameObjectEntry& entry : mAttachedObjects) {
        mGameObjectsToUpdate.pop_back();
        mHasIndependentUpdate.pop_back();
        mAsyncUpdateObjects[entry.mIsInSecondPhase].pop_back();
    }
    for (const GameObjectEntry& entry : std::span(mGameObjects).subspan(mNumListedObjects)) {
        auto* linked = entry.mIsLinked ? static_cast<KZGameObject3D*>(entry.mObject) : nullptr;
        if (!entry.mObject || (linked && linked->GetParent()))
            continue;
        AppendToUpdateLists(entry);
        if (linked)
            CollectChildren(linked);
    }
    // Each object appends its own children, so they come after it.
    for (u32 i = 0; i < mAttachedObjects.size(); ++i) {
        AppendToUpdateLists(mAttachedObjects[i]);
        if (mNumListedObjects == 0)
            CollectChildren(static_cast<KZGameObject3D*>(mAttachedObjects[i].mObject));
    }
    mNumListedObjects = mGameObjects.size();
}

void KZObjectManager::CollectChildren(KZGameObject3D* parent) {
    for (const KZSafePtr<KZGameObject3D>& pointer : parent->GetChildren()) {
        KZGameObject3D* child = pointer.Get();
        if (!child || child->mUpdateListNumber == mUpdateListNumber)
            continue;
        KZ_ASSERT(child->GetParent() == parent, "Our child list/parent is messed up for %p (%p != %p)", child,
                  child->GetParent(), parent);
        child->mUpdateListNumber = mUpdateListNumber;
        mAttachedObjects.push_back(mGameObjects[child->mObjectIndex]);
    }
}

// The update passes.

void KZObjectManager::UpdateGameObjects(f32 deltaTime) {
    SerialUpdateGameObjects(deltaTime);
    AsyncUpdateGameObjects(deltaTime);
}

// Calls the function with each object to update, and tells it whether that is an independent one. Neighbours of that
// kind share a parallel-for.
template <class Function>
void KZObjectManager::ForEachInUpdateOrder(const Function& function) const {
    const std::span<KZGameObject* const> objects = mGameObjectsToUpdate;
    for (size_t first = 0, end; first < objects.size(); first = end) {
        end = first + 1;
        while (end < objects.size() && mHasIndependentUpdate[end] == mHasIndependentUpdate[first])
            ++end;
        if (mHasIndependentUpdate[first]) {
            const auto run = objects.subspan(first, end - first);
            KZParallelForSlices(run.size(), cUpdateSliceSize, [&](u32 from, u32 to) {
                KZForEachPrefetched(run.subspan(from, to - from),
                                    [&](KZGameObject* object) { function(object, true); });
            });
        } else {
            for (size_t index = first; index < end; ++index)
                function(objects[index], false);
        }
    }
}

void KZObjectManager::SerialUpdateGameObjects(f32 deltaTime) {
    UpdateGameObjectsToUpdate();
    ForEachInUpdateOrder([deltaTime](KZGameObject* object, bool /*isIndependent*/) {
        if (object->ShouldUpdate())
            object->Update(deltaTime);
    });
}

void KZObjectManager::AsyncUpdateGameObjects(f32 deltaTime) {
    AsyncUpdateInParallel(mAsyncUpdateObjects[0], cParallelSliceSize, deltaTime);
    AsyncUpdateInParallel(mAsyncUpdateObjects[1], cTowerSliceSize, deltaTime);
    AsyncUpdateInParallel(mEffectObjects, cUpdateSliceSize, deltaTime);
}

void KZObjectManager::FixedUpdateGameObjects(f32 deltaTime) {
    UpdateGameObjectsToUpdate();
    ForEachInUpdateOrder([deltaTime](KZGameObject* object, bool isIndependent) {
        const auto step = [object, deltaTime] {
            if (object->ShouldUpdate())
                object->FixedUpdate(deltaTime);
        };
        if (!isIndependent || object->IsFixedUpdateIndependent())
            step();
        else if (object->ShouldUpdate())
            KZRunAfterJoin(step);
    });
}

// New components.

void KZObjectManager::QueueComponentAdds(KZGameObject* object) {
    mPendingComponentAdds.push_back(object);
}

void KZObjectManager::ProcessPendingComponentAdds() {
    for (const KZSafePtr<KZGameObject>& object : mPendingComponentAdds) {
        if (object)
            object->ProcessComponentAdds();
    }
    mPendingComponentAdds.clear();
}
