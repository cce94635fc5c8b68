#pragma once

// Base class for each transport's search for games to join. While it is serving, request games periodically.
// The games that it finds appear in the results, and NetGameSearchResultsUpdated is posted for each change.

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
    // The keys and values that a game must have. If a pass finds nothing, the next one is tried.
    using FilterPass = KZArray<KZStringPair>;

    virtual void StartSearchServer(u16 port) = 0;
    virtual void StopSearchServer() = 0;
    virtual void SendSearchRequest(const KZArray<FilterPass>& filterPasses, u32 passIndex) = 0;
    // Announces the game that this machine hosts to all searching machines.
    virtual void SendServerStatus() = 0;

    bool IsServing() const { return mIsServing; }
    // The results are keyed by the host's lobby id or address.
    const KZMap<u64, Result>& GetResults() const { return mResults; }

protected:
    bool mIsServing = false;
    KZMap<u64, Result> mResults;
};
