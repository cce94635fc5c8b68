// Feeds a server's request reader, and its store with whatever the reader accepts.

#include "host/online/lobbyprotocol.h"
#include "host/online/store.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
    using namespace host::online;
    static const auto database = Database::Open(":memory:", [](const std::string&) { std::abort(); });
    static Store store(database.get(), "/nonexistent",
                       {.publishers = {{}}, .maxSharedBytesPerUser = 1 << 20});

    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    DecodeResponse(bytes);
    if (const auto message = DecodeLobbyMessage(bytes); message && Encode(*message) != bytes)
        std::abort();
    const std::optional<Request> request = DecodeRequest(bytes);
    if (request &&
        (Encode(*request) != bytes || !DecodeResponse(Encode(store.Answer(size % 3 + 1, *request)))))
        std::abort();
    return 0;
}
