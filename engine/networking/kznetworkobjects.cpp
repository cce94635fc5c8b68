// The object manager's part in a network game. The authority tells the other machines when a replicated
// object is created, changed or deleted, and they do the same to their copies.

#include "engine/core/kzgameobject.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/messages/kznetworkgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kznetworkhost.h"
#include "engine/networking/kznetworkobject.h"
#include "engine/utilities/debug/kzlog.h"

namespace {

constexpr u64 cSnapshotSize = 10240;
// The highest handle that the authority may assign. This machine's next ones follow it, and must not wrap around.
constexpr RuntimeNetworkHandle cHighestAssignedHandle = 0x7FFFFFFF;
// The authority may neither fill this machine's memory nor keep it busy. A match has some hundreds of objects, and
// the work for mobs that stand in one place grows with the square of their number.
constexpr u32 cMostObjectsFromAuthority = 1024;

// Both sides post to their own object manager, and the network game decides which machine gets the message.
template <MessageType Type, class Payload>
void PostForObject(Payload* payload, RuntimeHandle handle, KZNetworkConnection* connection = nullptr) {
    // An update passes cNoHandle here because its snapshots carry their own handles. A null
    // connection leaves the choice of machines to the delivery flags.
    payload->mHandle = handle;
    payload->mExclusiveTarget = connection;
    KZPost<Type>(cObjectManagerHandle, cObjectManagerHandle, payload);
}

template <MessageType Type>
void PostSpawn(const KZMessageTarget* target, KZNetworkConnection* connection = nullptr) {
    auto* payload = KZCreate<KZMessageData_NetworkObjectSpawn>();
    // The hash travels as a signed number and HandleNetworkObjectCreate casts it back, so
    // 0x80000001 goes out as -2147483647 and arrives unchanged.
    payload->mObjectType = static_cast<i32>(target->GetTypeHash());
    PostForObject<Type>(payload, target->GetHandle(), connection);
}

KZStream* AddSnapshot(KZArray<KZOwned<KZStream>>& snapshots) {
    KZStream* stream = KZStream::Create();
    KZ_ASSERT(stream->AllocateBuffer(cSnapshotSize), "OpenMemoryStream failed");
    snapshots.push_back(stream);
    return stream;
}

// A class is replicated if it has a network object, as Mob has Mob::MobNetworkObject. A peer may not create
// objects of any other class.
bool IsReplicated(const KZClassType* type) {
    // The lookup goes by name, so a new replicated class must nest its network object and name it
    // in this pattern, or HandleNetworkObjectCreate will refuse it.
    return KZClassTypes::FindByName(KZFormat("%s::%sNetworkObject", type->mName, type->mName)) != nullptr;
}

} // namespace

u32 KZObjectManager::GetNumNetworkObjects() const {
    KZScopedLock lock(mMapLock);
    return static_cast<u32>(mNetworkObjects.size());
}

bool KZObjectManager::IsNetworkObjectMapLocked() const {
    KZScopedLock lock(mMapLock);
    return mNetworkObjectMapLocked;
}

// Returns a copy, so that callers can post messages and queue deletions without holding mMapLock.
// The lock covers only the copying, and the plain pointers do not keep the objects alive.
KZArray<KZNetworkObject*> KZObjectManager::GetNetworkObjects() const {
    KZArray<KZNetworkObject*> objects;
    KZScopedLock lock(mMapLock);
    for (const auto& [handle, object] : mNetworkObjects) {
        if (KZ_ASSERT(object, "Invalid object!"))
            objects.push_back(object.Get());
    }
    return objects;
}

