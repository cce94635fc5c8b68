#pragma once

// The base of whoever owns a host and wants its events: the network game, the searches for games, the debug
// channel. KZNetworkManager makes the host and calls these operations, all in the Update job.

#include "engine/networking/kznetworkhost.h"

class KZNetworkMonitor {
public:
    KZNetworkMonitor() = default;
    // Takes the host along.
    virtual ~KZNetworkMonitor();
    KZNetworkMonitor(const KZNetworkMonitor&) = delete;
    KZNetworkMonitor& operator=(const KZNetworkMonitor&) = delete;

    virtual void OnConnect(const KZNetworkEvent& /*event*/) {}
    virtual void OnDisconnect(const KZNetworkEvent& /*event*/) {}
    // Data has arrived. True when the monitor has dealt with it; else it becomes a message.
    virtual bool OnNetEvent(KZNetworkEvent& /*event*/) { return false; }

    // Null while there is none.
    KZNetworkHost* GetHost() const { return mHost.get(); }

private:
    friend class KZNetworkManager;
    std::unique_ptr<KZNetworkHost> mHost;
};
