#pragma once

// The data of one user that never leaves this machine unless the user shares it: files, statistics,
// achievements and friends. A write that returns true is on the disk. A call that fails changes nothing, and
// the database reports why. Used by one thread at a time.

#include "host/online/database.h"
#include "host/online/protocol.h"

#include <map>

namespace host::online {

class Profile {
public:
    // Profiles are keyed by their identity's slot rather than its user id, so that progress survives a lost
    // key.
    Profile(Database* database, u32 slot) : mDatabase(database), mSlot(slot) {}

    // File names are keys, never paths. Letter case and the kind of slash make no difference.
    bool WriteFile(std::string_view name, std::string_view bytes);
    std::optional<std::string> ReadFile(std::string_view name) const;
    std::optional<size_t> GetFileSize(std::string_view name) const;
    bool DeleteFile(std::string_view name);
    // From now on, replacing or deleting this file keeps what it holds today under the returned name.
    std::string KeepFile(std::string_view name);

    std::optional<std::map<std::string, f32>> GetStats() const;
    bool SetStats(const std::map<std::string, f32>& stats);
    bool ClearStats();

    bool HasAchievement(std::string_view name) const;
    bool SetAchievement(std::string_view name);
    bool ClearAchievements();

    // Friends are the users with whom this one has played.
    std::vector<User> GetFriends() const;
    bool AddFriend(const User& user);

    // Returns true if shared files are sent on to the server, which is the default.
    bool IsFileUploadEnabled() const;
    bool SetFileUploadEnabled(bool enabled);

private:
    bool MoveKeptFile(const std::string& key);

    Database* mDatabase;
    u32 mSlot;
    std::map<std::string, std::string> mKeptNames; // by the file's present name
};

} // namespace host::online
