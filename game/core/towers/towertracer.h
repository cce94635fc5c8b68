#pragma once

// The streak of one bullet on its way from a fire point. It is only for show; the damage lands at once.

#include "engine/math/kzvector.h"

struct TowerTracer {
    bool mActive = false;
    i32 mBone = -1;                                 // A negative index means the pitch bone.
    f32 mStep = 0.0f;                               // The distance flown in the last update.
    f32 mPreviousProgress = 0.0f, mProgress = 0.0f; // Before and after it, as fractions of the length.
    f32 mProgressPerStep = 0.0f;
    KZVector3 mStart;
    KZVector3 mDirection;
    f32 mLength = 0.0f;

    // The step is the distance of one update. The phase, from 0 to 1, says how much of it is flown at once.
    void Start(const KZVector3& from, const KZVector3& to, f32 step, f32 phase);
    void Advance(f32 step);
    KZVector3 GetPoint(f32 progress) const { return mStart + mDirection * (progress * mLength); }
    // Where the streak begins. It has at least that length, because a shot flies hardly any way in a short frame.
    KZVector3 GetTail(f32 shortestStreak) const;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting);
};
