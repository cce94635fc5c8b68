// Feeds the readers of requests, responses and lobby messages, and a server's store with the requests that are
// accepted. These are the bytes behind the encryption, which anybody who connects may choose freely.

#include "host/online/lobbyprotocol.h"
#include "host/online/store.h"
#include "tests/fuzzing.h"

using namespace host::online;

namespace {

constexpr UserId cNumUsers = 3;

class Requests : public FuzzTarget {
    std::vector<std::string> MakeSeeds() override {
        const ShareFile shared{"replay", "some bytes"};
        std::vector<std::string> seeds;
        for (UserId user = 1; user <= cNumUsers; ++user) {
            const FileHandle file = GetFileHandle(user, shared.name, shared.bytes);
            const Request requests[] = {SetUserName{"keeper"},
                                        shared,
                                        UploadScore{"board", static_cast<i32>(user), true, "details"},
                                        UploadScore{std::string(cContentLeaderboard), 1, false, ""},
                                        FindLeaderboard{"board"},
                                        AttachFile{"board", file},
                                        ReadRanks{"board", -1, 2, true},
                                        ReadRanks{"board", 1, 10, false},
                                        ReadUsers{"board", {1, 2}},
                                        ReadSharedFile{file, 2},
                                        PublishItem{file, file, "title", "text", {"tag"}, 0, 0},
                                        ListItems{}};
            for (const Request& request : requests)
                seeds.insert(seeds.end(), {Encode(request), Encode(mStore.Answer(user, request))});
        }
        const Lobby lobby{7, 1, 9, {{1, "keeper"}}, {{"key", "value"}}};
        seeds.push_back(
            Encode(LobbyMessage{LobbyMessage::Kind::Joined, 1, true, "text", {2, "rival"}, {lobby}}));
        return seeds;
    }

    bool Run(std::string_view bytes) override {
        const std::optional<LobbyMessage> message = DecodeLobbyMessage(bytes);
        Require(!message || Encode(*message) == bytes, "A lobby message has only one encoding.");
        const std::optional<Request> request = DecodeRequest(bytes);
        Require(!request || Encode(*request) == bytes, "A request has only one encoding.");
        for (UserId user = 1; request && user <= cNumUsers; ++user)
            Require(DecodeResponse(Encode(mStore.Answer(user, *request))).has_value(),
                    "A client can read the answer.");
        return DecodeResponse(bytes) || message || request;
    }

    const std::unique_ptr<Database> mDatabase =
        Database::Open(":memory:", [](const std::string&) { Require(false, "No statement fails."); });
    Store mStore{mDatabase.get(), "/nonexistent", {.publishers = {{1}}}};
};

} // namespace

std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<Requests>();
}
