#include "engine/core/devtools/kzdebugchannel.h"

#include "engine/core/kzgamemanager.h"
#include "engine/networking/kznetworkmanager.h"
#include "engine/threads/kzframejob.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <random>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

KZDebugChannel* gpDebugChannel = nullptr;

namespace {

constexpr u32 cMostTools = 5;
constexpr u32 cDeadToolMilliseconds = 5000;
// The files that a tool serves can fill the socket for a long time, and crowd out its acknowledgements.
constexpr u32 cDeadAssetServerMilliseconds = 300'000;
constexpr const char* cListenerName = "DebugChannel";

// A tool with this many packets waiting gets its log lines only once it has caught up.
constexpr u32 cMostWaitingPackets = 2000;
constexpr size_t cMostLateLines = 100'000; // Further ones are dropped.

// Lines logged while sending are not sent, because one failure would then cause the next.
thread_local bool tIsSending = false;

bool IsOpenToOthers() {
    return gpCommandLineArgs->GetInt(KZOption::Dev) >= 2;
}

// Returns true if the program that uses this port of this machine runs as the game's own account or as root. Sockets with
// different addresses can share a port, so all of them must.
bool IsPortOfSameAccount(u16 port) {
    bool isFound = false;
    for (const char* name : {"/proc/net/udp", "/proc/net/udp6"}) {
        std::ifstream sockets(name);
        for (std::string line; std::getline(sockets, line);) {
            u32 localPort = 0, account = 0;
            const int numRead =
                std::sscanf(line.c_str(), "%*d: %*[^:]:%x %*s %*s %*s %*s %*s %u", &localPort, &account);
            if (numRead != 2 || localPort != port)
                continue;
            if (account != 0 && account != geteuid())
                return false;
            isFound = true;
        }
    }
    return isFound;
}

// Returns true if one socket has the port for all addresses of this machine and shares it with no other. Otherwise, a
// program that has gone by now could have sent the packets from the same port.
bool IsPortExclusive(u16 port) {
    // Such a socket keeps the port from being bound at any address. This tries a random one, because another program could
    // occupy a known one to deceive the game.
    const u32 loopback = INADDR_LOOPBACK ^ (std::random_device()() & 0xFFFFFF);
    const sockaddr_in address{AF_INET, htons(port), {htonl(loopback)}, {}};
    const int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0), isSharing = 1;
    setsockopt(probe, SOL_SOCKET, SO_REUSEADDR, &isSharing, sizeof isSharing);
    const bool isTaken =
        bind(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 && errno == EADDRINUSE;
    close(probe);
    return isTaken;
}

} // namespace

// The connection.

void KZDebugChannel::Initialize() {
    const u16 port = static_cast<u16>(gpCommandLineArgs->GetInt(KZOption::DebugPort));
    gpNetworkManager->CreateServerHost(KZNetworkHostProvider::ENet, this, port, cMostTools, 0, 0,
                                       !IsOpenToOthers());
    if (!GetHost() || !gpLog)
        return;
    GetHost()->LetRetryDelaysGrow();
    gpLog->AddListener(cListenerName, [this](KZLogCategory category, KZLogLevel level, const char* text) {
        if (mHasConnections && !tIsSending)
            Queue(Kind::Log, KZFormat("log %d %d", static_cast<int>(category), static_cast<int>(level)), text,
                  static_cast<u32>(std::strlen(text)));
    });
}

void KZDebugChannel::Close() {
    if (gpLog)
        gpLog->RemoveListener(cListenerName);
    gpNetworkManager->RemoveMonitor(this);
}

void KZDebugChannel::OnConnect(const KZNetworkEvent& event) {
    const u16 port = event.mConnection->GetRemotePort();
    if (!IsOpenToOthers() && !(IsPortExclusive(port) && IsPortOfSameAccount(port))) {
        KZLogPrintf(KZLogCategory::DebugChannel, KZLogLevel::Warning, "Refused a tool of another account.");
        return event.mConnection->Disconnect(KZNetworkConnection::DisconnectMode::Now, 0);
    }
    const bool servesAssets = gpCommandLineArgs->IsSpecified(KZOption::AssetsFromAmp);
    event.mConnection->SetTimeout(servesAssets ? cDeadAssetServerMilliseconds : cDeadToolMilliseconds,
                                  cMostSilentMilliseconds);
    mTools.push_back({event.mConnection, {}});
    mHasConnections = true;
    mAssetFetcher.RepeatRequests();
}

void KZDebugChannel::OnDisconnect(const KZNetworkEvent& /*event*/) {
    std::erase_if(mTools, [](const Tool& tool) { return !tool.mConnection; });
    mHasConnections = !mTools.empty();
}

