#pragma once

// The data of one user that never leaves this machine unless the user shares it: files, statistics,
// achievements and friends. No call waits for the disk: changes are written in their order by another thread, and
// the profile already answers with them. The database reports a change that cannot be written, and the disk then
// keeps what it had. Making a change again, followed by the later ones, does no harm. Used by one thread at a time.

#include "host/online/database.h"
#include "host/online/protocol.h"

#include <map>
#include <set>

namespace host::online {

class Profile {
public:
    // Returns false if a statement has failed.
    using Change = std::function<bool(Database* database)>;
    // Runs each change in a transaction of its own, one after the other.
    using Writer = std::function<void(Change change)>;

    // Profiles are keyed by their identity's slot rather than its user id, so that progress survives a lost
    // key. The database is only read.
    Profile(Database* database, u32 slot, Writer write);

    // Writes all changes that the function makes in one transaction, so that a crash leaves all of them or none.
    void ChangeTogether(const std::function<void()>& makeChanges);

    // File names are keys, never paths. Letter case and the kind of slash make no difference.
    void WriteFile(std::string_view name, std::string_view bytes);
    std::optional<std::string> ReadFile(std::string_view name) const;
    std::optional<size_t> GetFileSize(std::string_view name) const;
    void DeleteFile(std::string_view name);
    // From now on, replacing or deleting this file keeps what it holds today under the returned name.
    std::string KeepFile(std::string_view name);

    const std::map<std::string, f32>& GetStats() const { return mStats; }
    void SetStats(const std::map<std::string, f32>& stats);
    void ClearStats();

    bool HasAchievement(std::string_view name) const { return mAchievements.contains(name); }
    void SetAchievement(std::string_view name);
    void ClearAchievements();

    // Friends are the users with whom this one has played, the latest first.
    const std::vector<User>& GetFriends() const { return mFriends; }
    void AddFriend(const User& user);

    // Returns true if shared files are sent on to the server, which is the default.
    bool IsFileUploadEnabled() const { return mIsFileUploadEnabled; }
    void SetFileUploadEnabled(bool enabled);

private:
    using File = std::shared_ptr<const std::string>;

    void ChangeFile(const std::string& key, File file);

    Database* mDatabase;
    u32 mSlot;
    Writer mWrite;

    std::map<std::string, File> mChangedFiles;     // since the start; null for a deleted one
    std::map<std::string, std::string> mKeptNames; // by the file's present name
    std::map<std::string, f32> mStats;
    std::set<std::string, std::less<>> mAchievements;
    std::vector<User> mFriends;
    bool mIsFileUploadEnabled = true;
};

} // namespace host::online
