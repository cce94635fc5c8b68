#pragma once

// A sequence of bytes with a position. It is a file being read, a file being written, or a memory buffer that
// can be both read and written. A file that is read is loaded into the buffer as a whole. A stream is not
// thread-safe, except for its reference count.
//
// A written file replaces the old one atomically in Close, and only if every write succeeded. A stream that
// is destroyed without Close discards what it wrote and leaves the old file unchanged. So call Close only if
// the save succeeded:
//     KZStream stream;
//     if (stream.Open(fileName, true) && record.Serialize(&context, &stream, true))
//         stream.Close();

#include "engine/allocator/kzalloctoplevel.h"
#include "engine/fileio/kzfilename.h"
#include "engine/fileio/kzserializable.h"

#include <atomic>
#include <cstring>
#include <memory>

class KZStream : public KZTypedClass {
public:
    KZStream();
    ~KZStream() override;
    KZStream(const KZStream&) = delete;
    KZStream& operator=(const KZStream&) = delete;

    // Creates an empty stream through the object manager. Its lifetime is managed with AddRef and Release.
    static KZStream* Create();

    // Creates a read-only stream over part of the parent's buffer, and keeps the parent alive. Returns null
    // if the range is out of bounds.
    static KZStream* CreateChildStream(KZStream* parent, u64 offset, u64 size);

    bool Open(const KZFileName& fileName, bool writing);
    bool OpenAndReadAll(const KZFileName& fileName,
                        KZAllocationCategory category = KZAllocationCategory::KZStream);

    // Allocates a fixed-size buffer for reading and writing. Returns false if the stream is in use or the
    // size is 0.
    bool AllocateBuffer(u64 size, KZAllocationCategory category = KZAllocationCategory::KZStream);

    // Opens a write-only buffer that grows as needed.
    void OpenGrowingBuffer();

    // Reads from memory that the caller continues to own.
    void AttachBuffer(const void* data, u64 size);
    void FreeBuffer();

    // These move the position only on success. They fail when reading past the end, when writing past a fixed
    // size, and when the stream is not open for that direction. `swap` reverses the byte order.
    bool Read(void* target, u64 count) {
        if (count > mReadEnd || mPosition > mReadEnd - count)
            return false;
        if (count)
            std::memcpy(target, mpBuffer + mPosition, count);
        mPosition += count;
        return true;
    }
    bool Write(const void* source, u64 count) {
        if ((count > mWriteEnd || mPosition > mWriteEnd - count) && !Grow(count))
            return false;
        if (count)
            std::memcpy(mpBuffer + mPosition, source, count);
        mPosition += count;
        return true;
    }
    bool SerializeBytes(void* data, u64 count, bool isWriting, bool swap = false);

    bool ReadU8(u8* value) { return Read(value, sizeof *value); }
    bool ReadU16(u16* value, bool swap = false) { return SerializeBytes(value, sizeof *value, false, swap); }
    bool ReadU32(u32* value, bool swap = false) { return SerializeBytes(value, sizeof *value, false, swap); }
    bool ReadU64(u64* value, bool swap = false) { return SerializeBytes(value, sizeof *value, false, swap); }
    bool ReadString(KZString* value, bool swap = false) { return value->Serialize(this, false, swap); }

    // Writes all of the source's bytes, wherever its position is.
    bool Append(const KZStream& source);

    // The position counts from the first byte, and moving backwards stops there. Moving past the end fails
    // and leaves the position unchanged.
    u64 GetPosition() const { return mPosition; }
    bool SetPosition(u64 position);
    bool Skip(i64 count);

    // GetSize returns the size of the buffer. The data written to a memory stream extends only to the
    // position.
    u8* GetBuffer() const { return mpBuffer; }
    u64 GetSize() const { return mPosition > mSize ? mPosition : mSize; }
    u64 GetBytesLeft() const { return GetSize() - mPosition; }

    // Writes the pending bytes to the temporary file. The target file is not replaced until Close.
    bool Flush();

    // Closes the file, but the buffer stays readable. Returns false if a write failed or the stream is not a
    // file.
    bool Close();

    void AddRef();
    void Release();

    // VerifyTrailingDigest checks that the last 20 bytes are the digest of everything before them.
    // AppendDigest writes that digest.
    bool VerifyTrailingDigest() const;
    bool AppendDigest();

private:
    struct OutputFile;

    void Adopt(u8* buffer, u64 size, KZAllocationCategory category);
    bool Grow(u64 count);

    u8* mpBuffer = nullptr;
    u64 mPosition = 0;
    u64 mSize = 0;
    u64 mReadEnd = 0;  // 0 for a file being written
    u64 mWriteEnd = 0; // 0 if read-only; for a file, the buffer's capacity
    std::unique_ptr<OutputFile> mpOutput;
    KZStream* mpParent = nullptr;
    std::atomic<i32> mRefCount{0};
    KZAllocationCategory mCategory = KZAllocationCategory::KZStream;
    bool mOwnsBuffer = false;
    bool mIsFile = false;
    bool mIsGrowing = false;

    KZ_CLASS(KZStream, KZTypedClass)
};

// Reverses 2, 4 or 8 bytes in place, and does nothing for 0 or 1. Returns false for any other count.
bool KZEndianSwap(u64 count, void* data);
