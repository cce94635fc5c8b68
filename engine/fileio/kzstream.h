#pragma once

// A run of bytes with a position: a file being read, a file being written, or memory, which serves both
// directions. A file that is read lies whole in the buffer. Used by one thread at a time; only the reference
// count is atomic.
//
// A written file takes its place in Close, whole, and only when every write succeeded. A stream that dies
// without Close drops what it wrote and leaves the old file as it was. So a save calls Close exactly when it
// succeeded:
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

    // A new empty stream of the object manager, owned through AddRef and Release.
    static KZStream* Create();

    // A read-only stream over part of the parent's buffer, which it keeps alive; null for a range outside it.
    static KZStream* CreateChildStream(KZStream* parent, u64 offset, u64 size);

    bool Open(const KZFileName& fileName, bool writing);
    bool OpenAndReadAll(const KZFileName& fileName,
                        KZAllocationCategory category = KZAllocationCategory::KZStream);

    // Memory of a fixed size, to write into and read from. False when the stream is in use or the size is 0.
    bool AllocateBuffer(u64 size, KZAllocationCategory category = KZAllocationCategory::KZStream);

    // Memory to write into only, which grows with what is written.
    void OpenGrowingBuffer();

    // Read-only memory that stays the caller's.
    void AttachBuffer(const void* data, u64 size);
    void FreeBuffer();

    // Each moves the position only when it succeeds: reading past the end, writing past a fixed size, and the
    // direction that the stream does not serve all fail. With swap the bytes are reversed.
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

    // Counted from the first byte. Moving back stops there; moving past the size fails and changes nothing.
    u64 GetPosition() const { return mPosition; }
    bool SetPosition(u64 position);
    bool Skip(i64 count);

    // The size is the buffer's: what was written into memory reaches from its start to the position.
    u8* GetBuffer() const { return mpBuffer; }
    u64 GetSize() const { return mPosition > mSize ? mPosition : mSize; }
    u64 GetBytesLeft() const { return GetSize() - mPosition; }

    // Hands a written file's bytes to the operating system, still beside the target.
    bool Flush();

    // Ends the file, the buffer stays readable. True for a file unless a write failed, false for memory.
    bool Close();

    void AddRef();
    void Release();

    // Whether the last 20 bytes are the digest of all before them, and the writer's side of it.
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
    u64 mWriteEnd = 0; // 0 for what is only read, the buffer's capacity for a file
    std::unique_ptr<OutputFile> mpOutput;
    KZStream* mpParent = nullptr;
    std::atomic<i32> mRefCount{0};
    KZAllocationCategory mCategory = KZAllocationCategory::KZStream;
    bool mOwnsBuffer = false;
    bool mIsFile = false;
    bool mIsGrowing = false;

    KZ_CLASS(KZStream, KZTypedClass)
};

// Reverses 2, 4 or 8 bytes in place; 0 and 1 need nothing. False for any other count.
bool KZEndianSwap(u64 count, void* data);
