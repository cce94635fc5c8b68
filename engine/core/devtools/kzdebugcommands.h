#pragma once

// The commands that the engine itself understands on the debug channel.

#include "engine/networking/kznetworkhost.h"
#include "engine/utilities/kzstring.h"

struct KZDebugCommand {
    KZString mLine;
    KZArray<KZString> mWords; // at least one
    const u8* mPayload = nullptr;
    u32 mPayloadSize = 0;
    KZNetworkPacket mPacket; // holds the payload
    KZSafePtr<KZNetworkConnection> mConnection;
};

// Commands that change loaded assets must run in the End Frame job, all others in the Update job.
bool KZRunsInEndFrame(const KZDebugCommand& command);

// Returns false if the engine does not know the command.
bool KZRunDebugCommand(const KZDebugCommand& command);
