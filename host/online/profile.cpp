#include "host/online/profile.h"

#include <algorithm>

namespace host::online {

namespace {

std::string MakeKey(std::string_view name) {
    std::string key(name);
    for (char& c : key)
        c = c == '/' ? '\\' : c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    return key;
}

} // namespace

bool Profile::WriteFile(std::string_view name, std::string_view bytes) {
    const std::string key = MakeKey(name);
    return mDatabase->Write([&] {
        return MoveKeptFile(key) &&
               mDatabase->Run("REPLACE INTO files VALUES (?, ?, ?)", mSlot, key, Blob{bytes});
    });
}

std::optional<std::string> Profile::ReadFile(std::string_view name) const {
    auto row =
        mDatabase->Query("SELECT bytes FROM files WHERE profile = ? AND name = ?", mSlot, MakeKey(name));
    return row.Next() ? std::optional(row.GetString(0)) : std::nullopt;
}

std::optional<size_t> Profile::GetFileSize(std::string_view name) const {
    auto row = mDatabase->Query("SELECT length(bytes) FROM files WHERE profile = ? AND name = ?", mSlot,
                                MakeKey(name));
    return row.Next() ? std::optional<size_t>(row.GetId(0)) : std::nullopt;
}

bool Profile::DeleteFile(std::string_view name) {
    const std::string key = MakeKey(name);
    return GetFileSize(name) && mDatabase->Write([&] {
        return MoveKeptFile(key) &&
               mDatabase->Run("DELETE FROM files WHERE profile = ? AND name = ?", mSlot, key);
    });
}

std::string Profile::KeepFile(std::string_view name) {
    std::string& keptName = mKeptNames[MakeKey(name)];
    for (u32 number = 1; keptName.empty() || GetFileSize(keptName); ++number)
        keptName = MakeKey(name) + ".unreadable" + std::to_string(number);
    return keptName;
}

// A later call finds the name taken and moves nothing.
bool Profile::MoveKeptFile(const std::string& key) {
    const auto kept = mKeptNames.find(key);
    return kept == mKeptNames.end() ||
           mDatabase->Run("UPDATE OR IGNORE files SET name = ? WHERE profile = ? AND name = ?", kept->second,
                          mSlot, key);
}

std::optional<std::map<std::string, f32>> Profile::GetStats() const {
    std::map<std::string, f32> stats;
    const bool ok = mDatabase->Read([&] {
        for (auto rows = mDatabase->Query("SELECT name, value FROM stats WHERE profile = ?", mSlot);
             rows.Next();)
            stats[rows.GetString(0)] = static_cast<f32>(rows.GetReal(1));
        return true;
    });
    return ok ? std::optional(stats) : std::nullopt;
}

bool Profile::SetStats(const std::map<std::string, f32>& stats) {
    return mDatabase->Write([&] {
        return std::ranges::all_of(stats, [&](const auto& stat) {
            return mDatabase->Run("REPLACE INTO stats VALUES (?, ?, ?)", mSlot, stat.first, f64{stat.second});
        });
    });
}

bool Profile::ClearStats() {
    return mDatabase->Run("DELETE FROM stats WHERE profile = ?", mSlot);
}

bool Profile::HasAchievement(std::string_view name) const {
    return mDatabase->QueryInt("SELECT 1 FROM achievements WHERE profile = ? AND name = ?", mSlot, name);
}

bool Profile::SetAchievement(std::string_view name) {
    return mDatabase->Run("INSERT OR IGNORE INTO achievements VALUES (?, ?)", mSlot, name);
}

bool Profile::ClearAchievements() {
    return mDatabase->Run("DELETE FROM achievements WHERE profile = ?", mSlot);
}

std::vector<User> Profile::GetFriends() const {
    std::vector<User> friends;
    auto rows =
        mDatabase->Query("SELECT user, name FROM friends WHERE profile = ? ORDER BY rowid DESC", mSlot);
    while (rows.Next())
        friends.push_back({rows.GetId(0), rows.GetString(1)});
    return friends;
}

bool Profile::AddFriend(const User& user) {
    return mDatabase->Run("REPLACE INTO friends VALUES (?, ?, ?)", mSlot, user.id, user.name);
}

bool Profile::IsFileUploadEnabled() const {
    return !mDatabase->QueryInt("SELECT value FROM settings WHERE profile = ? AND name = 'no upload'", mSlot);
}

bool Profile::SetFileUploadEnabled(bool enabled) {
    return mDatabase->Run("REPLACE INTO settings VALUES (?, 'no upload', ?)", mSlot, !enabled);
}

} // namespace host::online
