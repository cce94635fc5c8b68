#pragma once

// The registry of all run-time objects. It assigns handles, finds objects by handle, updates the game objects
// and deletes objects.
//
// Any thread may create objects with KZCreate or CreateObject. Do not delete them yourself, but call
// AddToDeleteList. They are then deleted in the next End Frame job, so a pointer obtained from a handle or a
// safe pointer stays valid until the current job ends.
//
// A game object is first updated in the pass after its creation. Parents are updated before their children,
// and all other objects in order of creation.

#include "engine/allocator/kzcontainers.h"
#include "engine/core/kzhandletable.h"
#include "engine/core/kzmanager.h"
#include "engine/utilities/kzcheckedcast.h"
#include "engine/utilities/kzcriticalsection.h"
#include "engine/utilities/kzringbuffer.h"

#include <atomic>

class KZGameObject;
class KZGameObject3D;
struct KZMessageData_NetworkObjectSpawn;
struct KZMessageData_NetworkObjectUpdate;
class KZNetworkConnection;
class KZNetworkObject;

class KZObjectManager : public KZManager {
public:
    KZObjectManager();
    ~KZObjectManager() override;

    // Returns a new object of the class, or null if the class cannot be instantiated.
    KZTypedClass* CreateObject(const KZClassType* type, const KZString& name = KZString());
    // Registers a newly constructed object. A message target gets its handle and name, and its Initialize is
    // called. An empty name is replaced by the class name and the handle. Names are converted to lower case.
    void RegisterObject(KZTypedClass* object, const KZString& name = KZString());

    // Queues the object for deletion in the next End Frame job. It is thread-safe and ignores null.
    void AddToDeleteList(KZTypedClass* object);
    // Deletes the object at once. Use it only if nothing else can hold the object, and never inside an update
    // pass.
    void DeleteObject(KZTypedClass* object, bool removeFromGameObjects = true);

    // Returns null if no object has the handle.
    KZMessageTarget* GetObjectByHandle(RuntimeHandle handle) const;

    // Registers a manager under a fixed handle. If the handle is taken, its current holder keeps it.
    void RegisterMessageTarget(KZMessageTarget* target, RuntimeHandle fixedHandle);
    void UnregisterMessageTarget(KZMessageTarget* target, bool notifyNetwork);
    void ChangeHandle(KZMessageTarget* target, RuntimeHandle fixedHandle);

    // The passes over all game objects, for application modes to call from their own Update and FixedUpdate.
    // UpdateGameObjects is the serial pass followed by the parallel one. A mode that has work to do between
    // the two calls them itself.
    void UpdateGameObjects(f32 deltaTime);
    void SerialUpdateGameObjects(f32 deltaTime);
    // Runs AsyncUpdate in one parallel-for for each KZAsyncPhase, and returns when all have finished.
    void AsyncUpdateGameObjects(f32 deltaTime);
    void FixedUpdateGameObjects(f32 deltaTime);
    void DeleteAllGameObjects();
    // Returns the game objects in update order. The list is valid from the frame's first pass until the end
    // of the frame.
    const KZArray<KZGameObject*>& GetGameObjects() const { return mGameObjectsToUpdate; }
    // Call this when the object has gained or lost a parent or a child.
    void OnAttachmentChanged(KZGameObject3D* object);

    // These are steps of the End Frame job.
    void ProcessDeleteList(bool untilEmpty);
    void ProcessPendingComponentAdds();
    void QueueComponentAdds(KZGameObject* object);

    // These work on the replicated objects of a network game.
    void SendDirtyNetworkObjects();
    void ResyncNetworkObjects(KZNetworkConnection* connection);
    void DeleteAllNetworkObjects();
    u32 GetNumNetworkObjects() const;
    // Returns true while all network objects are being deleted.
    bool IsNetworkObjectMapLocked() const;

    u32 GetNumLiveObjects() const { return mNumLiveObjects; }

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void HandleMessage(KZMessage* message) override;
    void Shutdown() override;

private:
    // Holds what the order of updates depends on, so that ordering a crowd need not touch its objects.
    struct GameObjectEntry {
        KZGameObject* mObject; // null once the object is deleted
        bool mIsInSecondPhase;
        bool mHasIndependentUpdate;
        bool mIsLinked; // It may have a parent or children.
    };

    void GiveHandle(KZMessageTarget* target, RuntimeHandle handle, const KZString* name);
    void RemoveHandle(KZMessageTarget* target);
    void ShutdownObject(KZTypedClass* object, bool removeFromGameObjects);

    void RetrieveNewGameObjects();
    void RemoveFromGameObjects(KZGameObject* object);
    void CloseGaps();
    void ClearUpdateLists();
    void UpdateGameObjectsToUpdate();
    void AppendToUpdateLists(const GameObjectEntry& entry);
    template <class Function>
    void ForEachInUpdateOrder(const Function& function) const;
    void CollectChildren(KZGameObject3D* parent);

    KZArray<KZNetworkObject*> GetNetworkObjects() const; // sorted by handle
    KZMessageTarget* FindNetworkObjectOwner(RuntimeNetworkHandle handle) const;
    void RegisterNetworkObject(KZMessageTarget* target);
    void UnregisterNetworkObject(KZMessageTarget* target, bool notifyNetwork);
    void ReassignNetworkHandle(RuntimeNetworkHandle handle, KZMessageTarget* target);
    void HandleNetworkObjectCreate(const KZMessageData_NetworkObjectSpawn& payload);
    void HandleNetworkObjectDelete(const KZMessageData_NetworkObjectSpawn& payload);
    void HandleNetworkObjectUpdate(const KZMessageData_NetworkObjectUpdate& payload);
    void HandleNetworkObjectInitialize(const KZMessageData_NetworkObjectUpdate& payload);

    // Guards the two maps. No other code is called while it is held.
    mutable KZCriticalSection mMapLock{"KZObjectManager"};
    KZHandleTable mMessageTargets;
    KZMap<RuntimeNetworkHandle, KZSafePtr<KZNetworkObject>> mNetworkObjects;
    bool mNetworkObjectMapLocked = false;
    std::atomic<RuntimeNetworkHandle> mNextNetworkHandle = cFirstNetworkHandle;
    std::atomic<u32> mNumLiveObjects = 0;

    KZRingBuffer<KZGameObject*> mGameObjectAdditions;
    KZRingBuffer<KZSafePtr<KZTypedClass>> mDeletedTypedClasses;

    // Only the Update and End Frame jobs use these lists.
    KZArray<GameObjectEntry> mGameObjects; // in order of creation
    u32 mNumGaps = 0;
    KZArray<KZGameObject*> mEffectObjects; // Those of the last phase are in no other list.
    KZArray<KZGameObject*> mGameObjectsToUpdate;
    KZArray<u8> mHasIndependentUpdate; // for each of those
    KZArray<KZGameObject*> mAsyncUpdateObjects[2];
    KZArray<GameObjectEntry> mAttachedObjects; // the end of those lists
    size_t mNumListedObjects = 0;              // how many of mGameObjects they cover
    KZArray<KZSafePtr<KZGameObject>> mPendingComponentAdds;
    u32 mUpdateListNumber = 0;
    bool mUpdateListDirty = true; // Appending the new objects is not enough.

    KZ_CLASS(KZObjectManager, KZManager)
};

extern KZObjectManager* gpObjectManager;

// Creates an object of class T and registers it under the name. The object manager owns it.
template <class T>
T* KZCreate(const KZString& name = KZString()) {
    T* object = new T;
    gpObjectManager->RegisterObject(object, name);
    return KZCheckPointerValue(object);
}
