#pragma once

// This machine's side of a two-player network game. It searches for games, runs the server or the client,
// drives the handshake, and decides which machines get each game message. It has the same handle on every
// machine, to which the peer addresses its messages. Use it only in the Update job.
//
// A session begins in a lobby, or directly with the options -host and -joinhost. The listener decides what
// the screens and the mission do at each step. docs/networking.md has the full description.

#include "engine/core/kzobjectmanager.h"
#include "engine/messages/kzmessagedata.h"
#include "engine/messages/kzmessagetarget.h"
#include "engine/networking/kznetworkgamesearch.h"
#include "engine/networking/kzstatemachineconnection.h"

enum class KZLobbyType : u32;

// Why a session has ended, or could not begin.
enum class KZSessionLoss { Unknown, ServerLost, PortTaken, NoProfile, NoSuchHost, HostIsTaken };

// The game's side of a session.
class KZSessionListener {
public:
    virtual ~KZSessionListener() = default;

    // The options for a direct game take effect only once this returns true.
    virtual bool IsReadyForSession() const { return true; }
    // Called in every update, before a server or a client is started.
    virtual void UpdateSession() {}
    // Returns the asset name of the mission that the server offers, or an empty string until it is chosen.
    virtual KZString GetMissionName() const { return {}; }
    // Identifies the content that decides a match in this mission.
    virtual KZString GetMissionVersion() const { return {}; }
    // Returns false for a mission that a client cannot play with its server.
    virtual bool IsMissionPlayable(const KZString& /*name*/) const { return true; }
    // Returns true once the mission has loaded far enough to handle game messages.
    virtual bool IsWorldReady() const { return false; }
    virtual void OnStateEntered(KZStateMachineConnection::StateId /*id*/) {}
    // Called for each game message from the peer. Returning true means that the listener has refused the message, or
    // delivers it itself later.
    virtual bool HoldBack(const KZMessage& /*message*/) { return false; }
    // The peer has called AskForAnotherMatch.
    virtual void OnPeerWantsAnotherMatch() {}
    // The server has chosen a mission that is not playable. The session ends next.
    virtual void OnMissionMissing() {}
    // The session has ended, or could not begin, although this machine did not ask for that.
    virtual void OnSessionLost(KZSessionLoss /*reason*/ = KZSessionLoss::Unknown) {}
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
    // Returns the number of members in the current lobby, or 0 without one. A direct game counts its
    // machines.
    virtual i32 GetNumLobbyMembers() const;
    u32 GetNumConnections() const { return mMachine ? 1 : 0; }
    // Returns true if this machine decides what happens in the game. Game code uses kzplayers.h instead.
    bool IsAuthority() const { return !mFollowsHostsWorld && (GetNumLobbyMembers() < 2 || IsServer()); }
    // Returns true if the session runs over ENet, without a lobby.
    bool IsDirect() const { return mIsDirect; }
    // Returns true if another client may connect to this server.
    bool HasRoom() const { return !mMachine || (mIsDirect && mMachine->IsIdle()); }
    // Returns the name of the host's player, or the address of a client, which does not tell a name. It is empty without a
    // connection.
    KZString GetPeerName() const;

    // Searches for a game. If no pass finds a lobby, this machine opens one, and goes on searching until somebody joins.
    bool StartSearch(const FilterPasses& filterPasses, u32 passIndex);
    void CreateLobby(KZLobbyType type);

    void StartServer(u16 port);
    void StartClient(const KZString& host, u16 port);
    // Begins the handshake for another match on the same connection.
    void RestartHandshake();
    // Notifies the other machine, and leaves the session, the search and the lobby.
    void Reset();
    void Clear(bool maintainConnection);
    void Stop(u32 reason);

    // Sends a session message reliably, if there is a peer.
    template <MessageType Type, class Payload = KZMessageData_NetworkBase>
    void SendToPeer() {
        SendToPeer(Type, KZCreate<Payload>());
    }
    void SendSettings();
    // Tells the peer, without a lobby, that this player wants to play again after a match.
    void AskForAnotherMatch();
    // Returns how many seconds a client that has played for so long is ahead of its server. The server's application mode
    // must agree to send states only while it plays.
    f32 GetLeadOverHost(f32 secondsPlayed) const;
    // A client calls this to make the server send all network objects again.
    void RequestRefresh();

    // Forwards a propagated message to the peer as its flags require, and marks it as handled if it is not
    // for this machine. The message manager calls this once for each such message.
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

    // The value that this machine last wrote to its own key. The lobby's copy lags behind.
    KZString mLobbyState = cNoLobbyState;
    KZMessageData_NetworkGameSettings mSettings; // on a client, as the server sent them

    // This is set while a client shows a mission, so that it does not become the authority when the host
    // leaves.
    bool mFollowsHostsWorld = false;

    // This is set during a match while nothing arrives from the other machine.
    bool mIsPeerSilent = false;

    // Receives raw data packets, whether plain or compressed. Without a handler they are dropped.
    using RawDataHandler = void (*)(const u8* data, u32 size);
    RawDataHandler mRawDataHandler = nullptr;

private:
    // These are defined in kznetworkgame.cpp.
    template <class Payload>
    void SendToPeer(MessageType type, Payload* payload) {
        KZMessageData<Payload*> data(0);
        data.SetValues(payload);
        payload->mMessageTarget = cNetworkGameHandle;
        SendNetworkMessage(type, &data, true);
    }
    void SendNetworkMessage(MessageType type, KZMessageDataBase* data, bool isReliable);
    void NetworkConnectionError(const KZString& text, KZSessionLoss reason = KZSessionLoss::Unknown);
    void RequestStop(u32 reason);
    // Gives up a client that has left before the first match of a direct game began. Returns false in any other case,
    // in which the session ends with the client.
    bool WaitForNextClient();
    void UpdateSession(f32 deltaTime);
    void UpdateSearch(f32 deltaTime);
    bool StartNextFilterPass(u32 passIndex);
    bool IsWaitingInOwnLobby() const;
    void HandleSearchResults();
    void HandleSessionMessage(KZMessage* message);

    // These are defined in kznetworkpropagation.cpp.
    bool MaySendToPeer(const KZMessage& message, const KZMessageData_PropagatedMessage& payload) const;
    void UpdateReplication(f32 deltaTime);
    void HandleReplicationMessage(KZMessage* message);
    void StartRefreshWhenDue();
    void HandleGameState(KZMessageData_NetworkGameState* state);
    u8 GetStateFlags() const { return mSessionCounter & 1 ? 2 : 0; }

    Status mStatus = Status::Offline;
    bool mIsServer = false;
    bool mIsDirect = false;
    std::unique_ptr<KZStateMachineConnection::Connection> mMachine; // for the single peer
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

// Returns null until the network settings have loaded.
KZNetworkGame* KZGetNetworkGame();
