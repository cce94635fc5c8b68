#pragma once

// The network manager starts the transports, creates the hosts and passes their events to the monitors that
// own them. It also converts messages to packets and back.
//
// To send a message, fill in the payload's delivery fields and post it to this manager:
//     auto* payload = KZCreate<KZMessageData_NetworkBase>();
//     payload->mMessageTarget = cNetworkGameHandle; // the recipient on the other machine
//     payload->mConnection = connection;
//     payload->mIsReliable = true;
//     KZPost<MessageType::NetGameStart>(GetHandle(), cNetworkManagerHandle, payload);
// On the other machine, its handlers run in this manager's Update.

#include "engine/core/kzmanager.h"
#include "engine/networking/kznetworkmonitor.h"

class KZNetworkGame;
class KZNetworkGameSearch;

class KZNetworkManager : public KZManager {
public:
    static constexpr u32 cBufferSize = 10240; // the maximum size of a message's packet

    KZNetworkManager();

    // These give the monitor a host unless it already has one. Check its GetHost to see whether that worked.
    // The bandwidth limits are in bytes per second, and 0 means no limit. Other machines cannot reach a
    // local-only host.
    void CreateServerHost(KZNetworkHostProvider provider, KZNetworkMonitor* monitor, u16 port, u32 peers,
                          u32 incoming, u32 outgoing, bool isLocalOnly = false);
    void CreateClientHost(KZNetworkHostProvider provider, KZNetworkMonitor* monitor, u32 peers, u32 incoming,
                          u32 outgoing);
    // Destroys the monitor's host, and with it every connection.
    void RemoveMonitor(KZNetworkMonitor* monitor);

    // Returns the chosen provider, or None until the settings have loaded.
    KZNetworkHostProvider GetHostProvider() const { return mHostProvider; }
    // Returns null until the settings have loaded.
    KZNetworkGame* GetNetworkGame() const { return mpNetworkGame; }
    // Returns the game search for the chosen transport.
    KZNetworkGameSearch* GetGameSearch() const;
    // Ends the search, if one is serving.
    void StopGameSearch();
    // Chooses the transport, and with it the game search: ENet if the options ask for a direct game, and otherwise that of the
    // settings.
    void ChooseHostProvider();
    // Returns true if two players share this machine in a two-player mission.
    bool IsOfflineMultiplayerMission() const;

    // Posts the message in a received packet. It drops a damaged packet, or one that its sender is not
    // allowed to send.
    void DispatchReceivedMessage(const KZNetworkEvent& event);

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void OnLoadComplete() override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;
    void Shutdown() override;

protected:
    // Sets the network game, which then decides which machines get each message. It may be null.
    void SetNetworkGame(KZNetworkGame* game);

    KZNetworkGame* mpNetworkGame = nullptr;
    KZNetworkGameSearch* mGameSearch = nullptr; // a message target of its own, which the object manager owns

private:
    void AddHost(KZNetworkMonitor* monitor, std::unique_ptr<KZNetworkHost> host);
    void PumpEvents(KZNetworkMonitor* monitor);

    KZArray<KZNetworkMonitor*> mMonitors; // the monitors that have a host
    KZNetworkHostProvider mHostProvider = KZNetworkHostProvider::None;
    KZAsset* mSettings = nullptr; // the manager holds a reference to it

    KZ_CLASS(KZNetworkManager, KZManager)
};

extern KZNetworkManager* gpNetworkManager;
