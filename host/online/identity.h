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
    // so on), creating it if necessary. Two copies of the game on one machine are therefore two users. Returns
    // null after reporting the reason.
    static std::unique_ptr<Identity> Acquire(const std::filesystem::path& folder, const std::string& prefix,
                                             const Reporter& reporter, u32 maxSlots = 64);
    // Creates a new identity that is not stored.
    Identity();
    Identity(const Identity&) = delete;
    ~Identity();

    // Returns the number in the key file's name.
    u32 GetSlot() const { return mSlot; }
    UserId GetUserId() const { return GetUserIdOfKey(mPublicKey); }

private:
    friend class Session;

    bool ReadOrCreateKey();

    PublicKey mPublicKey{};
    std::array<u8, 32> mSecretKey{};
    u32 mSlot = 0;
    int mFile = -1; // locked for as long as the identity lives
};

} // namespace host::online
