/*
 * Keeps a key pair in a numbered file and holds a lock on that file while the identity lives.
 * Acquire goes through the slots, LockFile opens or creates the file and locks it, and ReadKey
 * then replaces the pair made by the constructor with the stored one. LockFile and CreateFile
 * report failures through errno, so its value must survive the clean-up.
 */
#include "host/online/identity.h"

#include <sodium.h>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstring>
#include <thread>

namespace host::online {

using namespace std::chrono_literals;

constexpr ssize_t cFileSize = 64;
constexpr auto cPatience = 5s;

static_assert(sizeof(PublicKey) == crypto_kx_PUBLICKEYBYTES && crypto_kx_SECRETKEYBYTES == 32);

UserId GetUserIdOfKey(const PublicKey& key) {
    return HashToId({"user", {reinterpret_cast<const char*>(key.data()), key.size()}});
}

// This fresh pair is what CreateFile stores in a new file, and what remains in use if ReadKey
// rejects the file.
Identity::Identity() {
    if (sodium_init() < 0)
        std::abort(); // The system has no source of random numbers.
    crypto_kx_keypair(mPublicKey.data(), mSecretKey.data());
}

Identity::~Identity() {
    sodium_memzero(mSecretKey.data(), mSecretKey.size());
    // Closing the descriptor also releases the lock, so another program can take the slot.
    if (mFile >= 0)
        close(mFile);
}

std::unique_ptr<Identity> Identity::Acquire(const std::filesystem::path& folder, const std::string& prefix,
                                            const Reporter& reporter, u32 maxSlots,
                                            const KeepWaiting& keepWaiting) {
    std::error_code folderError;
    if (std::filesystem::create_directories(folder, folderError); folderError) {
        reporter(folder.string() + " cannot be created: " + folderError.message() + ".");
        return nullptr;
    }
    const auto mayWait = [&, start = std::chrono::steady_clock::now()] {
        const auto waited = std::chrono::steady_clock::now() - start;
        return waited < cPatience &&
               (!keepWaiting || keepWaiting("Another copy of the game is still running.", waited));
    };
    for (u32 slot = 1; slot <= maxSlots; ++slot) {
        auto identity = std::make_unique<Identity>();
        identity->mSlot = slot;
        identity->mPath = folder / (prefix + std::to_string(slot) + ".key");
        int error = identity->LockFile();
        // Only the first slot is tried again, every 20 ms, until five seconds have passed or the
        // callback declines. A later slot that is held is skipped at once.
        while (error == EWOULDBLOCK && slot == 1 && mayWait()) {
            std::this_thread::sleep_for(20ms);
            error = identity->LockFile();
        }
        if (error == EWOULDBLOCK)
            continue;
        if (error == 0) {
            // A file that was just created is read back too, so the identity counts as stored only
            // if the file proves intact.
            identity->mIsTemporary = !identity->ReadKey();
            return identity;
        }
        reporter(identity->mPath.string() + " cannot be opened: " + std::strerror(error) + ".");
        return nullptr;
    }
    reporter(maxSlots == 1
                 ? "Another server is running in " + folder.string() + "."
                 : "Every key file in " + folder.string() + " is in use by another running program.");
    return nullptr;
}

// Returns 0 or the error.
int Identity::LockFile() {
    // The descriptor is kept between attempts, so a retry only repeats the lock.
    if (mFile < 0)
        mFile = open(mPath.c_str(), O_RDWR | O_CLOEXEC);
    // CreateFile also succeeds if another program has made the file first. Both then open the same
    // file, and the lock decides who gets it.
    if (mFile < 0 && errno == ENOENT && CreateFile())
        mFile = open(mPath.c_str(), O_RDWR | O_CLOEXEC);
    return mFile >= 0 && flock(mFile, LOCK_EX | LOCK_NB) == 0 ? 0 : errno;
}

// The file holds the secret key, then the public key, which also shows whether the file is intact. It gets its name
// only once it is on the disk, so a crash never leaves half a key, and it never replaces one that another program has
// made meanwhile.
bool Identity::CreateFile() const {
    std::string temporary = mPath.string() + ".XXXXXX";
    // The temporary file is readable only by its owner, and lies in the same folder because
    // neither a link nor a rename can cross file systems.
    const int file = mkostemp(temporary.data(), O_CLOEXEC);
    if (file < 0)
        return false;
    std::string bytes(mSecretKey.begin(), mSecretKey.end());
    bytes.append(mPublicKey.begin(), mPublicKey.end());
    const bool isWritten = write(file, bytes.data(), bytes.size()) == cFileSize && fsync(file) == 0;
    sodium_memzero(bytes.data(), bytes.size());
    // Some file systems know no links.
    const bool isNamed =
        isWritten && (link(temporary.c_str(), mPath.c_str()) == 0 || errno == EEXIST ||
                      renameat2(AT_FDCWD, temporary.c_str(), AT_FDCWD, mPath.c_str(), RENAME_NOREPLACE) == 0);
    const int error = errno;
    close(file);
    // After a link, the key file keeps its own name and only the second one goes. After a rename,
    // there is nothing left to remove.
    unlink(temporary.c_str());
    // Syncing the folder puts the new name on the disk, as the earlier sync did only for the
    // contents.
    if (const int folder = open(mPath.parent_path().c_str(), O_RDONLY | O_CLOEXEC); folder >= 0) {
        fsync(folder);
        close(folder);
    }
    errno = error;
    return isNamed;
}

bool Identity::ReadKey() {
    PublicKey stored, derived;
    std::array<u8, 32> secret;
    u8 excess = 0;
    // The extra byte exposes a file that is too long: 65 bytes or more make readv return 65, not
    // 64.
    const iovec parts[] = {{secret.data(), secret.size()}, {stored.data(), stored.size()}, {&excess, 1}};
    if (readv(mFile, parts, 3) != cFileSize || crypto_scalarmult_base(derived.data(), secret.data()) != 0 ||
        derived != stored)
        return false;
    // The members change only after every check, so a damaged file leaves the constructor's pair
    // whole.
    mSecretKey = secret;
    mPublicKey = stored;
    sodium_memzero(secret.data(), secret.size());
    return true;
}

} // namespace host::online
