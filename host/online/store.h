#pragma once

// Answers requests about the data that players share: leaderboards, shared files, workshop items and the item
// list. Every copy of the game has a store, and a server offers the same class to a community. It trusts
// nothing in a request. Each request is one transaction. Used by one thread at a time.

#include "host/online/database.h"
#include "host/online/protocol.h"

#include <set>

namespace host::online {

struct StoreRules {
    // The users who may write the content leaderboard, and whose entries are served. Without a list, everybody may.
    std::optional<std::set<UserId>> publishers;
    i64 maxSharedFilesPerUser = 4096;
    i64 maxBoardsPerUser = 4096;
    i64 maxItemsPerUser = 1024;
};

class Store {
public:
    // The folder holds the item lists: "items-<user id>.json" for one user, and "items.json" for all others.
    Store(Database* database, std::filesystem::path folder, StoreRules rules = {});

    Response Answer(UserId user, const Request& request);
    static bool IsReadOnly(const Request& request);
    // Returns a sentence about what is wrong with the user's item list, or an empty string.
    std::string FindItemListMistake(UserId user) const;

private:
    // These are defined in storeleaderboards.cpp.
    Response Handle(UserId user, const FindLeaderboard& request);
    Response Handle(UserId user, const UploadScore& request);
    Response Handle(UserId user, const AttachFile& request);
    Response Handle(UserId user, const ReadRanks& request);
    Response Handle(UserId user, const ReadUsers& request);
    bool MayWrite(UserId user, const std::string& board) const;
    void RemoveWithdrawn(const std::string& board, std::vector<LeaderboardEntry>* entries) const;

    // These are defined in store.cpp.
    Response Handle(UserId user, const SetUserName& request);
    Response Handle(UserId user, const ShareFile& request);
    Response Handle(UserId user, const ReadSharedFile& request);
    Response Handle(UserId user, const PublishItem& request);
    Response Handle(UserId user, const ListItems& request);
    bool OwnsFile(UserId user, FileHandle file);
    static bool IsValidName(std::string_view name, size_t maxSize = cMaxNameSize);

    Database* mDatabase;
    std::filesystem::path mFolder;
    StoreRules mRules;
};

} // namespace host::online
