#pragma once

// Encrypts one connection. Each end first sends its greeting unencrypted, and then only sealed packets. If
// Open succeeds, the packet was sealed for this connection by the owner of the peer's key and is not a
// replay. A greeting alone proves nothing, because anybody can claim a public key.

#include "host/online/identity.h"

namespace host::online {

class Session {
public:
    enum class Role { Client, Server };
    static constexpr u8 cNumChannels = 4;

    // The identity must outlive the session.
    Session(const Identity* identity, Role role);
    Session(const Session&) = delete;
    ~Session();

    std::string GetGreeting() const;
    bool AcceptGreeting(std::string_view greeting);
    bool HasKeys() const { return mHasKeys; }
    const PublicKey& GetPeerKey() const { return mPeerKey; }

    // Packets of one channel must arrive in order, though some may be missing.
    std::string Seal(u8 channel, std::string_view message);
    std::optional<std::string> Open(u8 channel, std::string_view packet);

private:
    using Key = std::array<u8, 32>;

    const Identity* mIdentity;
    Role mRole;
    Key mSalt{}; // makes the keys of every connection different
    PublicKey mPeerKey{};
    Key mSendKey{};
    Key mReceiveKey{};
    bool mHasKeys = false;
    u64 mLastSent[cNumChannels] = {};
    u64 mLastReceived[cNumChannels] = {};
};

} // namespace host::online
