#pragma once

// Walks the other machine of a session through the handshake. The server offers the settings, both load the
// mission, and the server then sends its network objects and gives the signal to start. There are no time-outs:
// each wait lasts until its condition holds or the connection ends. Every match gets a new machine.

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

    // Null once the transport has deleted it.
    KZNetworkConnection* GetConnection() const { return mConnection; }
    // Marks the message as handled if the current state has used it up.
    void HandleMessage(KZMessage* message) { UpdateSecondary(message); }

    bool mRefreshingNetworkObjects; // The client is not told of network objects meanwhile.
    bool mLoaded = false;           // Until then no game message goes to the peer or comes from it.
    u16 mGameStateSequence = 0;

    KZ_MEMORY(Networking);

private:
    class ConnectionState;

    void GoTo(StateId id) { SetPendingState(mStatesById[id]); }
    void EnterState(StateId id);
    void UpdateState(StateId id, f32 deltaTime);
    void HandleMessageInState(StateId id, KZMessage* message);
    void HandleSettings(KZMessage* message);

    KZNetworkGame& mGame;
    KZSafePtr<KZNetworkConnection> mConnection;
    KZMap<StateId, KZState*> mStatesById;
    f32 mSettingsRequestTimer = 0.0f;
    bool mHasSettings = false;
};

} // namespace KZStateMachineConnection
