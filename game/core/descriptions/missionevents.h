/*
 * Forms a class tree of script steps that scripts and named events own in arrays of
 * MissionScriptEvent. A wait goes through Begin, then IsComplete in later steps until it returns
 * true, then End, and may keep its progress in its own fields. An immediate event has const run
 * methods, and the one it overrides decides how it can be used: Execute works from a source
 * object, ExecuteAtPosition from a point. KZ_RECORD names the authored fields, while
 * SerializeState is the separate path for progress.
 */
#pragma once

// The events that mission scripts and named events are made of. Waits hold a script up, all others run at
// once. Most events only post a message to the system that owns the effect; game/core/missions/missionevents.cpp
// has what each one does.

#include "engine/core/kzeffectactions.h"
#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"

struct KZMessageData_MsgResults;

// This common base lets one array hold waits and immediate events in script order. The defaults
// suit an event without progress: SerializeState leaves the stream alone and reports success.
struct MissionScriptEvent : KZSerializable {
    // The progress of a running event, which checkpoints store.
    virtual bool SerializeState(KZSerializeContext*, KZStream*, bool /*isWriting*/) { return true; }
    // Zero means that there is no time to report, not that the event is over.
    // WaitForTowerBuildMissionEvent keeps this default even while it waits.
    virtual f32 GetTimeRemaining() const { return 0.0f; }

    KZ_RECORD(MissionScriptEvent, KZSerializable, 0, 0x32620FF2)
};

// An event that the mission waits for.
struct WaitMissionEvent : MissionScriptEvent {
    // WaitTimeMissionEvent does not override this, so timed waits begin with the base version.
    virtual void Begin();
    // Called once in each step of game time after the one that began the wait.
    virtual bool IsComplete(f32 /*deltaTime*/) { return true; }
    // Empty by default, so a wait overrides it only if it has work to do when it ends.
    virtual void End() {}

    KZ_RECORD(WaitMissionEvent, MissionScriptEvent, 0, 0x4289B551)
};

// An event that runs at once.
struct ImmediateMissionEvent : MissionScriptEvent {
    // The source is the object on whose behalf the event runs. A mission's script has none, and no results either.
    virtual void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const;
    // Runs the event for TriggerPositionEvent. Only sound and particle events implement it.
    virtual void ExecuteAtPosition(RuntimeHandle source, const KZVector3& position) const;

    KZ_RECORD(ImmediateMissionEvent, MissionScriptEvent, 0, 0xD3607D6D)
};

// Keeps the authored length apart from the countdown. Only mWaitTime is in the record;
// mRemainingTime belongs to the running wait.
struct WaitTimeMissionEvent : WaitMissionEvent {
    f32 mWaitTime = 0.0f;      // seconds
    f32 mRemainingTime = 0.0f; // valid once the wait has begun

    // After a wait of 5 seconds is read, mRemainingTime is 5 and GetTimeRemaining returns 5 even
    // before the wait begins. Writing must skip the copy, or saving the record would reset a
    // countdown that is under way.
    bool PostSerialize(KZSerializeContext*, bool isWriting) override {
        if (!isWriting)
            mRemainingTime = mWaitTime;
        return true;
    }

    // The countdown is not listed in KZ_RECORD, so progress needs this path. Reading the record
    // alone would put the wait back to its full length.
    bool SerializeState(KZSerializeContext* context, KZStream* stream, bool isWriting) override;
    f32 GetTimeRemaining() const override { return mRemainingTime; }
    bool IsComplete(f32 deltaTime) override;

    KZ_RECORD(WaitTimeMissionEvent, WaitMissionEvent, 0, 0xA801B8BF, mWaitTime)
};

// Ends on what the players do and not on time, so it has no countdown and inherits a remaining
// time of 0.
struct WaitForTowerBuildMissionEvent : WaitMissionEvent {
    u32 mTowerCount = 0;

    // Const, so asking for the number does not move the wait on. The result is unsigned and cannot
    // express a surplus of towers as a negative number.
    u32 CountMissingTowers() const;

    bool SerializeState(KZSerializeContext* context, KZStream* stream, bool isWriting) override;
    // Both Begin and End are overridden here, so code that drops a wait early must consider what
    // End would have done.
    void Begin() override;
    // Buying a master-key event also ends the wait, since it may have taken the resources for the towers.
    bool IsComplete(f32 deltaTime) override;
    void End() override;

    KZ_RECORD(WaitForTowerBuildMissionEvent, WaitMissionEvent, 0, 0x9585AB3F, mTowerCount)
};

