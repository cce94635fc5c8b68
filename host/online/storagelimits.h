#pragma once

// Keeps strangers from filling a server's disk. Identities cost nothing, so what a user stores counts for the network
// address from which the user last stored something, if that has room. A request that finds no room changes nothing.
// Used by one thread.

#include "host/online/store.h"

#include <unordered_map>

namespace host::online {

class StorageLimits {
public:
    struct Rules {
        i64 maxBytes = 0;
        i64 maxBytesPerAddress = 0;
    };

    // The database and the store must outlive this object.
    StorageLimits(Database* database, Store* store, std::filesystem::path folder, Rules rules);

    Response Answer(u32 address, UserId user, const Request& request);
    // Nothing that needs more room is stored then, however little the server has stored so far.
    bool IsDiskNearlyFull() const;

private:
    // What one user stores, and the address for which it counts.
    struct Account {
        u32 address = 0;
        i64 bytes = 0;

        bool operator==(const Account&) const = default;
    };

    std::optional<Account> FindAccount(UserId user);
    i64 GetSize();
    bool HasRoom(u32 address, i64 addition, i64 totalSize) const;

    Database* mDatabase;
    Store* mStore;
    std::filesystem::path mFolder;
    Rules mRules;
    std::unordered_map<u32, i64> mBytes; // for each address
};

} // namespace host::online
