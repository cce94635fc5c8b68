#pragma once

// Looks for games to join, each transport in its own way. While it serves, ask for games every now and then; what is
// found stands in the results, and NetGameSearchResultsUpdated tells of each change.

#include "engine/allocator/kzcontainers.h"
#include "engine/messages/kznetworkgamepayloads.h"
#include "engine/networking/kznetworkmonitor.h"
#include "engine/utilities/kzstringpair.h"

class KZMessage;

class KZNetworkGameSearch : public KZNetworkMonitor {
public:
    struct Result {
        KZString mName;
        KZMessageData_NetworkGameHostStatus mStatus;
        f64 mLastSeen; // game time
    };
    // What a game must have, as keys with their values. A pass that finds nothing is followed by the next.
    using FilterPass = KZArray<KZStringPair>;

    virtual void StartSearchServer(u16 port) = 0;
    virtual void StopSearchServer() = 0;
    virtual void SendSearchRequest(const KZArray<FilterPass>& filterPasses, u32 passIndex) = 0;
    // Tells whoever searches about the game that this machine hosts.
    virtual void SendServerStatus() = 0;

    bool IsServing() const { return mIsServing; }
    // By the host's lobby or address.
    const KZMap<u64, Result>& GetResults() const { return mResults; }

protected:
    bool mIsServing = false;
    KZMap<u64, Result> mResults;
};
