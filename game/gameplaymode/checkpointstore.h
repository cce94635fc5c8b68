#pragma once

// The checkpoints of one run, oldest first, and the resume file that carries them to a later run.
//
// The file holds the stream version, the format version 1, the number of records, and each record's size and
// bytes. A digest of all that follows, so that damage is noticed before anything is applied.

#include "engine/allocator/kzcontainers.h"

#include <span>

class KZStream;

class CheckpointStore {
public:
    static constexpr u32 cMaxResumeRecords = 21;

    u32 GetCount() const { return static_cast<u32>(mCheckpoints.size()); }
    bool IsEmpty() const { return mCheckpoints.empty(); }
    std::span<const u8> Get(u32 index) const { return mCheckpoints[index].mBytes; }
    u64 GetNewestSound(u32 index) const { return mCheckpoints[index].mNewestSound; }
    // A count of 1 means the latest checkpoint. Counts below 1, or beyond the list, mean the first.
    u32 GetIndexBack(i32 count) const;

    void Add(std::span<const u8> bytes, u64 newestSound = 0) {
        mCheckpoints.push_back({{bytes.begin(), bytes.end()}, newestSound});
    }
    void DropAfter(u32 index) { mCheckpoints.resize(index + 1); }
    void Clear() { mCheckpoints = {}; }

    // Writes the first checkpoint and as many of the latest as fit.
    bool WriteResumeFile(KZStream* stream) const;
    // Replaces the checkpoints. A damaged file changes nothing and returns false.
    bool ReadResumeFile(KZStream* stream);

private:
    struct Checkpoint {
        KZArray<u8> mBytes;
        u64 mNewestSound = 0; // Later sounds end when the checkpoint is loaded. The file does not hold this.
    };

    KZArray<Checkpoint> mCheckpoints;
};
