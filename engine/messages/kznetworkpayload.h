#pragma once

// Base classes for all payloads that cross the network. Only the handles are transmitted. The other members
// say how to send a payload or where it came from.

#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzrecord.h"

class KZNetworkConnection;
class KZNetworkHost;

struct KZMessageData_NetworkBase : KZSerializable {
    RuntimeHandle mMessageTarget = cNoHandle; // the destination on the receiving machine

    bool mIsReliable = false;
    bool mIsBroadcast = false;       // to every peer of the host
    bool mIsSubnetBroadcast = false; // to the whole subnet
    u8 mChannel = 0;
    KZNetworkConnection* mConnection = nullptr; // the recipient, or the sender of a received payload
    KZNetworkHost* mHost = nullptr;             // for broadcasts

    KZ_RECORD(KZMessageData_NetworkBase, KZSerializable, 0, 0x362F270B, mMessageTarget)
};

// Base class for payloads that are sent to other players according to their delivery flags.
struct KZMessageData_PropagatedMessage : KZMessageData_NetworkBase {
    RuntimeHandle mHandle = cNoHandle; // the object that the message is about

    bool mPropagated = false;                        // the network game has already processed it
    KZNetworkConnection* mExclusiveTarget = nullptr; // the only peer that receives it

    KZ_RECORD(KZMessageData_PropagatedMessage, KZMessageData_NetworkBase, 0, 0x704C88FC, mHandle)
};