// Overrides neither run method, so a call to Execute reaches the version in ImmediateMissionEvent.
struct WaveMissionEvent : ImmediateMissionEvent {
    u32 mWaveBonus = 0; // has no effect

    KZ_RECORD(WaveMissionEvent, ImmediateMissionEvent, 0, 0x851E5989, mWaveBonus)
};

// Refers to the event by name and not by pointer, so this record can be read without the event at
// hand.
struct TriggerEventMissionEvent : ImmediateMissionEvent {
    KZString mTriggerEventName;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(TriggerEventMissionEvent, ImmediateMissionEvent, 0, 0x37D317A6, mTriggerEventName)
};

// The only event here that overrides both run methods, so the same cue can be used with a source
// object or at a given point.
struct PlaySoundMissionEvent : ImmediateMissionEvent {
    KZString mCueName;
    f32 mDelay = 0.0f;
    bool mEssential = false;
    bool mHasSubtitle = false;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;
    void ExecuteAtPosition(RuntimeHandle source, const KZVector3& position) const override;

    KZ_RECORD(PlaySoundMissionEvent, ImmediateMissionEvent, 0, 0x3BE21505, mCueName, mDelay, mEssential,
              mHasSubtitle)
};

// Has a bone name but no position, and overrides only Execute, so the place of the sound has to
// come from the source object.
struct PlayPositionalSoundMissionEvent : ImmediateMissionEvent {
    KZString mBoneName;
    KZString mCueName;
    f32 mMaxDistance = 0.0f;
    f32 mMinDistance = 0.0f;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(PlayPositionalSoundMissionEvent, ImmediateMissionEvent, 0, 0x53EE4A85, mBoneName, mCueName,
              mMaxDistance, mMinDistance)
};

// The counterpart without a bone: the caller supplies the point. It does not override Execute, so
// a plain Execute call reaches the base version.
struct PlayPositionalXYZSoundMissionEvent : ImmediateMissionEvent {
    KZString mCueName;
    f32 mMaxDistance = 0.0f;
    f32 mMinDistance = 0.0f;

    void ExecuteAtPosition(RuntimeHandle source, const KZVector3& position) const override;

    KZ_RECORD(PlayPositionalXYZSoundMissionEvent, ImmediateMissionEvent, 0, 0xE3394761, mCueName,
              mMaxDistance, mMinDistance)
};

// Overrides neither virtual run method. ExecuteWithOffset is not virtual and is declared only
// here, so a caller that holds an ImmediateMissionEvent must first cast to this class to reach it.
struct SpawnParticlesMissionEvent : ImmediateMissionEvent {
    bool mAttachToBone = false;
    KZString mBoneName;
    KZVector3 mHeading;
    KZString mParticleName;

    // Named events run it through this function.
    void ExecuteWithOffset(RuntimeHandle source, KZMessageData_MsgResults* results,
                           const KZVector3& offset) const;

    KZ_RECORD(SpawnParticlesMissionEvent, ImmediateMissionEvent, 0, 0x9853663F, mAttachToBone, mBoneName,
              mHeading, mParticleName)
};

struct SpawnPositionParticlesMissionEvent : ImmediateMissionEvent {
    KZVector3 mHeading;
    KZString mParticleName;
    // Authored with the event and stored in the record. The position passed to ExecuteAtPosition
    // is a separate value that comes with each call.
    KZVector3 mPosition;

    void ExecuteAtPosition(RuntimeHandle source, const KZVector3& position) const override;

    KZ_RECORD(SpawnPositionParticlesMissionEvent, ImmediateMissionEvent, 0, 0x4385C7A4, mHeading,
              mParticleName, mPosition)
};

// This event has no effect.
struct ModifyEnvironmentEffectMissionEvent : ImmediateMissionEvent {
    bool mEnabled = false;
    KZString mName;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(ModifyEnvironmentEffectMissionEvent, ImmediateMissionEvent, 0, 0x5FE53B62, mEnabled, mName)
};

// Pairs one tower type, given by name, with a signed upgrade number that starts at 0. Changing
// several types takes one event for each.
struct ModifyTowerAvailabilityMissionEvent : ImmediateMissionEvent {
    i32 mMaxUpgrade = 0;
    KZString mTowerTypeName;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(ModifyTowerAvailabilityMissionEvent, ImmediateMissionEvent, 0, 0xC8BED642, mMaxUpgrade,
              mTowerTypeName)
};

