#pragma once

// A tool's end of the game's debug channel (kzdebugchannel.h):
//     DebugClient client;
//     if (client.Connect("127.0.0.1", 4000, 10s, 10s) && client.Send("cheat 1"))
//         while (const std::optional<DebugReply> reply = client.Receive(1s))
//             std::puts(reply->mText.c_str());

#include "engine/networking/kznetworkhost.h"
#include "engine/core/devtools/kzdebugchannel.h"

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

struct DebugReply {
    KZDebugChannel::Kind mKind;
    std::string mText;
    std::string mData;
};

class DebugClient {
public:
    using Milliseconds = std::chrono::milliseconds;

    DebugClient();
    ~DebugClient();
    DebugClient(const DebugClient&) = delete;
    DebugClient& operator=(const DebugClient&) = delete;

    // Waits up to startLimit for the game to start, and then up to answerLimit for its answer.
    bool Connect(const std::string& host, u16 port, Milliseconds startLimit, Milliseconds answerLimit);
    // Returns false once the game has ended. A game that is only blocked, for example by a message box, stays
    // connected.
    bool IsConnected() const { return mConnection != nullptr; }

    bool Send(std::string_view line, std::string_view payload = {});
    // Returns the next reply, or nothing if none arrives within the limit.
    std::optional<DebugReply> Receive(Milliseconds limit);

    // Makes the game send an end reply once it has run all commands sent so far. IsEnd recognises that reply.
    bool SendEnd() { return Send("serializemember - end"); }
    static bool IsEnd(const DebugReply& reply) { return reply.mText == "WARNING: Unable to find file -"; }

private:
    void CloseHost();

    std::unique_ptr<KZNetworkHost> mHost;
    KZLocalSocket mToGame; // shows the game that this program still runs
    KZSafePtr<KZNetworkConnection> mConnection;
    std::string mAddress;
    u16 mPort = 0;
    std::chrono::steady_clock::time_point mLastSignOfLife;
};