bool KZDebugChannel::OnNetEvent(KZNetworkEvent& event) {
    const u8* data = event.mPacket.GetData();
    const u32 size = event.mPacket.GetSize();
    u16 length = 0;
    KZDebugCommand command;
    if (event.mConnection && size >= sizeof length) {
        std::memcpy(&length, data, sizeof length);
        if (length <= size - sizeof length) {
            command.mLine.Assign(reinterpret_cast<const char*>(data) + sizeof length, length);
            command.mLine.Tokenize(" ", &command.mWords);
        }
    }
    if (command.mWords.empty()) {
        KZLogPrintf(KZLogCategory::DebugChannel, KZLogLevel::Warning, "Dropped %u bytes that are no command.",
                    size);
        return true;
    }
    command.mPayload = data + sizeof length + length;
    command.mPayloadSize = size - static_cast<u32>(sizeof length) - length;
    command.mPacket = std::move(event.mPacket);
    command.mConnection = event.mConnection;
    mCommands.push_back(std::move(command));
    return true;
}

void KZDebugChannel::Update() {
    SendQueued();
    RunCommands(false);
}

void KZDebugChannel::EndFrame() {
    RunCommands(true);
    if (gpGameManager->IsQuitRequested())
        mAssetFetcher.CancelRequests();
    if (GetHost())
        GetHost()->Flush();
}

// Sending.

bool KZDebugChannel::SendCommand(Kind kind, const KZString& name, const void* data, u32 size) {
    if (!mHasConnections || u64{name.GetLength()} + size > cMostFrameBytes - 2 * sizeof(u32))
        return false;
    Queue(kind, name, data, size);
    return gFrameJob == KZFrameJob::None || SendQueued();
}

void KZDebugChannel::Queue(Kind kind, const KZString& name, const void* data, u32 size) {
    Frame frame{kind, {}};
    const auto append = [&frame](const void* bytes, u32 count) {
        const u8* length = reinterpret_cast<const u8*>(&count);
        frame.mBytes.insert(frame.mBytes.end(), length, length + sizeof count);
        const u8* first = static_cast<const u8*>(bytes);
        frame.mBytes.insert(frame.mBytes.end(), first, first + count);
    };
    append(name.GetUtf8Ptr(), name.GetLength());
    append(data, size);
    KZScopedLock lock(mLock);
    mFrames.push_back(std::move(frame));
}

// Returns false if a frame could not be sent to a tool.
bool KZDebugChannel::SendQueued() {
    KZArray<Frame> frames;
    {
        KZScopedLock lock(mLock);
        frames.swap(mFrames);
    }
    bool ok = true;
    tIsSending = true;
    for (Tool& tool : mTools)
        ok = SendToTool(&tool, frames) && ok;
    tIsSending = false;
    return ok;
}

bool KZDebugChannel::SendToTool(Tool* tool, const KZArray<Frame>& frames) {
    KZDeque<Frame>& lateLines = tool->mLateLines;
    if (!tool->mConnection || (frames.empty() && lateLines.empty()))
        return true;
    bool ok = true;
    const auto send = [&](const Frame& frame) {
        ok = tool->mConnection->SendReliable(static_cast<u8>(frame.mKind), frame.mBytes.data(),
                                             static_cast<u32>(frame.mBytes.size())) &&
             ok;
    };
    const bool isSlow = tool->mConnection->GetNumWaitingPackets() > cMostWaitingPackets;
    for (u32 i = 0; !isSlow && i < cMostWaitingPackets && !lateLines.empty(); ++i) {
        send(lateLines.front());
        lateLines.pop_front();
    }
    for (const Frame& frame : frames) {
        if (frame.mKind != Kind::Log || (!isSlow && lateLines.empty()))
            send(frame);
        else if (lateLines.size() < cMostLateLines)
            lateLines.push_back(frame);
    }
    return ok;
}

void KZDebugChannel::Reply(const KZDebugCommand& command, const KZString& text) {
    SendQueued(); // earlier log lines must arrive before the reply
    if (command.mConnection)
        command.mConnection->SendReliableString(static_cast<u8>(Kind::Text), text);
}

// Commands.

// Runs commands up to the first one that belongs to the other job.
void KZDebugChannel::RunCommands(bool isInEndFrame) {
    while (!mCommands.empty()) {
        if (KZRunsInEndFrame(mCommands.front()) != isInEndFrame || (mHoldCondition && mHoldCondition()))
            return;
        const KZDebugCommand command = std::move(mCommands.front());
        mCommands.pop_front();
        const bool isHandled = KZRunDebugCommand(command) ||
                               std::ranges::any_of(mHandlers, [&command](const CommandHandler& handler) {
                                   return handler(command.mWords, command.mPayload, command.mPayloadSize);
                               });
        KZ_ASSERT(isHandled, "Debug Channel got an unrecognized command: %s", command.mLine.GetUtf8Ptr());
    }
}
