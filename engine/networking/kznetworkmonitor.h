#pragma once

// Base class for objects that own a host and receive its events, such as the network game, the game searches
// and the debug channel. KZNetworkManager creates the host and calls these functions in the Update job.

#include "engine/networking/kznetworkhost.h"

class KZNetworkMonitor {
public:
    KZNetworkMonitor() = default;
    // Also destroys the host.
    virtual ~KZNetworkMonitor();
    KZNetworkMonitor(const KZNetworkMonitor&) = delete;
    KZNetworkMonitor& operator=(const KZNetworkMonitor&) = delete;

    virtual void OnConnect(const KZNetworkEvent& /*event*/) {}
    virtual void OnDisconnect(const KZNetworkEvent& /*event*/) {}
    // Called when data arrives. Return true if the monitor has handled it. Otherwise it is dispatched as a
    // message.
    virtual bool OnNetEvent(KZNetworkEvent& /*event*/) { return false; }

    // Returns null while the monitor has no host.
    KZNetworkHost* GetHost() const { return mHost.get(); }

private:
    friend class KZNetworkManager;
    std::unique_ptr<KZNetworkHost> mHost;
};
