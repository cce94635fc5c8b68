#pragma once

// A block of named constants that shaders read. Values are first written to memory here. A pass that uses the
// buffer uploads it, but only if it has changed. Effects share a buffer if they give it the same name and
// slot.

#include "engine/allocator/kzcontainers.h"
#include "engine/graphics/device/kzgraphicsbuffer.h"
#include "engine/utilities/kzcriticalsection.h"
#include "engine/utilities/kzstring.h"

class KZStream;

struct KZEffectConstant {
    KZString mName;
    u16 mSize = 0; // in bytes
    u16 mOffset = 0;
    u16 mThirdWord = 0xFFFF; // kept unchanged from the file
    u8 mType = 0xFF;         // 0 means bools, which take one byte in the file and 32 bits in the buffer

    bool operator==(const KZEffectConstant&) const = default;

    // Reads the constant and appends its default values, in the buffer's format, to `defaults`.
    bool Read(KZStream* stream, bool swap, KZArray<u8>* defaults);
};

class KZEffectConstantBuffer : public KZRefCounted {
public:
    // Guards KZEffect's registries, the layouts of the buffers in them, which loading an effect may change,
    // and the objects that passes create on first use. Copies belong to one device context and need no lock.
    static KZCriticalSection sLock;

    // Reads the part of the record that follows the name and slot. This replaces the layout and all values.
    bool Read(const KZString& name, u16 slot, KZStream* stream, bool swap);

    // Returns -1 if no constant has the name.
    i32 FindConstant(const char* name) const;
    // Asserts and returns null if the index is out of range.
    const KZEffectConstant* GetConstant(u32 index) const;
    u32 GetConstantCount() const { return static_cast<u32>(mConstants.size()); }

    void SetConstant(u32 index, const void* data, u32 byteCount);

    // Uploads the buffer if it has changed, and binds it.
    void Apply(KZGraphicsDeviceContext* context);
    // Forces an upload at the next Apply.
    void MarkDirty() { mIsDirty = true; }

    // Creates a buffer with the same layout and values, for one device context to use.
    KZEffectConstantBuffer* Clone() const;
    bool IsCopyOf(const KZEffectConstantBuffer& original) const { return mVersion == original.mVersion; }

    const KZString& GetName() const { return mName; }
    u16 GetSlot() const { return mSlot; }
    const u8* GetValues() const { return mValues.data(); }
    u32 GetSize() const { return static_cast<u32>(mValues.size()); }

private:
    KZString mName;
    u16 mSlot = 0xFFFF;
    std::atomic<u32> mVersion{0}; // incremented when a later effect changes the layout or defaults
    KZArray<KZEffectConstant> mConstants;
    KZArray<u8, KZAllocationCategory::Graphics> mValues; // what the shaders will see
    bool mIsDirty = false;
    KZRef<KZGraphicsBuffer> mBuffer;
};
