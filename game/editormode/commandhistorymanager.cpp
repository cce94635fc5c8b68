#include "game/editormode/commandhistorymanager.h"

#include "engine/fileio/kzserialize.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/blocks/block.h"
#include "game/editormode/editormode.h"

namespace {

constexpr const char* cStreamName = "an undo checkpoint";

bool SerializeStamp(KZSerializeContext* context, KZStream* stream, bool isWriting,
                    CommandHistoryManager::Stamp* stamp) {
    return KZSerialize(context, stream, isWriting, &stamp->mBlocks) &&
           KZSerialize(context, stream, isWriting, &stamp->mJoinedRoad) && context->PostSerialize(isWriting);
}

bool ReadStamp(const CommandHistoryManager::Bytes& bytes, CommandHistoryManager::Stamp* stamp) {
    KZSerializeContext context(cStreamName);
    KZStream stream;
    stream.AttachBuffer(bytes.data(), bytes.size());
    return SerializeStamp(&context, &stream, false, stamp);
}

} // namespace

void CommandHistoryManager::Clear() {
    mCheckpoints.clear();
    mBuffer.reset();
    mIndex = -1;
    mNeedsWholeCopy = true;
    mNewStamps.clear();
}

void CommandHistoryManager::MarkSaved(const KZFileName& file) {
    mSavedState = mState;
    mFile = file;
}

void CommandHistoryManager::AddStamp(Stamp stamp) {
    mState = ++mNewestState;
    if (mNeedsWholeCopy)
        return;
    mNewStamps.push_back(WriteWith([&](KZSerializeContext* context, KZStream* stream) {
        return SerializeStamp(context, stream, true, &stamp);
    }));
    if (mNewStamps.back().empty())
        RequireWholeCopy();
}

void CommandHistoryManager::RequireWholeCopy() {
    mState = ++mNewestState;
    mNeedsWholeCopy = true;
    mNewStamps.clear();
}

bool CommandHistoryManager::SaveCheckpoint() {
    KZLogPrintf(KZLogCategory::World, KZLogLevel::Info, "Saving undo/redo checkpoint.");
    Checkpoint checkpoint;
    if (mNeedsWholeCopy) {
        checkpoint.mWholeCopy = Write();
        if (checkpoint.mWholeCopy.empty())
            return false;
    } else {
        checkpoint.mStamps = std::exchange(mNewStamps, {});
        checkpoint.mSelection = GetEditorIndices(mOwner->GetSelection());
    }
    checkpoint.mState = mState;
    TruncateAfterCurrent();
    mCheckpoints.push_back(std::move(checkpoint));
    ++mIndex;
    mNeedsWholeCopy = false;
    return true;
}

void CommandHistoryManager::TruncateAfterCurrent() {
    mCheckpoints.resize(mIndex + 1);
}

void CommandHistoryManager::DropNewest() {
    mIndex = std::max(mIndex - 1, -1);
    TruncateAfterCurrent();
    RequireWholeCopy();
}

bool CommandHistoryManager::Step(i32 direction) {
    if (mIndex + direction < 0 || mIndex + direction >= GetCount())
        return false;
    mIndex += direction;
    mState = mCheckpoints[mIndex].mState;
    mNewStamps.clear();
    mNeedsWholeCopy = !LoadCurrent();
    KZ_ASSERT(!mNeedsWholeCopy, "The editor cannot read its own checkpoint.");
    return true;
}

bool CommandHistoryManager::LoadCurrent() {
    i32 index = mIndex;
    while (mCheckpoints[index].mWholeCopy.empty()) // The first checkpoint is always whole.
        --index;
    if (!Read(mCheckpoints[index].mWholeCopy))
        return false;
    if (index == mIndex)
        return true;

    KZArray<Stamp> stamps;
    bool ok = true;
    while (++index <= mIndex) {
        for (const Bytes& bytes : mCheckpoints[index].mStamps)
            ok = ok && ReadStamp(bytes, &stamps.emplace_back());
    }
    if (ok)
        mOwner->RepeatStamps(stamps, mCheckpoints[mIndex].mSelection);
    return ok;
}

CommandHistoryManager::Bytes CommandHistoryManager::WriteWith(
    const std::function<bool(KZSerializeContext*, KZStream*)>& write) const {
    KZSerializeContext context(cStreamName);
    if (!mBuffer) {
        mBuffer = std::make_unique<KZStream>();
        mBuffer->OpenGrowingBuffer();
    }
    mBuffer->SetPosition(0);
    if (!write(&context, mBuffer.get()))
        return {};
    return {mBuffer->GetBuffer(), mBuffer->GetBuffer() + mBuffer->GetPosition()};
}

CommandHistoryManager::Bytes CommandHistoryManager::Write() const {
    return WriteWith([this](KZSerializeContext* context, KZStream* stream) {
        return mOwner->SerializeCheckpoint(context, stream, true);
    });
}

bool CommandHistoryManager::Read(const Bytes& bytes) const {
    KZSerializeContext context(cStreamName);
    KZStream stream;
    stream.AttachBuffer(bytes.data(), bytes.size());
    return mOwner->SerializeCheckpoint(&context, &stream, false);
}
