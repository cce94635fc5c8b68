#pragma once

// The events that mission scripts and named events are made of. Waits hold a script up, all others run at
// once. What an event does belongs to the systems that run it.

#include "engine/core/kzeffectactions.h"
#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"

struct MissionScriptEvent : KZSerializable {
    KZ_RECORD(MissionScriptEvent, KZSerializable, 0, 0x32620FF2)
};

// An event that the mission waits for.
struct WaitMissionEvent : MissionScriptEvent {
    KZ_RECORD(WaitMissionEvent, MissionScriptEvent, 0, 0x4289B551)
};

// An event that runs at once.
struct ImmediateMissionEvent : MissionScriptEvent {
    KZ_RECORD(ImmediateMissionEvent, MissionScriptEvent, 0, 0xD3607D6D)
};

struct WaitTimeMissionEvent : WaitMissionEvent {
    f32 mWaitTime = 0.0f;      // seconds
    f32 mRemainingTime = 0.0f; // once it has begun

    bool PostSerialize(KZSerializeContext*, bool isWriting) override {
        if (!isWriting)
            mRemainingTime = mWaitTime;
        return true;
    }

    KZ_RECORD(WaitTimeMissionEvent, WaitMissionEvent, 0, 0xA801B8BF, mWaitTime)
};

struct WaitForTowerBuildMissionEvent : WaitMissionEvent {
    u32 mTowerCount = 0;

    KZ_RECORD(WaitForTowerBuildMissionEvent, WaitMissionEvent, 0, 0x9585AB3F, mTowerCount)
};

struct WaveMissionEvent : ImmediateMissionEvent {
    u32 mWaveBonus = 0;

    KZ_RECORD(WaveMissionEvent, ImmediateMissionEvent, 0, 0x851E5989, mWaveBonus)
};

struct TriggerEventMissionEvent : ImmediateMissionEvent {
    KZString mTriggerEventName;

    KZ_RECORD(TriggerEventMissionEvent, ImmediateMissionEvent, 0, 0x37D317A6, mTriggerEventName)
};

struct PlaySoundMissionEvent : ImmediateMissionEvent {
    KZString mCueName;
    f32 mDelay = 0.0f;
    bool mEssential = false;
    bool mHasSubtitle = false;

    KZ_RECORD(PlaySoundMissionEvent, ImmediateMissionEvent, 0, 0x3BE21505, mCueName, mDelay, mEssential,
              mHasSubtitle)
};

struct PlayPositionalSoundMissionEvent : ImmediateMissionEvent {
    KZString mBoneName;
    KZString mCueName;
    f32 mMaxDistance = 0.0f;
    f32 mMinDistance = 0.0f;

    KZ_RECORD(PlayPositionalSoundMissionEvent, ImmediateMissionEvent, 0, 0x53EE4A85, mBoneName, mCueName,
              mMaxDistance, mMinDistance)
};

struct PlayPositionalXYZSoundMissionEvent : ImmediateMissionEvent {
    KZString mCueName;
    f32 mMaxDistance = 0.0f;
    f32 mMinDistance = 0.0f;

    KZ_RECORD(PlayPositionalXYZSoundMissionEvent, ImmediateMissionEvent, 0, 0xE3394761, mCueName,
              mMaxDistance, mMinDistance)
};

struct SpawnParticlesMissionEvent : ImmediateMissionEvent {
    bool mAttachToBone = false;
    KZString mBoneName;
    KZVector3 mHeading;
    KZString mParticleName;

    KZ_RECORD(SpawnParticlesMissionEvent, ImmediateMissionEvent, 0, 0x9853663F, mAttachToBone, mBoneName,
              mHeading, mParticleName)
};

struct SpawnPositionParticlesMissionEvent : ImmediateMissionEvent {
    KZVector3 mHeading;
    KZString mParticleName;
    KZVector3 mPosition;

    KZ_RECORD(SpawnPositionParticlesMissionEvent, ImmediateMissionEvent, 0, 0x4385C7A4, mHeading,
              mParticleName, mPosition)
};

