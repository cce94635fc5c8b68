/*
 * Loads a shader constant buffer's layout and default values from an effect, and keeps the current
 * values in memory until a draw needs them. Read fills the list of constants and one block of
 * bytes, SetConstant writes into that block and marks it dirty, and Apply uploads a dirty block
 * and binds it. Clone gives a device context values of its own, and the version tells whether such
 * a copy is out of date.
 */
#include "engine/graphics/effectsframework/kzeffectconstantbuffer.h"

#include "engine/fileio/kzstream.h"
#include "engine/graphics/device/kzgraphicsdevice.h"

#include <algorithm>
#include <cstring>

KZCriticalSection KZEffectConstantBuffer::sLock("KZEffect");

bool KZEffectConstant::Read(KZStream* stream, bool swap, KZArray<u8>* defaults) {
    constexpr u8 cBool = 0;
    constexpr u32 cMaxBools = 8;
    if (!stream->ReadString(&mName, swap) || !stream->ReadU16(&mSize, swap) ||
        !stream->ReadU16(&mOffset, swap) || !stream->ReadU16(&mThirdWord, swap) || !stream->ReadU8(&mType))
        return false;
    // Every value takes 4 bytes in the buffer, so a size of 16 means 4 values: 16 bytes in the
    // file, or only 4 if they are bools.
    const u32 count = mSize / 4;
    const std::size_t begin = defaults->size();
    defaults->resize(begin + mSize);
    // Taken after the resize, which may move the array's memory.
    u8* values = defaults->data() + begin;
    if (mType == cBool) {
        u8 bools[cMaxBools]; // A file of the other byte order holds them in reverse, and only 1, 2, 4 or 8.
        if (!KZ_ASSERT(count <= cMaxBools, "Increase Max Bool array size") || !stream->Read(bools, count) ||
            (swap && !KZEndianSwap(count, bools)))
            return false;
        // Only the first of each 4 bytes is written, so the other three must already be zero from
        // the resize.
        for (u32 i = 0; i < count; ++i)
            values[i * 4] = bools[i];
        return true;
    }
    for (u32 i = 0; i < count; ++i)
        if (!stream->SerializeBytes(values + i * 4, 4, false, swap))
            return false;
    return true;
}

bool KZEffectConstantBuffer::Read(const KZString& name, u16 slot, KZStream* stream, bool swap) {
    mName = name;
    mSlot = slot;
    u16 count = 0;
    if (!stream->ReadU16(&count, swap))
        return false;
    KZArray<KZEffectConstant> constants(count);
    KZArray<u8> defaults; // the defaults of all constants, in order
    for (KZEffectConstant& constant : constants)
        if (!constant.Read(stream, swap, &defaults))
            return false;

    // The last constant decides the size: offset 16 and size 16 give 32 bytes.
    const u32 size = count ? constants.back().mOffset + constants.back().mSize : 0;
    KZArray<u8, KZAllocationCategory::Graphics> values(size);
    const u8* source = defaults.data();
    for (const KZEffectConstant& constant : constants) {
        // The defaults are packed, but the offsets may leave gaps: after a constant of 12 bytes at
        // offset 0, the next may start at 16 here but starts at 12 in source. A constant that
        // doesn't fit is left out, yet source must still move past it.
        if (constant.mOffset + constant.mSize <= size)
            std::copy_n(source, constant.mSize, values.data() + constant.mOffset);
        source += constant.mSize;
    }
    // Reading an identical record keeps the version, so existing clones still pass IsCopyOf.
    if (constants != mConstants || values != mValues) {
        mConstants = std::move(constants);
        mValues = std::move(values);
        ++mVersion;
    }
    return true;
}

i32 KZEffectConstantBuffer::FindConstant(const char* name) const {
    for (u32 i = 0; i < mConstants.size(); ++i)
        if (mConstants[i].mName.GetView() == name)
            return static_cast<i32>(i);
    return -1;
}

const KZEffectConstant* KZEffectConstantBuffer::GetConstant(u32 index) const {
    return KZ_ASSERT(index < mConstants.size(), "Invalid index!") ? &mConstants[index] : nullptr;
}

// A value that is too large is refused whole, not cut short. A smaller one leaves the rest of the
// constant as it was.
void KZEffectConstantBuffer::SetConstant(u32 index, const void* data, u32 byteCount) {
    const KZEffectConstant* constant = GetConstant(index);
    if (!constant ||
        !KZ_ASSERT(byteCount <= constant->mSize,
                   "Tried to set a constant to a larger value than it can hold! (%d > %d) in %s", byteCount,
                   constant->mSize, mName.GetUtf8Ptr()) ||
        !KZ_ASSERT(constant->mOffset + byteCount <= GetSize(),
                   "Tried to set a constant that would overflow our buffer! (%d > %d) in %s",
                   constant->mOffset + byteCount, GetSize(), mName.GetUtf8Ptr()))
        return;
    u8* target = mValues.data() + constant->mOffset;
    if (std::memcmp(target, data, byteCount) == 0)
        return;
    std::memcpy(target, data, byteCount);
    mIsDirty = true;
}

void KZEffectConstantBuffer::Apply(KZGraphicsDeviceContext* context) {
    if (mValues.empty())
        return;
    if (!mBuffer) {
        mBuffer = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
        mBuffer->Initialize(KZGraphicsBufferKind::Constant, GetSize(), 0, nullptr, mName.GetUtf8Ptr());
        // The buffer was created without data, so it must be filled even if no value has been set
        // since.
        mIsDirty = true;
    }
    if (mIsDirty) {
        mBuffer->Fill(context, mValues.data(), GetSize());
        mIsDirty = false;
    }
    context->SetConstantBuffer(mBuffer, mSlot);
}

KZEffectConstantBuffer* KZEffectConstantBuffer::Clone() const {
    // Read doesn't take this lock itself, so its caller must hold it if another thread may be
    // cloning the buffer.
    KZScopedLock lock(sLock);
    auto* clone = new KZEffectConstantBuffer;
    clone->mName = mName;
    clone->mSlot = mSlot;
    clone->mConstants = mConstants;
    clone->mValues = mValues;
    clone->mVersion = mVersion.load();
    clone->mIsDirty = true;
    return clone;
}
