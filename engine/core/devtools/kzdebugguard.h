#pragma once

// Tells the debug channel which tools run as the game's own account or as root. The sender of a UDP packet does not show
// that, and another program may get the port of a tool that has ended. So a tool first connects to a local socket of the
// game, where the kernel names its account. It gets a key for its connection to the channel, and keeps the local socket
// open. When the tool ends, however that happens, the key is no longer valid.

#include "engine/allocator/kzcontainers.h"

#include <chrono>
#include <utility>

// Owns one end of a local connection.
class KZLocalSocket {
public:
    KZLocalSocket() = default;
    explicit KZLocalSocket(int number) : mNumber(number) {}
    KZLocalSocket(KZLocalSocket&& other) noexcept : mNumber(std::exchange(other.mNumber, -1)) {}
    KZLocalSocket& operator=(KZLocalSocket&& other) noexcept {
        std::swap(mNumber, other.mNumber);
        return *this;
    }
    ~KZLocalSocket();

    int GetNumber() const { return mNumber; }
    bool IsOpenAtOtherEnd() const;

private:
    int mNumber = -1;
};

class KZDebugGuard {
public:
    // Returns false if another program already gives the keys for this port.
    bool Open(u16 port);
    void Close();

    // Answers the tools that have asked for a key.
    void GiveKeys();
    bool IsKeyOfTool(u32 key) const;

    // A tool calls this, and keeps the socket. Returns 0 if no game gives it a key.
    static u32 AskForKey(u16 port, std::chrono::milliseconds limit, KZLocalSocket* toGame);

private:
    struct Tool {
        KZLocalSocket mSocket;
        u32 mKey;
    };
    KZLocalSocket mListener;
    KZArray<Tool> mTools;
};
