#pragma once

// A block of named constants that shaders read. Values are written into memory here; a pass that uses the
// buffer uploads it, and only when a byte has changed. Effects that name a buffer alike, on the same slot,
// share it.

#include "engine/allocator/kzcontainers.h"
#include "engine/graphics/device/kzgraphicsbuffer.h"
#include "engine/utilities/kzcriticalsection.h"
#include "engine/utilities/kzstring.h"

class KZStream;

struct KZEffectConstant {
    KZString mName;
    u16 mSize = 0; // in bytes
    u16 mOffset = 0;
    u16 mThirdWord = 0xFFFF; // kept as the file gives it
    u8 mType = 0xFF;         // 0 holds bools, stored in the file as bytes and in the buffer as 32 bits

    bool operator==(const KZEffectConstant&) const = default;

    // Appends the default values, as the buffer holds them, to the block given.
    bool Read(KZStream* stream, bool swap, KZArray<u8>* defaults);
};

class KZEffectConstantBuffer : public KZRefCounted {
public:
    // Guards the registries of KZEffect and the layout of the buffers in them, which any effect that loads
    // may change, and what passes make on first use. Copies belong to their device context and need none.
    static KZCriticalSection sLock;

    // The record after its name and slot. The layout and all values become those of the file.
    bool Read(const KZString& name, u16 slot, KZStream* stream, bool swap);

    // -1 when there is none of that name.
    i32 FindConstant(const char* name) const;
    // Null, after an assertion, for an index out of range.
    const KZEffectConstant* GetConstant(u32 index) const;
    u32 GetConstantCount() const { return static_cast<u32>(mConstants.size()); }

    void SetConstant(u32 index, const void* data, u32 byteCount);

    // Uploads what changed and binds the buffer.
    void Apply(KZGraphicsDeviceContext* context);
    // Uploads again at the next Apply, whatever the device holds.
    void MarkDirty() { mIsDirty = true; }

    // A buffer with the same layout and values, for a device context of its own.
    KZEffectConstantBuffer* Clone() const;
    bool IsCopyOf(const KZEffectConstantBuffer& original) const { return mVersion == original.mVersion; }

    const KZString& GetName() const { return mName; }
    u16 GetSlot() const { return mSlot; }
    const u8* GetValues() const { return mValues.data(); }
    u32 GetSize() const { return static_cast<u32>(mValues.size()); }

private:
    KZString mName;
    u16 mSlot = 0xFFFF;
    std::atomic<u32> mVersion{0}; // raised when a later effect gives the buffer another layout or defaults
    KZArray<KZEffectConstant> mConstants;
    KZArray<u8, KZAllocationCategory::Graphics> mValues; // what the shaders will see
    bool mIsDirty = false;
    KZRef<KZGraphicsBuffer> mBuffer;
};
