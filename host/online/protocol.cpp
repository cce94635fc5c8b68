#include "host/online/protocol.h"

#include "host/online/lobbyprotocol.h"

#include <sodium.h>

#include <algorithm>
#include <bit>
#include <cstring>

namespace host::online {

namespace {

static_assert(std::endian::native == std::endian::little, "Numbers are sent in the machine's byte order.");

template <class T>
concept Number = std::is_arithmetic_v<T> || std::is_enum_v<T>;

template <class T>
void Write(std::string* out, const T& value) {
    if constexpr (Number<T>) {
        out->append(reinterpret_cast<const char*>(&value), sizeof value);
    } else if constexpr (std::is_same_v<T, std::string>) {
        Write(out, static_cast<u32>(value.size()));
        out->append(value);
    } else if constexpr (requires { value.size(); }) {
        Write(out, static_cast<u32>(value.size()));
        for (const auto& element : value)
            Write(out, element);
    } else {
        std::apply([&](const auto&... fields) { (Write(out, fields), ...); }, T::Fields(value));
    }
}

// Consumes the value from the front of the bytes.
template <class T>
bool Read(std::string_view* in, T* value) {
    if constexpr (std::is_same_v<T, bool>) {
        u8 byte = 0;
        const bool ok = Read(in, &byte) && byte <= 1;
        *value = byte == 1;
        return ok;
    } else if constexpr (Number<T>) {
        if (in->size() < sizeof *value)
            return false;
        std::memcpy(value, in->data(), sizeof *value);
        in->remove_prefix(sizeof *value);
        return true;
    } else if constexpr (std::is_same_v<T, std::string>) {
        u32 size = 0;
        if (!Read(in, &size) || size > in->size())
            return false;
        *value = in->substr(0, size);
        in->remove_prefix(size);
        return true;
    } else if constexpr (requires { value->size(); }) {
        u32 count = 0;
        if (!Read(in, &count) || count > cMaxEntriesPerRequest)
            return false;
        value->resize(count);
        return std::ranges::all_of(*value, [&](auto& element) { return Read(in, &element); });
    } else {
        return std::apply([&](auto&... fields) { return (Read(in, &fields) && ...); }, T::Fields(*value));
    }
}

template <size_t Index = 0>
std::optional<Request> ReadRequest(u8 kind, std::string_view bytes) {
    if constexpr (Index < std::variant_size_v<Request>) {
        if (kind != Index)
            return ReadRequest<Index + 1>(kind, bytes);
        std::variant_alternative_t<Index, Request> request;
        if (Read(&bytes, &request) && bytes.empty())
            return Request(std::move(request));
    }
    return std::nullopt;
}

} // namespace

std::string Encode(const Request& request) {
    std::string bytes(1, static_cast<char>(request.index()));
    std::visit([&](const auto& typed) { Write(&bytes, typed); }, request);
    return bytes;
}

std::string Encode(const Response& response) {
    std::string bytes;
    Write(&bytes, response);
    return bytes;
}

std::optional<Request> DecodeRequest(std::string_view bytes) {
    u8 kind = 0;
    return Read(&bytes, &kind) ? ReadRequest(kind, bytes) : std::nullopt;
}

std::optional<Response> DecodeResponse(std::string_view bytes) {
    Response response;
    if (!Read(&bytes, &response) || !bytes.empty() || response.status > Status::Failed)
        return std::nullopt;
    return response;
}

std::string Encode(const LobbyMessage& message) {
    std::string bytes;
    Write(&bytes, message);
    return bytes;
}

std::optional<LobbyMessage> DecodeLobbyMessage(std::string_view bytes) {
    LobbyMessage message;
    if (!Read(&bytes, &message) || !bytes.empty() || message.kind > LobbyMessage::Kind::TicketChecked)
        return std::nullopt;
    return message;
}

u64 HashToId(std::initializer_list<std::string_view> parts) {
    crypto_generichash_state state;
    u8 digest[crypto_generichash_BYTES_MIN];
    crypto_generichash_init(&state, nullptr, 0, sizeof digest);
    for (const std::string_view part : parts) {
        const u64 size = part.size();
        crypto_generichash_update(&state, reinterpret_cast<const u8*>(&size), sizeof size);
        crypto_generichash_update(&state, reinterpret_cast<const u8*>(part.data()), size);
    }
    crypto_generichash_final(&state, digest, sizeof digest);
    u64 id = 0;
    std::memcpy(&id, digest, sizeof id);
    return std::clamp<u64>(id, 1, UINT64_MAX - 1);
}

u64 GetLeaderboardHandle(std::string_view board) {
    return HashToId({"leaderboard", board});
}

FileHandle GetFileHandle(UserId owner, std::string_view name, std::string_view bytes) {
    return HashToId({"file", std::to_string(owner), name, bytes});
}

} // namespace host::online
