#include "engine/fileio/kzstream.h"

#include "engine/fileio/kzfile.h"
#include "engine/math/kzdigest.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>
#include <string>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr u64 cFirstFileBuffer = 16 * 1024;

u8* AllocateBytes(u64 size, KZAllocationCategory category) {
    return static_cast<u8*>(gpAllocTopLevel->Allocate(size, static_cast<u32>(category), __FILE__, __LINE__));
}

// Most names exist as written, so the case-insensitive search is only a fallback.
int OpenForReading(const KZFileName& fileName) {
    std::string path(fileName.GetView());
    std::replace(path.begin(), path.end(), '\\', '/');
    constexpr int cFlags =
        O_RDONLY | O_CLOEXEC | O_NONBLOCK; // opening a named pipe must not wait for a writer
    const int file = open(path.c_str(), cFlags);
    return file >= 0 ? file : open(KZFile::GetNativeName(fileName).c_str(), cFlags);
}

bool ReadAll(int file, u8* data, u64 size) {
    while (size > 0) {
        const ssize_t count = read(file, data, size);
        if (count <= 0)
            return false;
        data += count;
        size -= static_cast<u64>(count);
    }
    return true;
}

bool WriteAll(int file, const u8* data, u64 size, u64 offset) {
    while (size > 0) {
        const ssize_t count = pwrite(file, data, size, static_cast<off_t>(offset));
        if (count <= 0)
            return false;
        data += count;
        size -= static_cast<u64>(count);
        offset += static_cast<u64>(count);
    }
    return true;
}

} // namespace

// A file that is being written. It has a temporary name next to its target until Close renames it.
struct KZStream::OutputFile {
    int mFile = -1;
    std::string mTarget;
    std::string mPart;
    u64 mFlushed = 0; // the number of leading bytes that match the buffer
    bool mFailed = false;

    ~OutputFile() {
        if (mFile >= 0) {
            close(mFile);
            unlink(mPart.c_str());
        }
    }
};

KZStream::KZStream() = default;

KZStream::~KZStream() {
    FreeBuffer();
}

KZStream* KZStream::Create() {
    return static_cast<KZStream*>(CreateSerializableByTypeHash(cTypeHash));
}

KZStream* KZStream::CreateChildStream(KZStream* parent, u64 offset, u64 size) {
    if (!parent || size > parent->mReadEnd || offset > parent->mReadEnd - size)
        return nullptr;
    KZStream* child = Create();
    if (!child)
        return nullptr;
    child->AttachBuffer(parent->mpBuffer + offset, size);
    child->mpParent = parent;
    parent->AddRef();
    return child;
}

