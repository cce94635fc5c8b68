#pragma once

// Records for moving blocks, which say where each block goes and when, and for named groups of blocks.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"

// A place that a block moves to when the transformation of that name runs. A block's first one is its home.
struct BlockTransform : KZSerializable {
    BlockTransform() = default;
    BlockTransform(const KZString& name, const KZVector3& targetPosition, f32 duration,
                   bool forceInKeyframe = false)
        : mName(name),
          mTargetPosition(targetPosition),
          mDuration(duration),
          mForceInKeyframe(forceInKeyframe) {}

    KZString mName;
    KZVector3 mTargetPosition;
    f32 mDuration = 0.0f;          // seconds
    bool mForceInKeyframe = false; // keeps the keyframe even if it equals the home keyframe

    KZ_PLAIN_RECORD(BlockTransform, KZSerializable, 2, mName, mTargetPosition, mDuration, mForceInKeyframe)
};

struct BlockTransformEvent : KZSerializable {
    enum class Kind : u8 { TriggerObjectEvent, RecalculatePathGraph };

    f32 mTime = 0.0f; // seconds from the start of the transformation
    KZString mEventName;
    Kind mKind = Kind::TriggerObjectEvent; // not stored

    KZ_PLAIN_RECORD(BlockTransformEvent, KZSerializable, 1, mTime, mEventName)
};

// A transformation as the level defines it.
struct BlockTransformEditorData : KZSerializable {
    KZString mName;
    f32 mDuration = 0.0f; // seconds
    KZArray<BlockTransformEvent> mEvents;

    KZ_PLAIN_RECORD(BlockTransformEditorData, KZSerializable, 2, mName, mDuration, mEvents)
};

struct BlockGroup : KZSerializable {
    KZString mName;
    KZArray<u32> mBlockIndices; // indices into the world's block list
    bool mVisible = true;       // This flag and the next apply only in the editor.
    bool mSelectable = true;

    KZ_PLAIN_RECORD(BlockGroup, KZSerializable, 1, mName, mBlockIndices, mVisible, mSelectable)
};
