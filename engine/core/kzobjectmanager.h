#pragma once

// The registry of every object that lives at run time. It gives handles, finds objects by them, runs the game
// objects' updates, and deletes.
//
// Objects are made by KZCreate or CreateObject, on any thread, and never deleted by whoever wants them gone:
// that is what AddToDeleteList is for. They die in the next End Frame job, so what one finds by handle or
// safe pointer stays good until the end of the job.
//
// Each game object joins the updates at the next pass after its creation. Parents come before their children,
// all others in the order in which they were made.

#include "engine/allocator/kzcontainers.h"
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

    // A new object of the class, or null when there is none to be had.
    KZTypedClass* CreateObject(const KZClassType* type, const KZString& name = KZString());
    // For an object just constructed: counts it, gives a message target its handle and name, and calls
    // Initialize. An empty name becomes the class's name and the handle; names are in lower case.
    void RegisterObject(KZTypedClass* object, const KZString& name = KZString());

    // Queues the object for deletion in the next End Frame job. From any thread; null is ignored.
    void AddToDeleteList(KZTypedClass* object);
    // At once: only where nothing else can hold the object, and never from within an update pass.
    void DeleteObject(KZTypedClass* object, bool removeFromGameObjects = true);

    // Null when no object has the handle any more.
    KZMessageTarget* GetObjectByHandle(RuntimeHandle handle) const;

    // A fixed handle for a manager. The first to have it keeps it.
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
    // In the order of updates. Good from the frame's first pass to its end.
    const KZArray<KZGameObject*>& GetGameObjects() const { return mGameObjectsToUpdate; }
    // The object has got or lost a parent or a child.
    void OnAttachmentChanged(KZGameObject3D* object);

    // Steps of the End Frame job.
    void ProcessDeleteList(bool untilEmpty);
    void ProcessPendingComponentAdds();
    void QueueComponentAdds(KZGameObject* object);

    // Replicated objects, for the network game.
    void SendDirtyNetworkObjects();
    void ResyncNetworkObjects(KZNetworkConnection* connection);
    void DeleteAllNetworkObjects();
    u32 GetNumNetworkObjects() const;
    // While all network objects are being deleted.
    bool IsNetworkObjectMapLocked() const;

    u32 GetNumLiveObjects() const { return mNumLiveObjects; }

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void HandleMessage(KZMessage* message) override;
    void Shutdown() override;

private:
    // Holds what the order of updates depends on, so that ordering a crowd need not touch its objects.
    struct GameObjectEntry {
        KZGameObject* mObject; // null once it has died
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
    void CollectChildren(KZGameObject3D* parent, KZArray<KZGameObject3D*>* attached);

    KZArray<KZNetworkObject*> GetNetworkObjects() const; // in the order of their handles
    KZMessageTarget* FindNetworkObjectOwner(RuntimeNetworkHandle handle) const;
    void RegisterNetworkObject(KZMessageTarget* target);
    void UnregisterNetworkObject(KZMessageTarget* target, bool notifyNetwork);
    void ReassignNetworkHandle(RuntimeNetworkHandle handle, KZMessageTarget* target);
    void HandleNetworkObjectCreate(const KZMessageData_NetworkObjectSpawn& payload);
    void HandleNetworkObjectDelete(const KZMessageData_NetworkObjectSpawn& payload);
    void HandleNetworkObjectUpdate(const KZMessageData_NetworkObjectUpdate& payload);
    void HandleNetworkObjectInitialize(const KZMessageData_NetworkObjectUpdate& payload);

    mutable KZCriticalSection mMapLock{"KZObjectManager"}; // guards the two maps; nothing is called under it
    KZHashMap<RuntimeHandle, KZMessageTarget*> mMessageTargets;
    KZMap<RuntimeNetworkHandle, KZSafePtr<KZNetworkObject>> mNetworkObjects;
    bool mNetworkObjectMapLocked = false;
    std::atomic<RuntimeNetworkHandle> mNextNetworkHandle = cFirstNetworkHandle;
    std::atomic<u32> mNumLiveObjects = 0;

    KZRingBuffer<KZGameObject*> mGameObjectAdditions;
    KZRingBuffer<KZSafePtr<KZTypedClass>> mDeletedTypedClasses;

    // Of the Update and End Frame jobs alone.
    KZArray<GameObjectEntry> mGameObjects; // in the order made
    u32 mNumGaps = 0;
    KZArray<KZGameObject*> mEffectObjects; // Those of the last phase are in no other list.
    KZArray<KZGameObject*> mGameObjectsToUpdate;
    KZArray<u8> mHasIndependentUpdate; // for each of those
    KZArray<KZGameObject*> mAsyncUpdateObjects[2];
    KZArray<KZSafePtr<KZGameObject>> mPendingComponentAdds;
    u32 mUpdateListNumber = 0;
    bool mUpdateListDirty = true;

    KZ_CLASS(KZObjectManager, KZManager)
};

extern KZObjectManager* gpObjectManager;

// A new object of class T, registered under the name. It belongs to the object manager.
template <class T>
T* KZCreate(const KZString& name = KZString()) {
    T* object = new T;
    gpObjectManager->RegisterObject(object, name);
    return KZCheckPointerValue(object);
}
