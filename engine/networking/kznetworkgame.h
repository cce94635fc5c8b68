#pragma once

// This machine's part in a game over the network. The other machines' messages to the game reach it under
// one handle, the same everywhere. So far it always plays alone: there are no sessions to host or to join.

#include "engine/messages/kzmessagetarget.h"
#include "engine/networking/kznetworkmonitor.h"

class KZNetworkGame : public KZMessageTarget, public KZNetworkMonitor {
public:
    // Whether other machines play in a game of this one.
    virtual bool IsServer() const { return false; }
    // The members of the current lobby, 0 without one.
    virtual i32 GetNumLobbyMembers() const { return 0; }
    virtual u32 GetNumConnections() const { return 0; }
    // Tells the other machines that the game is over, and then leaves their session.
    virtual void Reset() {}
    virtual void Clear(bool /*maintainConnection*/) {}
    // Whether this machine decides what happens. Game code asks through kzplayers.h.
    bool IsAuthority() const { return GetNumLobbyMembers() < 2 || IsServer(); }

    // For a message about which all players shall hear: marks it as handled when it is not for this machine.
    // The message manager asks once for each.
    virtual void Propagate(KZMessage* message);

    // Gets the packets of raw data, plain or compressed. Without it they are dropped.
    using RawDataHandler = void (*)(const u8* data, u32 size);
    RawDataHandler mRawDataHandler = nullptr;

    void Initialize() override;
    bool OnNetEvent(KZNetworkEvent& event) override;

    KZ_CLASS(KZNetworkGame, KZMessageTarget)
};
