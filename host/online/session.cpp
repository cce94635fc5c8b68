#include "host/online/session.h"

#include <sodium.h>

#include <cstring>

namespace host::online {

namespace {

constexpr std::string_view cGreetingMark = "KZO1"; // ends with the protocol's version
constexpr size_t cCounterSize = sizeof(u64);
constexpr size_t cOverhead = cCounterSize + crypto_aead_chacha20poly1305_ietf_ABYTES;

using Nonce = std::array<u8, crypto_aead_chacha20poly1305_ietf_NPUBBYTES>;

Nonce MakeNonce(u8 channel, u64 counter) {
    Nonce nonce{channel};
    std::memcpy(nonce.data() + 4, &counter, sizeof counter);
    return nonce;
}

const u8* AsBytes(std::string_view text) {
    return reinterpret_cast<const u8*>(text.data());
}

} // namespace

Session::Session(const Identity* identity, Role role) : mIdentity(identity), mRole(role) {
    randombytes_buf(mSalt.data(), mSalt.size());
}

Session::~Session() {
    sodium_memzero(mSendKey.data(), mSendKey.size());
    sodium_memzero(mReceiveKey.data(), mReceiveKey.size());
}

std::string Session::GetGreeting() const {
    std::string greeting(cGreetingMark);
    greeting.append(mIdentity->mPublicKey.begin(), mIdentity->mPublicKey.end());
    greeting.append(mSalt.begin(), mSalt.end());
    return greeting;
}

bool Session::AcceptGreeting(std::string_view greeting) {
    const std::string own = GetGreeting();
    if (mHasKeys || greeting.size() != own.size() || !greeting.starts_with(cGreetingMark))
        return false;
    std::memcpy(mPeerKey.data(), greeting.data() + cGreetingMark.size(), mPeerKey.size());

    const bool isClient = mRole == Role::Client;
    const auto exchange = isClient ? crypto_kx_client_session_keys : crypto_kx_server_session_keys;
    Key receive, send;
    if (exchange(receive.data(), send.data(), mIdentity->mPublicKey.data(), mIdentity->mSecretKey.data(),
                 mPeerKey.data()) != 0)
        return false;

    const std::string both = isClient ? own + std::string(greeting) : std::string(greeting) + own;
    for (auto [exchanged, key] : {std::pair(&receive, &mReceiveKey), std::pair(&send, &mSendKey)}) {
        crypto_generichash(key->data(), key->size(), AsBytes(both), both.size(), exchanged->data(),
                           exchanged->size());
        sodium_memzero(exchanged->data(), exchanged->size());
    }
    mHasKeys = true;
    return true;
}

std::string Session::Seal(u8 channel, std::string_view message) {
    if (!mHasKeys || channel >= cNumChannels)
        return {};
    const u64 counter = ++mLastSent[channel];
    std::string packet(message.size() + cOverhead, '\0');
    std::memcpy(packet.data(), &counter, cCounterSize);
    crypto_aead_chacha20poly1305_ietf_encrypt(reinterpret_cast<u8*>(packet.data()) + cCounterSize, nullptr,
                                              AsBytes(message), message.size(), nullptr, 0, nullptr,
                                              MakeNonce(channel, counter).data(), mSendKey.data());
    return packet;
}

std::optional<std::string> Session::Open(u8 channel, std::string_view packet) {
    if (!mHasKeys || channel >= cNumChannels || packet.size() < cOverhead)
        return std::nullopt;
    u64 counter = 0;
    std::memcpy(&counter, packet.data(), cCounterSize);
    std::string message(packet.size() - cOverhead, '\0');
    if (counter <= mLastReceived[channel] ||
        crypto_aead_chacha20poly1305_ietf_decrypt(
            reinterpret_cast<u8*>(message.data()), nullptr, nullptr, AsBytes(packet) + cCounterSize,
            packet.size() - cCounterSize, nullptr, 0, MakeNonce(channel, counter).data(),
            mReceiveKey.data()) != 0)
        return std::nullopt;
    mLastReceived[channel] = counter;
    return message;
}

} // namespace host::online
