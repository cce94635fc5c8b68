#pragma once

// The replicated part of a message target's state. On the authority the owner changes it through setters that
// mark the member's bit; the object manager sends snapshots of what has changed, and the copies on the other
// machines read them and tell their owners.

#include "engine/fileio/kzserializable.h"

class KZMessageTarget;

enum class KZSnapshotKind : u8 { Full, Partial };

class KZNetworkObject : public KZSerializable {
public:
    KZMessageTarget* GetOwner() const { return mOwner; }
    void SetOwner(KZMessageTarget* owner) { mOwner = owner; }

    // A snapshot fills a stream from its start: the owner's handle, the kind, then every member or the
    // changed ones. The kind asked for counts when writing; a reader takes the stream's.
    virtual void SerializeSnapshot(KZSnapshotKind /*kind*/, KZStream* /*stream*/, bool /*isWriting*/) {}

    u32 mDirtyMask = 0; // one bit a member

private:
    KZMessageTarget* mOwner = nullptr;

    KZ_CLASS(KZNetworkObject, KZSerializable)
};
