#include "host/online/identity.h"

#include <sodium.h>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <cstring>

namespace host::online {

static_assert(sizeof(PublicKey) == crypto_kx_PUBLICKEYBYTES && crypto_kx_SECRETKEYBYTES == 32);

UserId GetUserIdOfKey(const PublicKey& key) {
    return HashToId({"user", {reinterpret_cast<const char*>(key.data()), key.size()}});
}

Identity::Identity() {
    if (sodium_init() < 0)
        std::abort(); // The system has no source of random numbers.
    crypto_kx_keypair(mPublicKey.data(), mSecretKey.data());
}

Identity::~Identity() {
    sodium_memzero(mSecretKey.data(), mSecretKey.size());
    if (mFile >= 0)
        close(mFile);
}

std::unique_ptr<Identity> Identity::Acquire(const std::filesystem::path& folder, const std::string& prefix,
                                            const Reporter& reporter, u32 maxSlots) {
    for (u32 slot = 1; slot <= maxSlots; ++slot) {
        const std::filesystem::path path = folder / (prefix + std::to_string(slot) + ".key");
        auto identity = std::make_unique<Identity>();
        identity->mSlot = slot;
        identity->mFile = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
        if (identity->mFile < 0) {
            reporter(path.string() + " cannot be opened: " + std::strerror(errno) + ".");
            return nullptr;
        }
        if (flock(identity->mFile, LOCK_EX | LOCK_NB) != 0)
            continue;
        if (identity->ReadOrCreateKey())
            return identity;
        reporter(path.string() +
                 " is damaged or cannot be written. Restore it from a backup, or move it away to "
                 "get a new identity.");
        return nullptr;
    }
    reporter("Every key file in " + folder.string() + " is in use by another running program.");
    return nullptr;
}

// The file holds the secret key, then the public key, which also shows whether the file is intact.
bool Identity::ReadOrCreateKey() {
    struct stat status = {};
    if (fstat(mFile, &status) != 0)
        return false;
    const iovec parts[] = {{mSecretKey.data(), mSecretKey.size()}, {mPublicKey.data(), mPublicKey.size()}};
    constexpr ssize_t cSize = sizeof mSecretKey + sizeof mPublicKey;
    if (status.st_size == 0)
        return writev(mFile, parts, 2) == cSize && fsync(mFile) == 0;

    PublicKey derived;
    return readv(mFile, parts, 2) == cSize &&
           crypto_scalarmult_base(derived.data(), mSecretKey.data()) == 0 && derived == mPublicKey;
}

} // namespace host::online
