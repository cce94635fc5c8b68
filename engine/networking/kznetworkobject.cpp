/*
 * Converts a network object to and from a byte stream, using the class's record type to find each
 * member by its offset. Bit i of a mask stands for member i of that record, so both machines must
 * agree on the member order. For a partial snapshot, a writer empties the dirty mask into the
 * stream, and a reader sets it to the members that arrived before it informs the owner.
 */
#include "engine/networking/kznetworkobject.h"

#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzmessagetarget.h"
#include "engine/utilities/debug/kzlog.h"

constexpr u32 cAllMembers = 0xFFFFFFFF;

// Compares offsets: with members at 16, 20 and 24, a pointer 20 bytes into the object matches
// index 1 and gives mask 2. A pointer that matches none gives 0, which marks nothing as dirty.
u32 KZNetworkObject::GetMask(const void* member) const {
    const u64 offset = static_cast<u64>(static_cast<const u8*>(member) - reinterpret_cast<const u8*>(this));
    const KZRecordType& type = *GetRecordType();
    for (u32 i = 0; i < type.mNumMembers; ++i) {
        if (type.mMembers[i].mOffset == offset)
            return 1u << i;
    }
    KZ_FAIL("This is no replicated member");
    return 0;
}

// Serialises the members in the mask. After a failure, the mask keeps only the members that were completed.
bool KZNetworkObject::SerializeMembers(KZSerializeContext* context, KZStream* stream, bool isWriting,
                                       u32* mask) {
    const KZRecordType* type = GetRecordType();
    u32 done = 0;
    for (u32 i = 0; type && i < type->mNumMembers; ++i) {
        const KZMember& member = type->mMembers[i];
        if (!(*mask >> i & 1))
            continue;
        if (!KZSerializeStored(*member.mType, context, stream, isWriting,
                               reinterpret_cast<u8*>(this) + member.mOffset)) {
            *mask = done;
            return false;
        }
        // A mask bit beyond the last member never gets here, so a reader does not report it.
        done |= 1u << i;
    }
    *mask = done;
    return true;
}

void KZNetworkObject::SerializeSnapshot(KZSnapshotKind kind, KZStream* stream, bool isWriting) {
    KZSerializeContext context;
    context.mIsUntrusted = !isWriting; // Only another machine sends snapshots.
    RuntimeHandle handle = mOwner ? mOwner->GetHandle() : cNoHandle;
    bool ok = stream->SetPosition(0) && stream->SerializeBytes(&handle, sizeof handle, isWriting) &&
              stream->SerializeBytes(&kind, sizeof kind, isWriting);
    u32 mask = 0;
    bool hasNews = false;
    if (ok && kind == KZSnapshotKind::Full) {
        ok = Serialize(&context, stream, isWriting);
        hasNews = ok && !context.mSkippedBlock;
        mask = cAllMembers;
    } else if (ok && kind == KZSnapshotKind::Partial) {
        // Changes that other threads make from now on go into the next snapshot.
        mask = isWriting ? mDirtyMask.exchange(0) : 0;
        const u32 changes = mask;
        ok = KZSerialize(&context, stream, isWriting, &mask);
        hasNews = ok;
        ok = ok && SerializeMembers(&context, stream, isWriting, &mask);
        // The OR keeps the bits that other threads have set since the exchange.
        if (isWriting && !ok)
            mDirtyMask |= changes;
        if (!isWriting)
            mDirtyMask = mask;
    }
    // A partial read that fails midway still reports the members it completed.
    if (!isWriting && hasNews && mOwner)
        mOwner->SetUpOnce(mask);
    if (!KZ_ASSERT(ok, "Failed to serialize snapshot"))
        KZLogPrintf(KZLogCategory::Network, KZLogLevel::Error,
                    "Failed to serialize network object update: %s", GetClassType()->mName);
}
