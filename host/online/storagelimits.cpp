#include "host/online/storagelimits.h"

namespace host::online {

namespace {

// Other programs on the machine need the disk too, among them the game, which saves the players' progress.
constexpr u64 cDiskReserve = 256 << 20;

} // namespace

StorageLimits::StorageLimits(Database* database, Store* store, std::filesystem::path folder, Rules rules)
    : mDatabase(database), mStore(store), mFolder(std::move(folder)), mRules(rules) {
    database->Run(
        "CREATE TABLE IF NOT EXISTS storage (user INTEGER PRIMARY KEY, address INTEGER NOT NULL,"
        " bytes INTEGER NOT NULL)");
    auto rows = database->Query("SELECT address, total(bytes) FROM storage GROUP BY address");
    while (rows.Next())
        mBytes[static_cast<u32>(rows.GetInt(0))] = rows.GetInt(1);
}

Response StorageLimits::Answer(u32 address, UserId user, const Request& request) {
    if (Store::IsReadOnly(request))
        return mStore->Answer(user, request);
    Response response;
    Account before, after;
    const bool isStored = mDatabase->Write([&] {
        const i64 size = GetSize();
        response = mStore->Answer(user, request);
        if (!response.IsOk())
            return false;
        const i64 growth = GetSize() - size;
        before = FindAccount(user).value_or(Account{address});
        after = {address, before.bytes + growth};
        if (!HasRoom(address, after.bytes - (before.address == address ? before.bytes : 0), size + growth)) {
            if (growth > 0) {
                response = {Status::Refused, cNoRoom};
                return false;
            }
            after.address = before.address;
        }
        return after == before || mDatabase->Run("INSERT OR REPLACE INTO storage VALUES (?, ?, ?)", user,
                                                 after.address, after.bytes);
    });
    if (!isStored)
        return response.IsOk() ? Status::Failed : response;
    mBytes[before.address] -= before.bytes;
    mBytes[after.address] += after.bytes;
    return response;
}

std::optional<StorageLimits::Account> StorageLimits::FindAccount(UserId user) {
    auto row = mDatabase->Query("SELECT address, bytes FROM storage WHERE user = ?", user);
    return row.Next() ? std::optional(Account{static_cast<u32>(row.GetInt(0)), row.GetInt(1)}) : std::nullopt;
}

i64 StorageLimits::GetSize() {
    return (mDatabase->QueryInt("PRAGMA page_count") - mDatabase->QueryInt("PRAGMA freelist_count")) *
           mDatabase->QueryInt("PRAGMA page_size");
}

// The addition is what the address would store besides what it stores now.
bool StorageLimits::HasRoom(u32 address, i64 addition, i64 totalSize) const {
    const auto own = mBytes.find(address);
    return totalSize <= mRules.maxBytes &&
           (own != mBytes.end() ? own->second : 0) + addition <= mRules.maxBytesPerAddress &&
           !IsDiskNearlyFull();
}

bool StorageLimits::IsDiskNearlyFull() const {
    std::error_code error;
    const auto disk = std::filesystem::space(mFolder, error);
    return !error && disk.available < cDiskReserve;
}

} // namespace host::online
