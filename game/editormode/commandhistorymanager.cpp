#include "game/editormode/commandhistorymanager.h"

#include "engine/fileio/kzserializecontext.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/editormode/editormode.h"

void CommandHistoryManager::Clear() {
    mCheckpoints.clear();
    mBuffer.reset();
    mIndex = -1;
}

bool CommandHistoryManager::SaveCheckpoint() {
    KZLogPrintf(KZLogCategory::World, KZLogLevel::Info, "Saving undo/redo checkpoint.");
    Checkpoint checkpoint = Write();
    if (checkpoint.empty())
        return false;
    TruncateAfterCurrent();
    mCheckpoints.push_back(std::move(checkpoint));
    ++mIndex;
    return true;
}

void CommandHistoryManager::TruncateAfterCurrent() {
    mCheckpoints.resize(mIndex + 1);
}

void CommandHistoryManager::DropNewest() {
    mIndex = std::max(mIndex - 1, -1);
    TruncateAfterCurrent();
}

bool CommandHistoryManager::Step(i32 direction) {
    if (mIndex + direction < 0 || mIndex + direction >= GetCount())
        return false;
    mIndex += direction;
    LoadCurrent();
    return true;
}

void CommandHistoryManager::LoadCurrent() {
    KZ_ASSERT(Read(mCheckpoints[mIndex]), "The editor cannot read its own checkpoint.");
}

CommandHistoryManager::Checkpoint CommandHistoryManager::Write() const {
    KZSerializeContext context("an undo checkpoint");
    if (!mBuffer) {
        mBuffer = std::make_unique<KZStream>();
        mBuffer->OpenGrowingBuffer();
    }
    mBuffer->SetPosition(0);
    if (!mOwner->SerializeCheckpoint(&context, mBuffer.get(), true))
        return {};
    return {mBuffer->GetBuffer(), mBuffer->GetBuffer() + mBuffer->GetPosition()};
}

bool CommandHistoryManager::Read(const Checkpoint& checkpoint) const {
    KZSerializeContext context("an undo checkpoint");
    KZStream stream;
    stream.AttachBuffer(checkpoint.data(), checkpoint.size());
    return mOwner->SerializeCheckpoint(&context, &stream, false);
}
