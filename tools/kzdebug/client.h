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

    // Waits for a game that has yet to start, and then for its answer, each no longer than its limit.
    bool Connect(const std::string& host, u16 port, Milliseconds startLimit, Milliseconds answerLimit);
    // False once the game has ended. One that only stands still, as behind a message box, stays connected.
    bool IsConnected() const { return mConnection != nullptr; }

    bool Send(std::string_view line, std::string_view payload = {});
    // The next reply, or nothing when there is none in that time.
    std::optional<DebugReply> Receive(Milliseconds limit);

    // Asks for a sign that all commands sent so far have run; IsEnd tells whether a reply is that sign.
    bool SendEnd() { return Send("serializemember - end"); }
    static bool IsEnd(const DebugReply& reply) { return reply.mText == "WARNING: Unable to find file -"; }

private:
    std::unique_ptr<KZNetworkHost> mHost;
    KZSafePtr<KZNetworkConnection> mConnection;
    std::string mAddress;
    u16 mPort = 0;
    std::chrono::steady_clock::time_point mLastSignOfLife;
};
