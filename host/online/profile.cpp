#include "host/online/profile.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace host::online {

namespace {

std::string MakeKey(std::string_view name) {
    std::string key(name);
    for (char& c : key)
        c = c == '/' ? '\\' : c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    return key;
}

} // namespace

Profile::Profile(Database* database, u32 slot, Writer write)
    : mDatabase(database), mSlot(slot), mWrite(std::move(write)) {
    for (auto rows = mDatabase->Query("SELECT name, value FROM stats WHERE profile = ?", mSlot); rows.Next();)
        mStats[rows.GetString(0)] = static_cast<f32>(rows.GetReal(1));
    for (auto rows = mDatabase->Query("SELECT name FROM achievements WHERE profile = ?", mSlot); rows.Next();)
        mAchievements.insert(rows.GetString(0));
    for (auto rows =
             mDatabase->Query("SELECT user, name FROM friends WHERE profile = ? ORDER BY rowid DESC", mSlot);
         rows.Next();)
        mFriends.push_back({rows.GetId(0), rows.GetString(1)});
    mIsFileUploadEnabled =
        !mDatabase->QueryInt("SELECT value FROM settings WHERE profile = ? AND name = 'no upload'", mSlot);
}

void Profile::ChangeTogether(const std::function<void()>& makeChanges) {
    std::vector<Change> changes;
    const Writer write =
        std::exchange(mWrite, [&changes](Change change) { changes.push_back(std::move(change)); });
    makeChanges();
    mWrite = write;
    mWrite([changes](Database* database) {
        return std::ranges::all_of(changes, [=](const Change& change) { return change(database); });
    });
}

// Files.

void Profile::WriteFile(std::string_view name, std::string_view bytes) {
    ChangeFile(MakeKey(name), std::make_shared<const std::string>(bytes));
}

void Profile::DeleteFile(std::string_view name) {
    if (GetFileSize(name))
        ChangeFile(MakeKey(name), nullptr);
}

void Profile::ChangeFile(const std::string& key, File file) {
    const auto kept = mKeptNames.find(key);
    const std::string keptName = kept != mKeptNames.end() ? kept->second : "";
    if (!keptName.empty() && !GetFileSize(keptName))
        mChangedFiles[keptName] = std::make_shared<const std::string>(ReadFile(key).value_or(""));
    mChangedFiles[key] = file;
    mWrite([=, slot = mSlot](Database* database) {
        // Every later change does this again, and finds the name taken, unless the first could not be written.
        if (!keptName.empty() &&
            !database->Run("UPDATE OR IGNORE files SET name = ? WHERE profile = ? AND name = ?", keptName,
                           slot, key))
            return false;
        return file ? database->Run("REPLACE INTO files VALUES (?, ?, ?)", slot, key, Blob{*file})
                    : database->Run("DELETE FROM files WHERE profile = ? AND name = ?", slot, key);
    });
}

std::optional<std::string> Profile::ReadFile(std::string_view name) const {
    const std::string key = MakeKey(name);
    if (const auto changed = mChangedFiles.find(key); changed != mChangedFiles.end())
        return changed->second ? std::optional(*changed->second) : std::nullopt;
    auto row = mDatabase->Query("SELECT bytes FROM files WHERE profile = ? AND name = ?", mSlot, key);
    return row.Next() ? std::optional(row.GetString(0)) : std::nullopt;
}

std::optional<size_t> Profile::GetFileSize(std::string_view name) const {
    const std::string key = MakeKey(name);
    if (const auto changed = mChangedFiles.find(key); changed != mChangedFiles.end())
        return changed->second ? std::optional(changed->second->size()) : std::nullopt;
    auto row = mDatabase->Query("SELECT length(bytes) FROM files WHERE profile = ? AND name = ?", mSlot, key);
    return row.Next() ? std::optional<size_t>(row.GetId(0)) : std::nullopt;
}

std::string Profile::KeepFile(std::string_view name) {
    const std::string key = MakeKey(name);
    std::string& keptName = mKeptNames[key];
    for (u32 number = 1; keptName.empty() || GetFileSize(keptName); ++number)
        keptName = key + ".unreadable" + std::to_string(number);
    return keptName;
}

// Everything else.

void Profile::SetStats(const std::map<std::string, f32>& stats) {
    for (const auto& [name, value] : stats)
        mStats[name] = value;
    mWrite([stats, slot = mSlot](Database* database) {
        return std::ranges::all_of(stats, [&](const auto& stat) {
            // SQLite refuses NaN, which must not keep the other changes from being written.
            return std::isnan(stat.second) ||
                   database->Run("REPLACE INTO stats VALUES (?, ?, ?)", slot, stat.first, f64{stat.second});
        });
    });
}

void Profile::ClearStats() {
    mStats.clear();
    mWrite([slot = mSlot](Database* database) {
        return database->Run("DELETE FROM stats WHERE profile = ?", slot);
    });
}

void Profile::SetAchievement(std::string_view name) {
    if (!mAchievements.insert(std::string(name)).second)
        return;
    mWrite([id = std::string(name), slot = mSlot](Database* database) {
        return database->Run("INSERT OR IGNORE INTO achievements VALUES (?, ?)", slot, id);
    });
}

void Profile::ClearAchievements() {
    mAchievements.clear();
    mWrite([slot = mSlot](Database* database) {
        return database->Run("DELETE FROM achievements WHERE profile = ?", slot);
    });
}

void Profile::AddFriend(const User& user) {
    std::erase_if(mFriends, [&](const User& other) { return other.id == user.id; });
    mFriends.insert(mFriends.begin(), user);
    mWrite([user, slot = mSlot](Database* database) {
        return database->Run("REPLACE INTO friends VALUES (?, ?, ?)", slot, user.id, user.name);
    });
}

void Profile::SetFileUploadEnabled(bool enabled) {
    mIsFileUploadEnabled = enabled;
    mWrite([=, slot = mSlot](Database* database) {
        return database->Run("REPLACE INTO settings VALUES (?, 'no upload', ?)", slot, !enabled);
    });
}

} // namespace host::online