bool KZStream::Open(const KZFileName& fileName, bool writing) {
    if (!writing)
        return OpenAndReadAll(fileName);

    FreeBuffer();
    auto output = std::make_unique<OutputFile>();
    output->mTarget = KZFile::GetNativeName(fileName);
    output->mPart = output->mTarget + "." + std::to_string(getpid()) + ".part";
    output->mFile = open(output->mPart.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (output->mFile < 0) {
        KZLogPrintf(KZLogCategory::FileIO, KZLogLevel::Error,
                    "KZStream: Failed to open the file for writing: %s", fileName.GetUtf8Ptr());
        return false;
    }
    mpOutput = std::move(output);
    mIsFile = true;
    return true;
}

bool KZStream::OpenAndReadAll(const KZFileName& fileName, KZAllocationCategory category) {
    FreeBuffer();
    const int file = OpenForReading(fileName);
    struct stat status;
    bool ok = file >= 0 && fstat(file, &status) == 0 && S_ISREG(status.st_mode);
    if (ok) {
        const u64 size = static_cast<u64>(status.st_size);
        u8* buffer = AllocateBytes(std::max<u64>(size, 1), category);
        ok = buffer && ReadAll(file, buffer, size);
        if (ok)
            Adopt(buffer, size, category);
        else
            gpAllocTopLevel->Free(buffer, static_cast<u32>(category), __FILE__, __LINE__);
    }
    if (file >= 0)
        close(file);
    if (!ok) {
        KZLogPrintf(KZLogCategory::FileIO, KZLogLevel::Error,
                    "KZStream: Failed to open the file for reading: %s", fileName.GetUtf8Ptr());
        return false;
    }
    mWriteEnd = 0;
    mIsFile = true;
    return true;
}

bool KZStream::AllocateBuffer(u64 size, KZAllocationCategory category) {
    if (mIsFile || mpBuffer || size == 0)
        return false;
    u8* buffer = AllocateBytes(size, category);
    if (!buffer)
        return false;
    Adopt(buffer, size, category);
    return true;
}

void KZStream::OpenGrowingBuffer() {
    FreeBuffer();
    mIsGrowing = true;
}

void KZStream::AttachBuffer(const void* data, u64 size) {
    FreeBuffer();
    mpBuffer = static_cast<u8*>(const_cast<void*>(data)); // never written: mWriteEnd stays 0
    mSize = mReadEnd = size;
}

void KZStream::FreeBuffer() {
    mpOutput.reset();
    if (mOwnsBuffer)
        gpAllocTopLevel->Free(mpBuffer, static_cast<u32>(mCategory), __FILE__, __LINE__);
    if (mpParent)
        mpParent->Release();
    mpParent = nullptr;
    mpBuffer = nullptr;
    mPosition = mSize = mReadEnd = mWriteEnd = 0;
    mOwnsBuffer = mIsFile = mIsGrowing = false;
}

void KZStream::Adopt(u8* buffer, u64 size, KZAllocationCategory category) {
    mpBuffer = buffer;
    mSize = mReadEnd = mWriteEnd = size;
    mCategory = category;
    mOwnsBuffer = true;
}

// Makes room for `count` bytes at the position. Only output files and growing buffers can grow.
bool KZStream::Grow(u64 count) {
    if ((!mpOutput && !mIsGrowing) || count > ~u64(0) / 4 - mPosition)
        return false;
    const u64 capacity = std::max({mWriteEnd * 2, mPosition + count, cFirstFileBuffer});
    u8* buffer = AllocateBytes(capacity, KZAllocationCategory::KZStream);
    if (!buffer) {
        if (mpOutput)
            mpOutput->mFailed = true;
        return false;
    }
    if (mpBuffer) {
        std::memcpy(buffer, mpBuffer, GetSize());
        gpAllocTopLevel->Free(mpBuffer, static_cast<u32>(mCategory), __FILE__, __LINE__);
    }
    mpBuffer = buffer;
    mWriteEnd = capacity;
    mCategory = KZAllocationCategory::KZStream;
    mOwnsBuffer = true;
    return true;
}

bool KZStream::SerializeBytes(void* data, u64 count, bool isWriting, bool swap) {
    if (!swap)
        return isWriting ? Write(data, count) : Read(data, count);
    if (!isWriting) {
        if (!Read(data, count))
            return false;
        std::reverse(static_cast<u8*>(data), static_cast<u8*>(data) + count);
        return true;
    }
    if (!Write(data, count))
        return false;
    std::reverse(mpBuffer + mPosition - count, mpBuffer + mPosition);
    return true;
}

bool KZStream::Append(const KZStream& source) {
    return Write(source.mpBuffer, source.GetSize());
}

bool KZStream::SetPosition(u64 position) {
    if (position > GetSize())
        return false;
    mSize = GetSize();
    mPosition = position;
    if (mpOutput)
        mpOutput->mFlushed = std::min(mpOutput->mFlushed, position);
    return true;
}

bool KZStream::Skip(i64 count) {
    if (count < 0)
        return SetPosition(mPosition - std::min(mPosition, u64(0) - static_cast<u64>(count)));
    return static_cast<u64>(count) <= GetBytesLeft() && SetPosition(mPosition + static_cast<u64>(count));
}

bool KZStream::Flush() {
    if (!mpOutput)
        return false;
    OutputFile& output = *mpOutput;
    if (!WriteAll(output.mFile, mpBuffer + output.mFlushed, GetSize() - output.mFlushed, output.mFlushed))
        output.mFailed = true;
    else
        output.mFlushed = mPosition; // the next write goes there
    return !output.mFailed;
}

bool KZStream::Close() {
    if (!mIsFile)
        return false;
    mIsFile = false;
    if (!mpOutput)
        return true;

    bool ok = Flush();
    OutputFile& output = *mpOutput;
    ok = ok && fsync(output.mFile) == 0; // or a power cut could leave the new name on an empty file
    ok = close(output.mFile) == 0 && ok;
    output.mFile = -1;
    ok = ok && rename(output.mPart.c_str(), output.mTarget.c_str()) == 0;
    if (!ok)
        unlink(output.mPart.c_str());
    mpOutput.reset();
    mSize = mReadEnd = GetSize();
    mWriteEnd = 0;
    return ok;
}

void KZStream::AddRef() {
    ++mRefCount;
}

void KZStream::Release() {
    const i32 count = --mRefCount;
    KZ_ASSERT(count >= 0, "Invalid ref count ( %d )", count);
    if (count == 0)
        DestroySerializableObject(this);
}

bool KZStream::VerifyTrailingDigest() const {
    if (mReadEnd < cDigestSize)
        return false;
    u8 digest[cDigestSize];
    ComputeSHA1(mpBuffer, mReadEnd - cDigestSize, digest);
    return std::memcmp(digest, mpBuffer + mReadEnd - cDigestSize, cDigestSize) == 0;
}

bool KZStream::AppendDigest() {
    u8 digest[cDigestSize];
    ComputeSHA1(mpBuffer, mPosition, digest);
    return Write(digest, cDigestSize);
}

bool KZEndianSwap(u64 count, void* data) {
    if (count > 1 && count != 2 && count != 4 && count != 8)
        return false;
    std::reverse(static_cast<u8*>(data), static_cast<u8*>(data) + count);
    return true;
}