struct ModifyEnvironmentEffectMissionEvent : ImmediateMissionEvent {
    bool mEnabled = false;
    KZString mName;

    KZ_RECORD(ModifyEnvironmentEffectMissionEvent, ImmediateMissionEvent, 0, 0x5FE53B62, mEnabled, mName)
};

struct ModifyTowerAvailabilityMissionEvent : ImmediateMissionEvent {
    i32 mMaxUpgrade = 0;
    KZString mTowerTypeName;

    KZ_RECORD(ModifyTowerAvailabilityMissionEvent, ImmediateMissionEvent, 0, 0xC8BED642, mMaxUpgrade,
              mTowerTypeName)
};

struct AllowSpecialWeaponMissionEvent : ImmediateMissionEvent {
    bool mAllow = false;

    KZ_RECORD(AllowSpecialWeaponMissionEvent, ImmediateMissionEvent, 0, 0x09FE59A1, mAllow)
};

struct ModifySpecialWeaponMissionEvent : ImmediateMissionEvent {
    f32 mCoolDownTime = 0.0f;

    KZ_RECORD(ModifySpecialWeaponMissionEvent, ImmediateMissionEvent, 0, 0x90A4DDCC, mCoolDownTime)
};

struct TriggerSpecialWeaponMissionEvent : ImmediateMissionEvent {
    bool mIgnoreCooldown = false;
    KZString mTargetMobType;
    bool mTriggerCooldown = false;
    i32 mX = 0;
    i32 mY = 0;

    KZ_RECORD(TriggerSpecialWeaponMissionEvent, ImmediateMissionEvent, 0, 0x22481F2E, mIgnoreCooldown,
              mTargetMobType, mTriggerCooldown, mX, mY)
};

struct ShowTutorialMissionEvent : ImmediateMissionEvent {
    f32 mHideAfterDelay = 0.0f;
    KZString mName;

    KZ_RECORD(ShowTutorialMissionEvent, ImmediateMissionEvent, 0, 0xCDDB3BCA, mHideAfterDelay, mName)
};

struct ModifyPreferredHousingMissionEvent : ImmediateMissionEvent {
    u32 mStorageBuilding = 0;

    KZ_RECORD(ModifyPreferredHousingMissionEvent, ImmediateMissionEvent, 0, 0xC6275EF3, mStorageBuilding)
};

struct BlockTransformMissionEvent : ImmediateMissionEvent {
    KZString mBlockTransformEventName;

    KZ_RECORD(BlockTransformMissionEvent, ImmediateMissionEvent, 0, 0x079BE55A, mBlockTransformEventName)
};

struct AnimationMissionEvent : ImmediateMissionEvent {
    KZAnimationAction mAction{};
    KZString mAnimationEventName;
    bool mLoop = false;

    KZ_RECORD(AnimationMissionEvent, ImmediateMissionEvent, 0, 0xCDBF0387, mAction, mAnimationEventName,
              mLoop)
};

struct BlockGroupAnimationBucketMissionEvent : ImmediateMissionEvent {
    KZAnimationAction mAction{};
    KZString mAnimationBucketName;
    KZString mBlockGroupName;
    KZAnimationLoopState mLoopState{};

    KZ_RECORD(BlockGroupAnimationBucketMissionEvent, ImmediateMissionEvent, 0, 0x97B668F6, mAction,
              mAnimationBucketName, mBlockGroupName, mLoopState)
};

struct BlockGroupParticleEffectMissionEvent : ImmediateMissionEvent {
    KZParticleEffectAction mAction{};
    KZString mBlockGroupName;

    KZ_RECORD(BlockGroupParticleEffectMissionEvent, ImmediateMissionEvent, 0, 0x66EC3204, mAction,
              mBlockGroupName)
};

KZ_ENUM(CurveFollowMode, u8, Stopped, Forward, Backward);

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

    KZ_RECORD(FollowCurveEvent, ImmediateMissionEvent, 0, 0xCCCED468, mCurveName, mEaseInDuration,
              mEaseOutCurveTime, mEndWaitTime, mFollowMode, mLookAhead, mPrimarySpeed, mStartWaitTime,
              mUseLookAt)
};
