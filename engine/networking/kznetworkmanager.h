#pragma once

// The network's door: it starts the transports, makes the hosts, hands their events to the monitors that own
// them, and turns messages into packets and packets into messages.
//
// To send, fill in the delivery fields of the payload and post the message here:
//     auto* payload = KZCreate<KZMessageData_NetworkBase>();
//     payload->mMessageTarget = cNetworkGameHandle; // who gets it over there
//     payload->mConnection = connection;
//     payload->mIsReliable = true;
//     KZPost<MessageType::NetGameStart>(GetHandle(), cNetworkManagerHandle, payload);
// On the other machine its handlers run in this manager's Update.

#include "engine/core/kzmanager.h"
#include "engine/networking/kznetworkmonitor.h"

class KZNetworkGame;
class KZNetworkGameSearch;

class KZNetworkManager : public KZManager {
public:
    static constexpr u32 cBufferSize = 10240; // the longest packet of a message

    KZNetworkManager();

    // Gives the monitor a host, unless it has one. Whether that worked, its GetHost tells. The bandwidths are
    // limits in bytes a second, 0 for none; a local host is out of other machines' reach.
    void CreateServerHost(KZNetworkHostProvider provider, KZNetworkMonitor* monitor, u16 port, u32 peers,
                          u32 incoming, u32 outgoing, bool isLocalOnly = false);
    void CreateClientHost(KZNetworkHostProvider provider, KZNetworkMonitor* monitor, u32 peers, u32 incoming,
                          u32 outgoing);
    // Destroys the monitor's host, and with it every connection.
    void RemoveMonitor(KZNetworkMonitor* monitor);

    // As the settings say; None until they have loaded.
    KZNetworkHostProvider GetHostProvider() const { return mHostProvider; }
    // Null until the settings have loaded.
    KZNetworkGame* GetNetworkGame() const { return mpNetworkGame; }
    // Looks for games over the settings' transport.
    KZNetworkGameSearch* GetGameSearch() const;
    // Ends the search, if one is serving.
    void StopGameSearch();
    // Whether two players share this machine in a mission for two.
    bool IsOfflineMultiplayerMission() const;

    // Posts the message that a packet holds. One that is damaged, or that its sender may not send, changes
    // nothing.
    void DispatchReceivedMessage(const KZNetworkEvent& event);

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void OnLoadComplete() override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;
    void Shutdown() override;

protected:
    // The game then decides which machines get each message. Null means that there is none.
    void SetNetworkGame(KZNetworkGame* game);

    KZNetworkGame* mpNetworkGame = nullptr;
    KZNetworkGameSearch* mGameSearch = nullptr; // a message target of its own, which the object manager owns

private:
    void AddHost(KZNetworkMonitor* monitor, std::unique_ptr<KZNetworkHost> host);
    void PumpEvents(KZNetworkMonitor* monitor);

    KZArray<KZNetworkMonitor*> mMonitors; // those with a host
    KZNetworkHostProvider mHostProvider = KZNetworkHostProvider::None;
    KZAsset* mSettings = nullptr; // with a reference

    KZ_CLASS(KZNetworkManager, KZManager)
};

extern KZNetworkManager* gpNetworkManager;
