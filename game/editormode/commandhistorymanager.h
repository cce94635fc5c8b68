#pragma once

// The editor's undo history: a list of checkpoints of the level and the selection, and the place of the current one.
// A checkpoint takes as much memory as it needs, and their number has no limit.
//
// A checkpoint is a copy of the whole level, unless the level has only been stamped since the previous one. Then it
// holds just those stamps, and loading it repeats them on the last whole copy. The editor must therefore report
// every change of the level, with AddStamp or with RequireWholeCopy.

#include "engine/allocator/kzcontainers.h"
#include "engine/fileio/kzfilename.h"
#include "engine/fileio/kzstream.h"
#include "game/editormode/blockbrush.h"

#include <functional>
#include <memory>
#include <vector>

class EditorMode;

class CommandHistoryManager {
public:
    using Bytes = std::vector<u8>;

    // Blocks that were appended to the world. No road may lead from them to other blocks yet.
    struct Stamp {
        BlockList mBlocks;
        i32 mJoinedRoad = -1; // the index of the road block that the first block is then joined to
    };

    explicit CommandHistoryManager(EditorMode* owner) : mOwner(owner) {}

    void Clear();
    void AddStamp(Stamp stamp);
    void RequireWholeCopy();
    // Drops the checkpoints that could be redone, and makes a new one the current one. Returns false, and keeps
    // the history as it is, when the level cannot be written.
    bool SaveCheckpoint();
    // Drops the current checkpoint and those after it, so that the next one takes its place.
    void DropNewest();
    // Loads the previous checkpoint for -1 and the next one for 1. Returns false when there is none.
    bool Step(i32 direction);

    // The level now agrees with this file, whose name is empty for a new level. The level counts as saved until it
    // changes, and again once the changes are undone.
    void MarkSaved(const KZFileName& file);
    // Call this for a change that no undo takes back. The level then counts as changed until it is saved.
    void MarkUnsaved() { mSavedState = ++mNewestState; }
    bool IsSaved() const { return mState == mSavedState; }
    const KZFileName& GetFile() const { return mFile; }

    i32 GetIndex() const { return mIndex; } // -1 without checkpoints
    i32 GetCount() const { return static_cast<i32>(mCheckpoints.size()); }

    // These two copy the whole level, and leave the history alone. A copy that could not be written is empty.
    Bytes Write() const;
    bool Read(const Bytes& bytes) const;

private:
    struct Checkpoint {
        Bytes mWholeCopy; // If it is empty, the other two members apply.
        KZArray<Bytes> mStamps;
        KZArray<u32> mSelection;
        u32 mState = 0;
    };

    Bytes WriteWith(const std::function<bool(KZSerializeContext*, KZStream*)>& write) const;
    void TruncateAfterCurrent();
    bool LoadCurrent();

    EditorMode* mOwner;
    KZArray<Checkpoint> mCheckpoints;
    i32 mIndex = -1;
    // What has happened to the level since the current checkpoint.
    KZArray<Bytes> mNewStamps;
    bool mNeedsWholeCopy = true;
    // Every change leads to a state with a number of its own.
    u32 mState = 0, mNewestState = 0, mSavedState = 0;
    KZFileName mFile;
    mutable std::unique_ptr<KZStream> mBuffer; // Writing reuses it, so that it grows only once.
};
