#pragma once

// The editor's undo history: a list of checkpoints, each a whole copy of the level and the selection, and the place
// of the current one. A checkpoint takes as much memory as it needs, and their number has no limit.

#include "engine/allocator/kzcontainers.h"
#include "engine/fileio/kzstream.h"

#include <memory>
#include <vector>

class EditorMode;

class CommandHistoryManager {
public:
    using Checkpoint = std::vector<u8>;

    explicit CommandHistoryManager(EditorMode* owner) : mOwner(owner) {}

    void Clear();
    // Drops the checkpoints that could be redone, and makes a new one the current one. Returns false, and keeps
    // the history as it is, when the level cannot be written.
    bool SaveCheckpoint();
    // Drops the current checkpoint and those after it, so that the next one takes its place.
    void DropNewest();
    // Loads the previous checkpoint for -1 and the next one for 1. Returns false when there is none.
    bool Step(i32 direction);

    i32 GetIndex() const { return mIndex; } // -1 without checkpoints
    i32 GetCount() const { return static_cast<i32>(mCheckpoints.size()); }

    // These two leave the history alone. A checkpoint that could not be written is empty.
    Checkpoint Write() const;
    bool Read(const Checkpoint& checkpoint) const;

private:
    void TruncateAfterCurrent();
    void LoadCurrent();

    EditorMode* mOwner;
    KZArray<Checkpoint> mCheckpoints;
    i32 mIndex = -1;
    mutable std::unique_ptr<KZStream> mBuffer; // Write reuses it, so that it grows only once.
};
