#pragma once

// The bases of all payloads that cross the network. Only the handles travel; the other fields say how a
// payload is to be sent, or where it came from.

#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzrecord.h"

class KZNetworkConnection;
class KZNetworkHost;

struct KZMessageData_NetworkBase : KZSerializable {
    RuntimeHandle mMessageTarget = cNoHandle; // whom the receiver posts its copy to

    bool mIsReliable = false;
    bool mIsBroadcast = false;       // to every peer of the host
    bool mIsSubnetBroadcast = false; // to the whole subnet
    u8 mChannel = 0;
    KZNetworkConnection* mConnection = nullptr; // to send to; of a received payload, where it came from
    KZNetworkHost* mHost = nullptr;             // for broadcasts

    KZ_RECORD(KZMessageData_NetworkBase, KZSerializable, 0, 0x362F270B, mMessageTarget)
};

// Of the messages that the network game shares out by their delivery flags.
struct KZMessageData_PropagatedMessage : KZMessageData_NetworkBase {
    RuntimeHandle mHandle = cNoHandle; // the object that the message is about

    bool mPropagated = false;                        // the network game has seen it
    KZNetworkConnection* mExclusiveTarget = nullptr; // the only peer to get it

    KZ_RECORD(KZMessageData_PropagatedMessage, KZMessageData_NetworkBase, 0, 0x704C88FC, mHandle)
};
