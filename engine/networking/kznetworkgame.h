#pragma once

// This machine's part in a game of two over the network. It searches for games, runs the server or the client,
// drives the handshake, and decides which machines get each game message. The other machine's messages to it
// arrive under one handle, the same everywhere. Everything belongs to the Update job.
//
// A session begins in a lobby, or directly with the options -host and -joinhost. What the screens and the mission
// do at each step is the listener's business. docs/networking.md describes the whole.

#include "engine/core/kzobjectmanager.h"
#include "engine/messages/kzmessagedata.h"
#include "engine/messages/kzmessagetarget.h"
#include "engine/networking/kznetworkgamesearch.h"
#include "engine/networking/kzstatemachineconnection.h"

enum class KZLobbyType : u32;

// The game's side of a session.
class KZSessionListener {
public:
    virtual ~KZSessionListener() = default;

    // The options of a direct game wait for this.
    virtual bool IsReadyForSession() const { return true; }
    // In every update, before a server or a client is started.
    virtual void UpdateSession() {}
    // The asset name of the mission that the server offers. Empty until it is chosen.
    virtual KZString GetMissionName() const { return {}; }
    // Whether that mission has loaded so far that game messages make sense.
    virtual bool IsWorldReady() const { return false; }
    virtual void OnStateEntered(KZStateMachineConnection::StateId /*id*/) {}
    // On a client, for each game message from the server. Returns true to deliver it later by itself.
    virtual bool HoldBack(const KZMessage& /*message*/) { return false; }
    // The client of a direct game has asked for new settings after a match.
    virtual void OnPeerWantsAnotherMatch() {}
    // The session has ended, or could not begin, although this machine did not ask for that.
    virtual void OnSessionLost() {}
};

class KZNetworkGame : public KZMessageTarget, public KZNetworkMonitor {
public:
    enum class Status : u32 {
        SearchingForLobby,
        JoiningLobby,
        InLobby,
        Offline,
        InitConnection, // The next update starts the server or the client, as the options say.
        Connecting,
        Connected,
        ExchangedSettings,
        Started,
        Ended,
        Disconnecting,
        Disconnected,
    };
    using FilterPasses = KZArray<KZNetworkGameSearch::FilterPass>;

    static constexpr const char* cNoLobbyState = "invalid";
    static inline KZSessionListener* sListener = nullptr;

    ~KZNetworkGame() override;

    static const char* GetNetworkVersion() { return "1.7"; }
    static const char* GetStatusName(Status status);
    Status GetStatus() const { return mStatus; }
    void SetStatus(Status status);
    KZSessionListener& GetListener() const;

    virtual bool IsServer() const { return mIsServer; }
    // The members of the current lobby, 0 without one. A direct game counts its machines.
    virtual i32 GetNumLobbyMembers() const;
    u32 GetNumConnections() const { return mMachine ? 1 : 0; }
    // Whether this machine decides what happens. Game code asks through kzplayers.h.
    bool IsAuthority() const { return !mFollowsHostsWorld && (GetNumLobbyMembers() < 2 || IsServer()); }
    // Whether the session runs over ENet, without a lobby.
    bool IsDirect() const { return mIsDirect; }
    // For the player; empty without a connection.
    KZString GetPeerName() const;

    // Finding a game. If no pass finds a lobby, this machine opens one.
    bool StartSearch(const FilterPasses& filterPasses, u32 passIndex);
    void CreateLobby(KZLobbyType type);

    void StartServer(u16 port);
    void StartClient(const KZString& host, u16 port);
    // Begins the handshake for another match on the same connection.
    void RestartHandshake();
    // Tells the other machine, and leaves the session, the search and the lobby.
    void Reset();
    void Clear(bool maintainConnection);
    void Stop(u32 reason);

    // Sends a session message reliably, if there is a peer.
    template <MessageType Type, class Payload = KZMessageData_NetworkBase>
    void SendToPeer() {
        SendToPeer(Type, KZCreate<Payload>());
    }
    void SendSettings();
    // On a client: has the server send all network objects anew.
    void RequestRefresh();

    // For a message about which all players shall hear: sends it on, and marks it as handled when it is not for
    // this machine. The message manager asks once for each.
    virtual void Propagate(KZMessage* message);
    static bool IsSequenceNewer(u16 received, u16 current) {
        return static_cast<i16>(received - current) > 0;
    }

    void Update(f32 deltaTime);
    void Initialize() override;
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void OnConnect(const KZNetworkEvent& event) override;
    void OnDisconnect(const KZNetworkEvent& event) override;
    bool OnNetEvent(KZNetworkEvent& event) override;

    KZString mLobbyState =
        cNoLobbyState; // what this machine last wrote to its own key; the lobby lags behind
    KZMessageData_NetworkGameSettings mSettings; // on a client, as the server sent them

    // Set while a client shows a mission. It does not come to own that world when the host leaves.
    bool mFollowsHostsWorld = false;

    // Gets the packets of raw data, plain or compressed. Without it they are dropped.
    using RawDataHandler = void (*)(const u8* data, u32 size);
    RawDataHandler mRawDataHandler = nullptr;

private:
    // kznetworkgame.cpp
    template <class Payload>
    void SendToPeer(MessageType type, Payload* payload) {
        KZMessageData<Payload*> data(0);
        data.SetValues(payload);
        payload->mMessageTarget = cNetworkGameHandle;
        SendNetworkMessage(type, &data, true);
    }
    void SendNetworkMessage(MessageType type, KZMessageDataBase* data, bool isReliable);
    void NetworkConnectionError(const KZString& text);
    void RequestStop(u32 reason);
    void UpdateSession(f32 deltaTime);
    void UpdateSearch(f32 deltaTime);
    bool StartNextFilterPass(u32 passIndex);
    void HandleSearchResults();
    void HandleSessionMessage(KZMessage* message);

    // kznetworkpropagation.cpp
    bool MaySendToPeer(const KZMessage& message, const KZMessageData_PropagatedMessage& payload) const;
    void UpdateReplication(f32 deltaTime);
    void HandleReplicationMessage(KZMessage* message);
    void HandleGameState(KZMessageData_NetworkGameState* state);
    u8 GetStateFlags() const { return mSessionCounter & 1 ? 2 : 0; }

    Status mStatus = Status::Offline;
    bool mIsServer = false;
    bool mIsDirect = false;
    std::unique_ptr<KZStateMachineConnection::Connection> mMachine; // of the one peer
    u32 mSessionCounter = 0;
    bool mResetByRemote = false;
    bool mStopRequested = false;
    u32 mStopReason = 0;

    f32 mGameStateTimer = 0.0f;
    u16 mGameStateSendSequence = 0;
    bool mAwaitingRefresh = false;

    f32 mSearchTimer = -1.0f;
    FilterPasses mSearchFilterPasses;
    u32 mFilterPassIndex = 0;

    KZ_CLASS(KZNetworkGame, KZMessageTarget)
};

// Null until the network settings have loaded.
KZNetworkGame* KZGetNetworkGame();
