#pragma once

// The identity of a user or a server, which is a key pair in a file that only its owner can read. The user id
// is a hash of the public key, so nobody can use an id without its secret key.

#include "host/online/database.h"
#include "host/online/protocol.h"

#include <array>

namespace host::online {

using PublicKey = std::array<u8, 32>;

UserId GetUserIdOfKey(const PublicKey& key);

class Identity {
public:
    // Takes the first key file of the folder that no running program holds ("profile1.key", "profile2.key" and
    // so on), creating it and the folder if necessary. Two copies of the game on one machine are therefore two
    // users. The first file is worth waiting for, because an earlier copy may still be ending. Returns null after
    // reporting the reason. A damaged file is left as it is, and the identity is then a temporary one, which the
    // caller reports.
    static std::unique_ptr<Identity> Acquire(const std::filesystem::path& folder, const std::string& prefix,
                                             const Reporter& reporter, u32 maxSlots = 64,
                                             const KeepWaiting& keepWaiting = {});
    // Creates a new identity that is not stored.
    Identity();
    Identity(const Identity&) = delete;
    ~Identity();

    // Returns the number in the key file's name.
    u32 GetSlot() const { return mSlot; }
    const std::filesystem::path& GetPath() const { return mPath; }
    UserId GetUserId() const { return GetUserIdOfKey(mPublicKey); }
    bool IsTemporary() const { return mIsTemporary; }

private:
    friend class Session;

    bool CreateFile() const;
    int LockFile();
    bool ReadKey();

    PublicKey mPublicKey{};
    std::array<u8, 32> mSecretKey{};
    u32 mSlot = 0;
    std::filesystem::path mPath;
    int mFile = -1; // locked for as long as the identity lives
    bool mIsTemporary = true;
};

} // namespace host::online