// The target must already have its handle and its network object, since the handle becomes the map
// key. The create message goes out after the lock is released.
void KZObjectManager::RegisterNetworkObject(KZMessageTarget* target) {
    const RuntimeNetworkHandle handle = target->GetHandle();
    KZNetworkObject* networkObject = target->GetNetworkObject();
    {
        KZScopedLock lock(mMapLock);
        // While it is locked, the map is being emptied, and it unlocks when the last entry goes. A
        // new entry would put that off and hold up a client's refresh.
        KZ_ASSERT(!mNetworkObjectMapLocked,
                  "The network object map is locked. New network objects should not be "
                  "created at this time.");
        KZ_ASSERT(mNetworkObjects.try_emplace(handle, networkObject).second, "NetworkHandle collision");
    }
    KZLogPrintf(KZLogCategory::Network, KZLogLevel::Verbose,
                "Registering network object - handle: %u, type(%u): %s", handle, networkObject->GetTypeHash(),
                networkObject->GetClassType()->mName);
    PostSpawn<MessageType::NetworkObjectCreate>(target);
}

void KZObjectManager::UnregisterNetworkObject(KZMessageTarget* target, bool notifyNetwork) {
    bool wasLast = false;
    {
        KZScopedLock lock(mMapLock);
        // The erase must have removed something. Otherwise a target that was never in an already
        // empty map would count as the last one.
        wasLast = mNetworkObjects.erase(target->GetHandle()) && mNetworkObjects.empty();
        if (wasLast) {
            // No entry uses a network handle any more, so the numbering can start again. Unlocking
            // completes a DeleteAllNetworkObjects, and KZNetworkGame::UpdateReplication can then
            // report that this machine is ready for a refresh.
            mNextNetworkHandle = cFirstNetworkHandle;
            mNetworkObjectMapLocked = false;
        }
    }
    if (wasLast)
        KZLogPrintf(KZLogCategory::Network, KZLogLevel::Verbose,
                    "All NetworkObjects have been deleted. Unlocking object map and resetting "
                    "KZObjectManager::sCurrentNetworkHandle");
    if (notifyNetwork && !IsShutDown() && target->GetHandle() != cNoHandle)
        PostSpawn<MessageType::NetworkObjectDelete>(target);
}

// Moves an object to the handle that the authority chose. Everything filed under the old handle
// must go first, because GetHandle no longer returns that handle once GiveHandle has run.
void KZObjectManager::ReassignNetworkHandle(RuntimeNetworkHandle handle, KZMessageTarget* target) {
    gpMessageManager->UnsubscribeAll(target->GetHandle());
    {
        KZScopedLock lock(mMapLock);
        // Erases directly instead of calling UnregisterNetworkObject, because this may be the only
        // entry. Its removal would then count as the last one and reset the numbering and the map
        // lock, although the object is about to return.
        mNetworkObjects.erase(target->GetHandle());
    }
    RemoveHandle(target);
    GiveHandle(target, handle, nullptr);
    RegisterNetworkObject(target);
    // Keep the handles that this machine assigns later clear of the authority's.
    RuntimeNetworkHandle next = mNextNetworkHandle;
    // A failed exchange loads the current value into next, so the loop ends once the counter lies
    // above the handle, whichever thread moved it. With handle 1005, a counter at 1000 becomes
    // 1006 and one at 1010 stays. For handles from the authority, cHighestAssignedHandle keeps
    // handle + 1 from wrapping.
    while (next <= handle && !mNextNetworkHandle.compare_exchange_weak(next, handle + 1)) {
    }
}

void KZObjectManager::DeleteAllNetworkObjects() {
    KZLogPrintf(KZLogCategory::Object, KZLogLevel::Info, "Deleting all network objects");
    {
        KZScopedLock lock(mMapLock);
        // A second call must not queue the same objects again. An empty map must stay unlocked,
        // because it is the removal of a last entry that unlocks it, and there is none to remove.
        if (mNetworkObjectMapLocked || mNetworkObjects.empty())
            return;
        mNetworkObjectMapLocked = true;
    }
    // Deletion is only queued, so the map stays locked until UnregisterNetworkObject has removed
    // the last entry.
    for (KZNetworkObject* object : GetNetworkObjects())
        AddToDeleteList(object->GetOwner());
}

