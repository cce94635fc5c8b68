#pragma once

// The state machine for the handshake with the peer. The server offers the settings, both sides load the
// mission, and the server then sends its network objects and the start signal. There are no time-outs, so
// each wait lasts until its condition holds or the connection ends. Every match gets a new state machine.

#include "engine/networking/kznetworkhost.h"
#include "engine/utilities/kzstatemachine.h"

class KZNetworkGame;

namespace KZStateMachineConnection {

enum class StateId : u32 {
    ClientConnecting = 1,
    ClientExchangeSettings,
    ClientLoading,
    ClientWaitingToStart,
    ClientRunning,
    ServerConnecting = 7,
    ServerExchangeSettings,
    ServerLoading, // The client has loaded before the server.
    ServerWaitingToStart,
    ServerRunning,
};

class Connection : public KZStateMachine {
public:
    Connection(KZNetworkGame& game, KZNetworkConnection* connection, bool isServer);
    ~Connection() override { KZStateMachine::Shutdown(); }

    // Returns null once the transport has deleted the connection.
    KZNetworkConnection* GetConnection() const { return mConnection; }
    // Marks the message as handled if the current state consumes it.
    void HandleMessage(KZMessage* message) { UpdateSecondary(message); }
    void OnUpdate(f32 deltaTime) override;

    // Returns true if the server has chosen a mission that this machine cannot play.
    bool IsMissionMissing() const { return mIsMissionMissing; }
    // Returns true if the client has had the settings for so long that it could have loaded the mission.
    bool IsIdle() const { return mSecondsWithoutAnswer > cSecondsToLoad; }
    // Counts a game message from the peer. Returns false if it must be dropped, because the peer sends more of its type
    // than it could need.
    bool MayReceive(MessageType type);

    bool mWantsRefresh = false;     // The client has asked for all network objects.
    f32 mSecondsUntilRefresh = 0.0; // until the next refresh may begin
    bool mRefreshingNetworkObjects; // While set, the client is not told about network objects.
    bool mLoaded = false;           // Game messages are neither sent nor accepted until this is set.
    u16 mGameStateSequence = 0;

    KZ_MEMORY(Networking);

private:
    class ConnectionState;

    static constexpr f32 cSecondsToLoad = 30.0f;

    void GoTo(StateId id) { SetPendingState(mStatesById[id]); }
    void EnterState(StateId id);
    void UpdateState(StateId id, f32 deltaTime);
    void HandleMessageInState(StateId id, KZMessage* message);
    void HandleSettings(KZMessage* message);

    KZNetworkGame& mGame;
    KZSafePtr<KZNetworkConnection> mConnection;
    KZMap<StateId, KZState*> mStatesById;
    f32 mSettingsRequestTimer = 0.0f;
    f32 mSecondsWithoutAnswer = 0.0f;
    KZMap<MessageType, u32> mReceived; // in the current second
    f32 mSecond = 0.0f;
    bool mHasSettings = false;
    bool mIsMissionMissing = false;
};

} // namespace KZStateMachineConnection
