#pragma once

// The replicated part of a message target's state. On the authority, the owner changes it through Set, which
// marks the member as dirty. The object manager sends snapshots of the changes, and the copies on other
// machines read them and notify their owners.
//     struct MobNetworkObject : KZNetworkObject {
//         f32 mHealthScale = 1.0f;
//         ...
//     mNetworkObject.Set(mNetworkObject.mHealthScale, 0.5f);

#include "engine/fileio/kzrecord.h"

#include <atomic>

class KZMessageTarget;

enum class KZSnapshotKind : u8 { Full, Partial };

class KZNetworkObject : public KZSerializable {
public:
    KZMessageTarget* GetOwner() const { return mOwner; }
    void SetOwner(KZMessageTarget* owner) { mOwner = owner; }

    // Changes one of the object's members. Does nothing if it already has the value.
    template <class T>
    void Set(T& member, const std::type_identity_t<T>& value) {
        KZ_ASSERT(mOwner, "Init not called");
        if (member == value)
            return;
        member = value;
        mDirtyMask |= GetMask(&member);
    }

    // A snapshot starts at the beginning of the stream. It holds the owner's handle, the kind, and then
    // either all members or the changed ones. `kind` applies only to writing, because a reader takes it from
    // the stream. Writing the changes clears their dirty bits. Reading tells the owner which members were
    // received.
    void SerializeSnapshot(KZSnapshotKind kind, KZStream* stream, bool isWriting);

    // Always fails, because only the owner may change members.
    bool SerializeMemberByName(KZSerializeContext*, const KZString&, KZStream*, bool) override {
        return false;
    }

    std::atomic<u32> mDirtyMask{0}; // one bit for each member, in stored order

private:
    u32 GetMask(const void* member) const;
    bool SerializeMembers(KZSerializeContext* context, KZStream* stream, bool isWriting, u32* mask);

    KZMessageTarget* mOwner = nullptr;

    KZ_CLASS(KZNetworkObject, KZSerializable)
};
