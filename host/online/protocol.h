#pragma once

// The requests that a store answers, and their form on the wire. The same requests go to the local store and
// to a server. A request never names its sender: the user is whoever the connection has authenticated.
//
// To add a request, give it a Fields function, append it to Request, and add a Store::Handle overload.

#include "host/types.h"

#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <variant>
#include <vector>

namespace host::online {

using UserId = u64;
using FileHandle = u64; // 0 means no file

constexpr u16 cDefaultServerPort = 27411;
constexpr size_t cMaxNameSize = 260;
constexpr size_t cMaxUserNameSize = 64;
constexpr size_t cMaxDetailsSize = 256;
constexpr size_t cMaxEntriesPerRequest = 128;
constexpr size_t cMaxSharedFileSize = 16 << 20;
constexpr size_t cFileChunkSize = 256 << 10;
constexpr size_t cMaxPacketSize = cMaxSharedFileSize + (64 << 10);

// Every copy of the game mounts the content that this leaderboard names, so a server restricts who writes it.
constexpr std::string_view cContentLeaderboard = "UCC";

enum class Status : u8 {
    Ok,
    NotFound,
    Refused, // the request is invalid or not allowed, so repeating it is useless
    Busy,    // the rate limit was reached
    Failed,  // the store could not be read or written
};

struct User {
    UserId id = 0;
    std::string name;

    static auto Fields(auto& self) { return std::tie(self.id, self.name); }
};

struct LeaderboardEntry {
    i32 rank = 0; // starts at 1; of two equal scores, the earlier one ranks higher
    User user;
    i32 score = 0;
    std::string details;
    FileHandle attachment = 0;

    static auto Fields(auto& self) {
        return std::tie(self.rank, self.user, self.score, self.details, self.attachment);
    }
};

struct SharedFile {
    UserId owner = 0;
    std::string name; // chosen by the owner, so it is not safe to use as a path
    u32 size = 0;
    std::string bytes;

    static auto Fields(auto& self) { return std::tie(self.owner, self.name, self.size, self.bytes); }
};

struct SetUserName {
    std::string name;

    static auto Fields(auto& self) { return std::tie(self.name); }
};

struct FindLeaderboard {
    std::string board;

    static auto Fields(auto& self) { return std::tie(self.board); }
};

// Creates the leaderboard if it does not exist. A score that replaces another one has no attachment.
struct UploadScore {
    std::string board;
    i32 score = 0;
    bool keepBest = true;
    std::string details;

    static auto Fields(auto& self) { return std::tie(self.board, self.score, self.keepBest, self.details); }
};

// Attaches one of the user's own shared files to the user's entry.
struct AttachFile {
    std::string board;
    FileHandle file = 0;

    static auto Fields(auto& self) { return std::tie(self.board, self.file); }
};

// The range includes both ends. For a request around the user, they are relative to the user's rank.
struct ReadRanks {
    std::string board;
    i32 first = 0;
    i32 last = 0;
    bool aroundUser = false;

    static auto Fields(auto& self) { return std::tie(self.board, self.first, self.last, self.aroundUser); }
};

struct ReadUsers {
    std::string board;
    std::vector<UserId> users;

    static auto Fields(auto& self) { return std::tie(self.board, self.users); }
};

struct ShareFile {
    std::string name;
    std::string bytes;

    static auto Fields(auto& self) { return std::tie(self.name, self.bytes); }
};

// The response holds at most cFileChunkSize bytes.
struct ReadSharedFile {
    FileHandle file = 0;
    u32 offset = 0;

    static auto Fields(auto& self) { return std::tie(self.file, self.offset); }
};

struct PublishItem {
    FileHandle file = 0;
    FileHandle preview = 0;
    std::string title;
    std::string description;
    std::vector<std::string> tags;
    u8 visibility = 0; // 0 public, 1 friends only, 2 private
    u8 fileType = 0;

    static auto Fields(auto& self) {
        return std::tie(self.file, self.preview, self.title, self.description, self.tags, self.visibility,
                        self.fileType);
    }
};

struct ListItems {
    static auto Fields(auto&) { return std::tie(); }
};

// The position in this list is the request's number on the wire and in outboxes, so only append.
using Request = std::variant<SetUserName, FindLeaderboard, UploadScore, AttachFile, ReadRanks, ReadUsers,
                             ShareFile, ReadSharedFile, PublishItem, ListItems>;

// The handle of a response that refuses a request because the server has no more room.
constexpr u64 cNoRoom = 1;

// Each request fills the members that concern it.
struct Response {
    Status status = Status::Ok;
    u64 handle = 0; // of the leaderboard, shared file or published item; or cNoRoom
    i32 totalEntries = 0;
    std::vector<LeaderboardEntry> entries;
    SharedFile file;
    std::string itemList; // JSON
    // Never sent: there is a server, but it has not answered, so this is only what this machine knows.
    bool isServerSilent = false;

    Response(Status result = Status::Ok, u64 resultHandle = 0) : status(result), handle(resultHandle) {}
    bool IsOk() const { return status == Status::Ok; }

    static auto Fields(auto& self) {
        return std::tie(self.status, self.handle, self.totalEntries, self.entries, self.file, self.itemList);
    }
};

// The decoders accept any bytes, and return nothing unless the bytes are exactly one whole message.
std::string Encode(const Request& request);
std::string Encode(const Response& response);
std::optional<Request> DecodeRequest(std::string_view bytes);
std::optional<Response> DecodeResponse(std::string_view bytes);

// Handles are hashes, so they are the same in every store. No handle is 0 or all ones.
u64 GetLeaderboardHandle(std::string_view board);
FileHandle GetFileHandle(UserId owner, std::string_view name, std::string_view bytes);
u64 HashToId(std::initializer_list<std::string_view> parts);

} // namespace host::online
