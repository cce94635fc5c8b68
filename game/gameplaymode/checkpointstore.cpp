/*
 * Turns the list of checkpoints into a resume file and back. The file holds two version numbers,
 * the number of records, each record after its size, and a digest. Writing leaves out checkpoints
 * from the middle when there are too many or they are too large; reading accepts only the same two
 * versions.
 */
#include "game/gameplaymode/checkpointstore.h"

#include "engine/fileio/kzstream.h"
#include "engine/math/kzdigest.h"

namespace {

constexpr u32 cStreamVersion = 1, cFormatVersion = 1;
constexpr u64 cResumeFileBudget = 10 * 1024 * 1024;

} // namespace

u32 CheckpointStore::GetIndexBack(i32 count) const {
    // With 5 checkpoints, a count of 1 gives index 4, the latest, and 4 gives index 1. Zero, a
    // negative count, or 5 and more give the first, index 0.
    return count > 0 && static_cast<u32>(count) < GetCount() ? GetCount() - count : 0;
}

bool CheckpointStore::WriteResumeFile(KZStream* stream) const {
    if (IsEmpty())
        return false;
    // The first and the latest checkpoint are always kept, since they serve restarting and resuming.
    u32 oldest = GetCount();
    u64 size = Get(0).size();
    // Goes back from the latest checkpoint. The number chosen so far includes the first: with 5
    // checkpoints and oldest at 3, it is 5 - 3 + 1 = 3, for indices 0, 3 and 4.
    while (oldest > 1 && GetCount() - oldest + 1 < cMaxResumeRecords) {
        size += Get(oldest - 1).size();
        // In the first pass oldest still equals GetCount(), so the latest checkpoint is taken even
        // if it exceeds the budget.
        if (size > cResumeFileBudget && oldest < GetCount())
            break;
        --oldest;
    }

    const auto writeNumber = [&](u32 number) { return stream->Write(&number, sizeof number); };
    const auto writeRecord = [&](std::span<const u8> bytes) {
        return writeNumber(static_cast<u32>(bytes.size())) && stream->Write(bytes.data(), bytes.size());
    };
    bool ok = writeNumber(cStreamVersion) && writeNumber(cFormatVersion) &&
              writeNumber(GetCount() - oldest + 1) && writeRecord(Get(0));
    // The value of oldest is at least 1, so the first checkpoint is not written twice.
    for (u32 i = oldest; i < GetCount(); ++i)
        ok = ok && writeRecord(Get(i));
    return ok && stream->AppendDigest();
}

bool CheckpointStore::ReadResumeFile(KZStream* stream) {
    const auto readsAs = [&](u32 expected) {
        u32 number = 0;
        return stream->ReadU32(&number) && number == expected;
    };
    u32 count = 0;
    if (!readsAs(cStreamVersion) || !readsAs(cFormatVersion) || !stream->ReadU32(&count) || count == 0 ||
        count > cMaxResumeRecords)
        return false;

    // A local list takes the records, so a failed read leaves the current checkpoints as they
    // were.
    KZArray<Checkpoint> records(count);
    for (Checkpoint& record : records) {
        u32 size = 0;
        // Tested before the resize, so a damaged size cannot claim more memory than the file has
        // bytes left.
        if (!stream->ReadU32(&size) || size > stream->GetBytesLeft())
            return false;
        record.mBytes.resize(size);
        stream->Read(record.mBytes.data(), size);
    }
    // A file may also end without the digest.
    if (const u64 rest = stream->GetBytesLeft();
        rest != 0 && (rest != cDigestSize || !stream->VerifyTrailingDigest()))
        return false;
    mCheckpoints = std::move(records);
    return true;
}
