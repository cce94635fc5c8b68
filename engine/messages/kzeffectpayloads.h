/*
 * Defines plain data records that carry effect requests and some of their answers. A request that
 * expects an answer holds a KZMessageData_MsgResults, and the answering payload has a field of the
 * same type, which lets the receiver match the two. Spawned particles and positional sounds work
 * this way, while the other payloads have no such field. Each KZ_RECORD line names the type, its
 * base and the type's own fields, so a new field must be added there as well as declared.
 */
#pragma once

// Payloads for sounds, particle effects, animations and videos. Only SpawnParticleEffectAtPos is sent over
// the network.

#include "engine/core/kzeffectactions.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"
#include "engine/messages/kznetworkpayload.h"

// Names the object that wants the result of a request, and the id under which to report it.
struct KZMessageData_MsgResults : KZSerializable {
    i32 mID = 0;
    // A plain number, so holding it does not keep the object alive.
    u32 mResultsMsgTarget = 0; // the handle of the object that receives the results

    KZ_RECORD(KZMessageData_MsgResults, KZSerializable, 0, 0xD06511A1, mID, mResultsMsgTarget)
};

// The request side of a pair: KZMessageData_ParticleSpawned carries the new instance together with
// the same kind of results record.
struct KZMessageData_SpawnParticles : KZSerializable {
    bool mAttachToBone = false;
    KZString mBoneName;
    KZString mEffectName;
    KZVector3 mHeading;
    KZSafePtr<KZMessageData_MsgResults> mpMsgResultsPtr;
    KZVector3 mOffset;

    KZ_RECORD(KZMessageData_SpawnParticles, KZSerializable, 0, 0x2C045EA1, mAttachToBone, mBoneName,
              mEffectName, mHeading, mpMsgResultsPtr, mOffset)
};

struct KZMessageData_ParticleSpawned : KZSerializable {
    KZSafePtr<KZMessageData_MsgResults> mpMsgResultsPtr;
    // Typed as the base class, so a receiver needs a cast to reach anything specific to particles.
    KZSafePtr<KZGameObject3D> mpParticleInstancePtr; // a KZPositionedParticleInstance

    KZ_RECORD(KZMessageData_ParticleSpawned, KZSerializable, 0, 0xE6F8215D, mpMsgResultsPtr,
              mpParticleInstancePtr)
};

// Derives from the propagated message base instead of directly from KZSerializable. It places the
// effect by position alone, without a bone or heading, and has no results record through which the
// sender could get the instance.
struct KZMessageData_SpawnParticleEffectAtPos : KZMessageData_PropagatedMessage {
    KZString mEffectName;
    KZVector3 mPos;

    KZ_RECORD(KZMessageData_SpawnParticleEffectAtPos, KZMessageData_PropagatedMessage, 0, 0xC81625FA,
              mEffectName, mPos)
};

// Holds no position, only a bone name. Its answer, KZMessageData_AudioPlayed, carries the handle
// of the sound.
struct KZMessageData_PlayPositionalSound : KZSerializable {
    KZString mBoneName;
    KZString mCueName;
    // Both distances start at 0, so a sender that wants an audible range must set them.
    f32 mMaxDistance = 0.0f;
    f32 mMinDistance = 0.0f;
    KZSafePtr<KZMessageData_MsgResults> mpMsgResultsPtr;

    KZ_RECORD(KZMessageData_PlayPositionalSound, KZSerializable, 0, 0x8E0677FA, mBoneName, mCueName,
              mMaxDistance, mMinDistance, mpMsgResultsPtr)
};

struct KZMessageData_AudioPlayed : KZSerializable {
    // Needs all 64 bits; storing it in a u32, like the video handle below, would cut it off.
    u64 mAudioHandle = 0;
    KZSafePtr<KZMessageData_MsgResults> mpMsgResultsPtr;

    KZ_RECORD(KZMessageData_AudioPlayed, KZSerializable, 0, 0x3B9DBCB8, mAudioHandle, mpMsgResultsPtr)
};

// Has no results record, so a sender that sets mLoop gets no handle through this exchange with
// which to refer to the sound later.
struct KZMessageData_PlayAndForgetSound : KZSerializable {
    bool mLoop = false;
    u32 mPlaybackChannel = 0;
    KZString mSampleID;
    // Starts at 0 and not at full volume, so the sender must set it.
    f32 mVolume = 0.0f;

    KZ_RECORD(KZMessageData_PlayAndForgetSound, KZSerializable, 0, 0x3892C68B, mLoop, mPlaybackChannel,
              mSampleID, mVolume)
};

// Inherits the sample, channel, loop flag and volume. Its record names the base and lists only the
// four fields added here, so inherited fields must not be repeated. The place is given as
// coordinates and not as a bone.
struct KZMessageData_PlayAndForgetPositionalSound : KZMessageData_PlayAndForgetSound {
    f32 mInnerRadius = 0.0f;
    f32 mOuterRadius = 0.0f;
    KZVector3 mPosition;
    KZVector3 mVelocity;

    KZ_RECORD(KZMessageData_PlayAndForgetPositionalSound, KZMessageData_PlayAndForgetSound, 0, 0x88EF64A9,
              mInnerRadius, mOuterRadius, mPosition, mVelocity)
};

// The handle is part of the request itself, whereas a positional sound's handle comes in a
// separate answer.
struct KZMessageData_PlayVideo : KZSerializable {
    u32 mHandle = 0;
    bool mLoop = false;
    KZString mName;

    KZ_RECORD(KZMessageData_PlayVideo, KZSerializable, 0, 0xBDB406CF, mHandle, mLoop, mName)
};

struct KZMessageData_ExecuteAnimation : KZSerializable {
    // The empty braces give the action a defined initial value; without them an enumeration would
    // start out indeterminate.
    KZAnimationAction mAction{};
    bool mLoop = false;
    KZString mName;

    KZ_RECORD(KZMessageData_ExecuteAnimation, KZSerializable, 0, 0x9A0EA4E0, mAction, mLoop, mName)
};

// Picks the animation by bucket and the target by block group. The loop setting is a
// KZAnimationLoopState and not the bool of KZMessageData_ExecuteAnimation, so the two cannot be
// copied across directly.
struct KZMessageData_ExecuteBlockGroupAnimationFromBucket : KZSerializable {
    KZAnimationAction mAction{};
    KZString mAnimationBucketName;
    KZString mBlockGroupName;
    KZAnimationLoopState mLoopState{};

    KZ_RECORD(KZMessageData_ExecuteBlockGroupAnimationFromBucket, KZSerializable, 0, 0x42070675, mAction,
              mAnimationBucketName, mBlockGroupName, mLoopState)
};

// Names the block group but no effect, so the receiver has to know which effect the action applies
// to.
struct KZMessageData_ExecuteBlockGroupParticleEffect : KZSerializable {
    KZParticleEffectAction mAction{};
    KZString mBlockGroupName;

    KZ_RECORD(KZMessageData_ExecuteBlockGroupParticleEffect, KZSerializable, 0, 0xDE43AA5C, mAction,
              mBlockGroupName)
};

// Carries the action alone. Neither a block nor an effect is named, so both must follow from where
// the message is delivered.
struct KZMessageData_ExecuteBlockParticleEffect : KZSerializable {
    KZParticleEffectAction mAction{};

    KZ_RECORD(KZMessageData_ExecuteBlockParticleEffect, KZSerializable, 0, 0x4AFBCB32, mAction)
};
