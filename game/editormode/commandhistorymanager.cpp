#include "game/editormode/commandhistorymanager.h"

#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/editormode/editormode.h"

void CommandHistoryManager::Clear() {
    mCheckpoints.clear();
    mIndex = -1;
}

bool CommandHistoryManager::SaveCheckpoint() {
    KZLogPrintf(KZLogCategory::World, KZLogLevel::Info, "Saving undo/redo checkpoint.");
    Checkpoint checkpoint = Write();
    if (checkpoint.empty())
        return false;
    mCheckpoints.resize(++mIndex);
    mCheckpoints.push_back(std::move(checkpoint));
    return true;
}

void CommandHistoryManager::DropNewest() {
    if (mIndex >= 0)
        mCheckpoints.resize(mIndex--);
}

bool CommandHistoryManager::Step(i32 direction) {
    if (mIndex + direction < 0 || mIndex + direction >= GetCount())
        return false;
    mIndex += direction;
    KZ_ASSERT(Read(mCheckpoints[mIndex]), "The editor cannot read its own checkpoint.");
    return true;
}

CommandHistoryManager::Checkpoint CommandHistoryManager::Write() const {
    KZSerializeContext context("an undo checkpoint");
    KZStream stream;
    stream.OpenGrowingBuffer();
    if (!mOwner->SerializeCheckpoint(&context, &stream, true))
        return {};
    return {stream.GetBuffer(), stream.GetBuffer() + stream.GetSize()};
}

bool CommandHistoryManager::Read(const Checkpoint& checkpoint) const {
    KZSerializeContext context("an undo checkpoint");
    KZStream stream;
    stream.AttachBuffer(checkpoint.data(), checkpoint.size());
    return mOwner->SerializeCheckpoint(&context, &stream, false);
}