// This event has no effect.
struct AllowSpecialWeaponMissionEvent : ImmediateMissionEvent {
    bool mAllow = false;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(AllowSpecialWeaponMissionEvent, ImmediateMissionEvent, 0, 0x09FE59A1, mAllow)
};

// Names no weapon, so Execute cannot learn from this record which one is meant.
struct ModifySpecialWeaponMissionEvent : ImmediateMissionEvent {
    f32 mCoolDownTime = 0.0f;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(ModifySpecialWeaponMissionEvent, ImmediateMissionEvent, 0, 0x90A4DDCC, mCoolDownTime)
};

// The two cooldown flags are independent, so all four combinations can be authored. Both are off
// unless the data sets them.
struct TriggerSpecialWeaponMissionEvent : ImmediateMissionEvent {
    bool mIgnoreCooldown = false;
    KZString mTargetMobType;
    bool mTriggerCooldown = false;
    i32 mX = 0;
    i32 mY = 0;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(TriggerSpecialWeaponMissionEvent, ImmediateMissionEvent, 0, 0x22481F2E, mIgnoreCooldown,
              mTargetMobType, mTriggerCooldown, mX, mY)
};

// This event has no effect.
struct ShowTutorialMissionEvent : ImmediateMissionEvent {
    f32 mHideAfterDelay = 0.0f;
    KZString mName;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(ShowTutorialMissionEvent, ImmediateMissionEvent, 0, 0xCDDB3BCA, mHideAfterDelay, mName)
};

// This event has no effect.
struct ModifyPreferredHousingMissionEvent : ImmediateMissionEvent {
    u32 mStorageBuilding = 0;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(ModifyPreferredHousingMissionEvent, ImmediateMissionEvent, 0, 0xC6275EF3, mStorageBuilding)
};

struct BlockTransformMissionEvent : ImmediateMissionEvent {
    KZString mBlockTransformEventName;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(BlockTransformMissionEvent, ImmediateMissionEvent, 0, 0x079BE55A, mBlockTransformEventName)
};

// Looping is a bool here, while BlockGroupAnimationBucketMissionEvent uses KZAnimationLoopState,
// so the two settings are not interchangeable.
struct AnimationMissionEvent : ImmediateMissionEvent {
    KZAnimationAction mAction{};
    KZString mAnimationEventName;
    bool mLoop = false;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(AnimationMissionEvent, ImmediateMissionEvent, 0, 0xCDBF0387, mAction, mAnimationEventName,
              mLoop)
};

// Needs two names, one for the block group and one for the animation bucket, where
// AnimationMissionEvent has a single event name.
struct BlockGroupAnimationBucketMissionEvent : ImmediateMissionEvent {
    KZAnimationAction mAction{};
    KZString mAnimationBucketName;
    KZString mBlockGroupName;
    KZAnimationLoopState mLoopState{};

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(BlockGroupAnimationBucketMissionEvent, ImmediateMissionEvent, 0, 0x97B668F6, mAction,
              mAnimationBucketName, mBlockGroupName, mLoopState)
};

// Gives an action and a block group but no particle name, so the record alone does not say which
// effect is meant.
struct BlockGroupParticleEffectMissionEvent : ImmediateMissionEvent {
    KZParticleEffectAction mAction{};
    KZString mBlockGroupName;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(BlockGroupParticleEffectMissionEvent, ImmediateMissionEvent, 0, 0x66EC3204, mAction,
              mBlockGroupName)
};

// Stopped comes first and has the value 0, so a new FollowCurveEvent stands at Stopped until its
// data names a direction.
KZ_ENUM(CurveFollowMode, u8, Stopped, Forward, Backward);

// Direction and speed are separate fields: mFollowMode chooses forward or backward. Easing in is
// given as a duration and easing out as a curve time, so do not assume that the two numbers share
// a unit.
struct FollowCurveEvent : ImmediateMissionEvent {
    KZString mCurveName;
    f32 mEaseInDuration = 0.0f;
    f32 mEaseOutCurveTime = 0.0f;
    f32 mEndWaitTime = 0.0f;
    CurveFollowMode mFollowMode{};
    f32 mLookAhead = 0.0f;
    f32 mPrimarySpeed = 0.0f;
    f32 mStartWaitTime = 0.0f;
    bool mUseLookAt = false;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(FollowCurveEvent, ImmediateMissionEvent, 0, 0xCCCED468, mCurveName, mEaseInDuration,
              mEaseOutCurveTime, mEndWaitTime, mFollowMode, mLookAhead, mPrimarySpeed, mStartWaitTime,
              mUseLookAt)
};