void KZObjectManager::SendDirtyNetworkObjects() {
    for (KZNetworkObject* object : GetNetworkObjects()) {
        if (!object->mDirtyMask)
            continue;
        auto* update = KZCreate<KZMessageData_NetworkObjectUpdate>();
        object->SerializeSnapshot(KZSnapshotKind::Partial, AddSnapshot(update->mStreamedSnapshots), true);
        PostForObject<MessageType::NetworkObjectUpdate>(update, cNoHandle);
    }
}

// Sends one machine what it needs to rebuild its copies. For each object the create message comes
// first, because HandleNetworkObjectInitialize rejects a handle that it cannot find.
void KZObjectManager::ResyncNetworkObjects(KZNetworkConnection* connection) {
    KZLogPrintf(KZLogCategory::Network, KZLogLevel::Info, "Resynching all network objects for connection: %s",
                connection->GetName().GetUtf8Ptr());
    for (KZNetworkObject* object : GetNetworkObjects()) {
        PostSpawn<MessageType::NetworkObjectCreate>(object->GetOwner(), connection);
        auto* update = KZCreate<KZMessageData_NetworkObjectUpdate>();
        // A full snapshot leaves the dirty bits alone, so pending changes also go out with the
        // next update.
        object->SerializeSnapshot(KZSnapshotKind::Full, AddSnapshot(update->mStreamedSnapshots), true);
        PostForObject<MessageType::NetworkObjectInitialize>(update, object->GetOwner()->GetHandle(),
                                                            connection);
    }
}

// Handles messages from the authority. They may be wrong or malicious, so only network objects are touched.

void KZObjectManager::HandleMessage(KZMessage* message) {
    // The range test relies on the network object types standing together in the enum, with these
    // two at the ends.
    if (message->mType >= MessageType::NetworkObjectCreate &&
        message->mType <= MessageType::NetworkObjectInitialize) {
        KZ_ASSERT(!IsNetworkObjectMapLocked(),
                  "We should not be receiving messages that change the state of network "
                  "objects when our NetworkObjectMap is locked");
        const auto* spawn =
            KZRead<MessageType::NetworkObjectCreate, MessageType::NetworkObjectDelete>(message);
        const auto* update =
            KZRead<MessageType::NetworkObjectUpdate, MessageType::NetworkObjectInitialize>(message);
        if (spawn) {
            if (message->mType == MessageType::NetworkObjectCreate)
                HandleNetworkObjectCreate(*spawn);
            else
                HandleNetworkObjectDelete(*spawn);
        } else if (update) {
            if (message->mType == MessageType::NetworkObjectUpdate)
                HandleNetworkObjectUpdate(*update);
            else
                HandleNetworkObjectInitialize(*update);
        }
        // Set even when a handler has rejected the content, so that the base class does not get
        // these messages.
        message->SetHandled();
    }
    if (!message->IsHandled())
        KZManager::HandleMessage(message);
}

// Creates a copy only if each check passes: a replicated class, room under the limit, a usable
// handle and no object under that handle. A failed check leaves the existing objects as they are.
void KZObjectManager::HandleNetworkObjectCreate(const KZMessageData_NetworkObjectSpawn& payload) {
    const KZClassType* type = KZClassTypes::FindByTypeHash(static_cast<u32>(payload.mObjectType));
    if (!KZ_ASSERT(type && IsReplicated(type), "Unknown class type: %d", payload.mObjectType))
        return;
    if (GetNumNetworkObjects() >= cMostObjectsFromAuthority)
        return KZLogPrintf(KZLogCategory::Network, KZLogLevel::Warning,
                           "There are too many network objects for another one.");
    const bool isValid = IsNetworkHandle(payload.mHandle) && payload.mHandle <= cHighestAssignedHandle;
    if (!KZ_ASSERT(isValid, "Invalid network handle") ||
        !KZ_ASSERT(!GetObjectByHandle(payload.mHandle), "NetworkHandle collision"))
        return;
    KZLogPrintf(KZLogCategory::Network, KZLogLevel::Verbose, "Handling - handle: %u, type(%u): %s",
                payload.mHandle, type->mTypeHash, type->mName);
    // The object first gets a local handle, and is then moved to the authority's.
    if (auto* target = static_cast<KZMessageTarget*>(CreateObject(type)))
        ReassignNetworkHandle(payload.mHandle, target);
}

