#pragma once

// Payloads about the mission and its players.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"
#include "engine/messages/kznetworkpayload.h"

// One player's cursor, which is sent to the other players.
struct KZMessageData_PlayerState : KZMessageData_PropagatedMessage {
    u32 mCursorBuildStatus = 0;
    KZVector3 mCursorPos;
    u32 mPlayerId = 0;

    KZ_RECORD(KZMessageData_PlayerState, KZMessageData_PropagatedMessage, 0, 0x2F27A18D, mCursorBuildStatus,
              mCursorPos, mPlayerId)
};

struct KZMessageData_PositionEvent : KZMessageData_PropagatedMessage {
    KZString mEventName;
    KZVector3 mEventPos;

    KZ_RECORD(KZMessageData_PositionEvent, KZMessageData_PropagatedMessage, 0, 0x94842D77, mEventName,
              mEventPos)
};

struct KZMessageData_MasterKeyEventActivation : KZMessageData_PropagatedMessage {
    u32 mMasterKeyEventIndex = 0;
    u32 mPlayerId = 0;

    KZ_RECORD(KZMessageData_MasterKeyEventActivation, KZMessageData_PropagatedMessage, 0, 0x41362DF2,
              mMasterKeyEventIndex, mPlayerId)
};

struct KZMessageData_MissionEnded : KZMessageData_PropagatedMessage {
    f32 mClientPlayerScore = 0.0f;
    f32 mHostPlayerScore = 0.0f;
    u32 mWinningPlayers = 0; // one bit for each player

    KZ_RECORD(KZMessageData_MissionEnded, KZMessageData_PropagatedMessage, 0, 0xD660BD38, mClientPlayerScore,
              mHostPlayerScore, mWinningPlayers)
};

struct KZMessageData_DiscreteGestureEvent : KZSerializable {
    KZArray<KZVector2> mLocation;

    KZ_RECORD(KZMessageData_DiscreteGestureEvent, KZSerializable, 0, 0x790668A5, mLocation)
};

struct KZMessageData_ContinuousGestureEvent : KZSerializable {
    KZArray<KZVector2> mLocation;
    u16 mPhase = 0;
    f32 mScale = 0.0f;
    f32 mScaleVelocity = 0.0f;
    KZVector2 mTranslationInView;
    KZVector2 mVelocityInView;

    KZ_RECORD(KZMessageData_ContinuousGestureEvent, KZSerializable, 0, 0xAC6D5136, mLocation, mPhase, mScale,
              mScaleVelocity, mTranslationInView, mVelocityInView)
};

struct KZMessageData_ChatMsg : KZSerializable {
    u64 mLobbyId = 0;
    KZString mMessage;
    u64 mUserId = 0;
    KZString mUserName;

    KZ_RECORD(KZMessageData_ChatMsg, KZSerializable, 0, 0x26779302, mLobbyId, mMessage, mUserId, mUserName)
};

struct KZMessageData_ChatEventMsg : KZSerializable {
    u64 mLobbyId = 0;
    u32 mStateChange = 0;
    u64 mUserId = 0;
    KZString mUserName;

    KZ_RECORD(KZMessageData_ChatEventMsg, KZSerializable, 0, 0x3BE06117, mLobbyId, mStateChange, mUserId,
              mUserName)
};
