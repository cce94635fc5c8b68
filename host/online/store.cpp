#include "host/online/store.h"

#include "host/online/itemlist.h"
#include "host/online/textfile.h"

#include <algorithm>

namespace host::online {

namespace {

constexpr size_t cMaxDescriptionSize = 8000;

// A handle is attached some time after its file was shared, so the latest versions are kept even if nothing
// refers to them yet.
constexpr i64 cVersionsKept = 3;

// Returns an empty path if the user has no item list.
std::filesystem::path FindItemList(const std::filesystem::path& folder, UserId user) {
    for (const std::string& name : {"items-" + std::to_string(user) + ".json", std::string("items.json")}) {
        if (std::error_code error; std::filesystem::exists(folder / name, error))
            return folder / name;
    }
    return {};
}

} // namespace

Store::Store(Database* database, std::filesystem::path folder, StoreRules rules)
    : mDatabase(database), mFolder(std::move(folder)), mRules(std::move(rules)) {}

Response Store::Answer(UserId user, const Request& request) {
    const u64 errors = mDatabase->GetNumErrors();
    Response response;
    std::visit(
        [&](const auto& typed) {
            const auto handle = [&] { return (response = Handle(user, typed)).IsOk(); };
            IsReadOnly(request) ? mDatabase->Read(handle) : mDatabase->Write(handle);
        },
        request);
    return mDatabase->GetNumErrors() == errors ? std::move(response) : Status::Failed;
}

bool Store::IsReadOnly(const Request& request) {
    return std::visit(
        []<class T>(const T&) {
            return std::is_same_v<T, FindLeaderboard> || std::is_same_v<T, ReadRanks> ||
                   std::is_same_v<T, ReadUsers> || std::is_same_v<T, ReadSharedFile> ||
                   std::is_same_v<T, ListItems>;
        },
        request);
}

bool Store::IsValidName(std::string_view name, size_t maxSize) {
    return !name.empty() && name.size() <= maxSize &&
           std::ranges::none_of(name, [](char c) { return static_cast<u8>(c) < ' ' || c == 0x7F; });
}

bool Store::OwnsFile(UserId user, FileHandle file) {
    return mDatabase->QueryInt("SELECT 1 FROM shared_files WHERE handle = ? AND owner = ?", file, user);
}

Response Store::Handle(UserId user, const SetUserName& request) {
    if (!IsValidName(request.name, cMaxUserNameSize))
        return Status::Refused;
    mDatabase->Run("INSERT INTO users VALUES (?1, ?2) ON CONFLICT DO UPDATE SET name = ?2 WHERE name != ?2",
                   user, request.name);
    return Status::Ok;
}

Response Store::Handle(UserId user, const ShareFile& request) {
    if (!IsValidName(request.name) || request.bytes.size() > cMaxSharedFileSize)
        return Status::Refused;
    const FileHandle handle = GetFileHandle(user, request.name, request.bytes);

    // Sharing the same bytes again makes them the latest version.
    if (mDatabase->QueryInt("SELECT 1 FROM shared_files WHERE handle = ?", handle)) {
        if (!OwnsFile(user, handle))
            return Status::Refused;
        mDatabase->Run("UPDATE shared_files SET id = (SELECT max(id) + 1 FROM shared_files) WHERE handle = ?",
                       handle);
        return {Status::Ok, handle};
    }

    mDatabase->Run(
        "DELETE FROM shared_files WHERE id IN"
        " (SELECT id FROM shared_files WHERE owner = ?1 AND name = ?2 ORDER BY id DESC"
        "  LIMIT -1 OFFSET ?3)"
        " AND NOT EXISTS (SELECT 1 FROM scores WHERE attachment = handle)"
        " AND NOT EXISTS (SELECT 1 FROM workshop_items AS item"
        "                 WHERE item.owner = ?1 AND handle IN (item.file, item.preview))",
        user, request.name, cVersionsKept - 1);
    if (mDatabase->QueryInt("SELECT count(*) FROM shared_files WHERE owner = ?", user) >=
        mRules.maxSharedFilesPerUser)
        return Status::Refused;
    mDatabase->Run("INSERT INTO shared_files (handle, owner, name, size, bytes) VALUES (?, ?, ?, ?, ?)",
                   handle, user, request.name, request.bytes.size(), Blob{request.bytes});
    return {Status::Ok, handle};
}

Response Store::Handle(UserId, const ReadSharedFile& request) {
    auto row =
        mDatabase->Query("SELECT id, owner, name, size FROM shared_files WHERE handle = ?", request.file);
    if (!row.Next())
        return Status::NotFound;
    const auto size = static_cast<u32>(row.GetInt(3));
    if (request.offset > size)
        return Status::Refused;

    Response response(Status::Ok, request.file);
    const size_t count = std::min<size_t>(size - request.offset, cFileChunkSize);
    response.file = {row.GetId(1), row.GetString(2), size,
                     mDatabase->ReadBlob("shared_files", "bytes", row.GetInt(0), request.offset, count)};
    return response;
}

Response Store::Handle(UserId user, const PublishItem& request) {
    std::string tags;
    for (const std::string& tag : request.tags) {
        if (!IsValidName(tag))
            return Status::Refused;
        tags += tag + '\n';
    }
    if (!IsValidName(request.title) || request.description.size() > cMaxDescriptionSize ||
        request.visibility > 2 || request.fileType > 1 || !OwnsFile(user, request.file) ||
        (request.preview && !OwnsFile(user, request.preview)))
        return Status::Refused;

    const u64 id = HashToId({"item", std::to_string(user), std::to_string(request.file)});
    mDatabase->Run("DELETE FROM workshop_items WHERE id = ? AND owner = ?", id, user);
    if (mDatabase->QueryInt("SELECT count(*) FROM workshop_items WHERE owner = ?", user) >=
        mRules.maxItemsPerUser)
        return Status::Refused;
    mDatabase->Run("INSERT INTO workshop_items VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)", id, user, request.file,
                   request.preview, request.title, request.description, tags, request.visibility,
                   request.fileType);
    return {Status::Ok, id};
}

Response Store::Handle(UserId user, const ListItems&) {
    const std::filesystem::path path = FindItemList(mFolder, user);
    std::string mistake;
    std::optional<std::string> list = R"({"items": []})";
    if (!path.empty())
        list = ReadTextFile(path, &mistake);
    if (!list)
        return Status::Failed;
    Response response;
    response.itemList = std::move(*list);
    return response;
}

std::string Store::FindItemListMistake(UserId user) const {
    const std::filesystem::path path = FindItemList(mFolder, user);
    if (path.empty())
        return {};
    std::string mistake;
    const std::optional<std::string> list = ReadTextFile(path, &mistake);
    if (list && ParseItemList(*list, &mistake))
        return {};
    return path.string() + " cannot be used, so players get none of its items: " + mistake;
}

} // namespace host::online