// Turns a handle from a peer into an object. It gives null for a handle outside the network range,
// an unknown one, or an object without a network object, so that the handlers leave purely local
// objects alone.
KZMessageTarget* KZObjectManager::FindNetworkObjectOwner(RuntimeNetworkHandle handle) const {
    KZMessageTarget* target = IsNetworkHandle(handle) ? GetObjectByHandle(handle) : nullptr;
    return target && target->GetNetworkObject() ? target : nullptr;
}

void KZObjectManager::HandleNetworkObjectDelete(const KZMessageData_NetworkObjectSpawn& payload) {
    KZLogPrintf(KZLogCategory::Network, KZLogLevel::Verbose, "Received NetworkObjectDelete - handle: %u",
                payload.mHandle);
    if (KZMessageTarget* target = FindNetworkObjectOwner(payload.mHandle)) {
        // The object lives until the frame ends, but the next message may give its handle to another one.
        UnregisterMessageTarget(target, false);
        AddToDeleteList(target);
    } else {
        KZLogPrintf(KZLogCategory::Network, KZLogLevel::Error,
                    "NetworkObjectDelete - Object not found handle: %u", payload.mHandle);
    }
}

void KZObjectManager::HandleNetworkObjectUpdate(const KZMessageData_NetworkObjectUpdate& payload) {
    for (const KZOwned<KZStream>& stream : payload.mStreamedSnapshots) {
        KZStream* snapshot = stream.Get();
        // A null stream keeps cNoHandle, which finds no owner, so it is logged below and the loop
        // goes on to the next snapshot.
        RuntimeNetworkHandle handle = cNoHandle;
        if (snapshot)
            snapshot->ReadU32(&handle);
        if (KZMessageTarget* target = FindNetworkObjectOwner(handle)) {
            // SerializeSnapshot rewinds the stream, so the handle read above does not disturb it.
            // It also takes the kind from the stream, whatever is passed here.
            target->GetNetworkObject()->SerializeSnapshot(KZSnapshotKind::Partial, snapshot, false);
            continue;
        }
        KZ_FAIL("Invalid target for initialization data");
        KZLogPrintf(KZLogCategory::Network, KZLogLevel::Error,
                    "Invalid target for NetworkObjectUpdate data - handle: %u", handle);
    }
}

void KZObjectManager::HandleNetworkObjectInitialize(const KZMessageData_NetworkObjectUpdate& payload) {
    KZMessageTarget* target = FindNetworkObjectOwner(payload.mHandle);
    if (!KZ_ASSERT(target, "Invalid target for initialization data")) {
        KZLogPrintf(
            KZLogCategory::Network, KZLogLevel::Error,
            "Invalid target for NetworkObjectInitialize data - handle: %u\n This indicates a race condition",
            payload.mHandle);
        return;
    }
    // The size is tested first, so an empty array is never indexed.
    if (!KZ_ASSERT(payload.mStreamedSnapshots.size() == 1 && payload.mStreamedSnapshots[0],
                   "There should be only one updateable in NetworkObjectInitialize messages"))
        return;
    KZLogPrintf(KZLogCategory::Network, KZLogLevel::Verbose,
                "Handling NetworkObjectInitialize data - handle: %u, type(%u): %s", payload.mHandle,
                target->GetTypeHash(), target->GetClassType()->mName);
    target->SendToNetworkObject(payload.mStreamedSnapshots[0].Get());
}
