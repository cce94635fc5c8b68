#pragma once

// The replicated part of a message target's state. On the authority the owner changes it through Set, which
// marks the member; the object manager sends snapshots of what has changed, and the copies on the other
// machines read them and tell their owners.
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

    // Changes one of the object's members. Nothing happens when it has the value already.
    template <class T>
    void Set(T& member, const std::type_identity_t<T>& value) {
        KZ_ASSERT(mOwner, "Init not called");
        if (member == value)
            return;
        member = value;
        mDirtyMask |= GetMask(&member);
    }

    // A snapshot fills a stream from its start: the owner's handle, the kind, then every member or the
    // changed ones. The kind asked for counts when writing; a reader takes the stream's. Writing the changes
    // unmarks them. Reading tells the owner which members it brought.
    void SerializeSnapshot(KZSnapshotKind kind, KZStream* stream, bool isWriting);

    // Only the owner changes members.
    bool SerializeMemberByName(KZSerializeContext*, const KZString&, KZStream*, bool) override {
        return false;
    }

    std::atomic<u32> mDirtyMask{0}; // one bit a member, in stored order

private:
    u32 GetMask(const void* member) const;
    bool SerializeMembers(KZSerializeContext* context, KZStream* stream, bool isWriting, u32* mask);

    KZMessageTarget* mOwner = nullptr;

    KZ_CLASS(KZNetworkObject, KZSerializable)
};
