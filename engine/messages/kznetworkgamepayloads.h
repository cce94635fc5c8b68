#pragma once

// Payloads that the network game uses for its own protocol.

#include "engine/fileio/kzrecord.h"
#include "engine/fileio/kzstream.h"
#include "engine/messages/kznetworkpayload.h"
#include "engine/messages/kzremotestoragecontext.h"

struct KZMessageData_NetworkGameHostStatus : KZMessageData_NetworkBase {
    KZString mGameName;
    u32 mHostAddress = 0;
    KZString mHostName;
    KZString mMapName;

    KZ_RECORD(KZMessageData_NetworkGameHostStatus, KZMessageData_NetworkBase, 0, 0x05A460B3, mGameName,
              mHostAddress, mHostName, mMapName)
};

struct KZMessageData_NetworkGameVersionMismatch : KZMessageData_NetworkBase {
    KZString mMismatchDescription;

    KZ_RECORD(KZMessageData_NetworkGameVersionMismatch, KZMessageData_NetworkBase, 0, 0xF57B898D,
              mMismatchDescription)
};

struct KZMessageData_NetworkGameSettings : KZMessageData_NetworkBase {
    bool mContextValid = false;
    KZString mMissionName;
    KZString mPlayerName;
    // Without a user, its file name is the version of the content that decides the match.
    KZRemoteStorageContext mStorageContext;

    KZ_RECORD(KZMessageData_NetworkGameSettings, KZMessageData_NetworkBase, 0, 0x61BAA798, mContextValid,
              mMissionName, mPlayerName, mStorageContext)
};

// This payload adds no members and is serialised like its base class.
struct KZMessageData_NetworkGameLoaded : KZMessageData_NetworkBase {
    KZ_CLASS(KZMessageData_NetworkGameLoaded, KZMessageData_NetworkBase)
};

struct KZMessageData_NetworkGameState : KZMessageData_PropagatedMessage {
    u32 mNetworkObjectCount = 0;
    u16 mSequenceNumber = 0;
    u8 mStateFlags = 0; // bit 0x2 holds the lowest bit of the sender's session counter

    KZ_RECORD(KZMessageData_NetworkGameState, KZMessageData_PropagatedMessage, 0, 0xC767351B,
              mNetworkObjectCount, mSequenceNumber, mStateFlags)
};

struct KZMessageData_NetworkObjectSpawn : KZMessageData_PropagatedMessage {
    i32 mObjectType = 0;

    KZ_RECORD(KZMessageData_NetworkObjectSpawn, KZMessageData_PropagatedMessage, 0, 0x00EBB174, mObjectType)
};

struct KZMessageData_NetworkObjectUpdate : KZMessageData_PropagatedMessage {
    KZArray<KZOwned<KZStream>> mStreamedSnapshots; // one for each object

    KZ_RECORD(KZMessageData_NetworkObjectUpdate, KZMessageData_PropagatedMessage, 0, 0x6D4F6316,
              mStreamedSnapshots)
};
