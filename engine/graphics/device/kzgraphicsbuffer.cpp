#include "engine/graphics/device/kzgraphicsbuffer.h"

#include "engine/graphics/device/kzgraphicsdevice.h"

using host::graphics::BufferKind;

KZGraphicsBuffer::~KZGraphicsBuffer() {
    KZ_ASSERT(!mIsMapped, "You're trying to delete a buffer that is still mapped! Unmap it first!");
}

bool KZGraphicsBuffer::Initialize(KZGraphicsBufferKind kind, u32 byteSize, u32 itemSize,
                                  const void* fixedData, const char* name) {
    KZ_ASSERT(!mBuffer, "The buffer %s is initialized a second time!", name ? name : "");
    mBuffer = nullptr;
    mKind = kind;
    mByteSize = kind == KZGraphicsBufferKind::Constant ? (byteSize + 15) & ~15u : byteSize;
    mItemSize = itemSize;
    mIsStatic = fixedData != nullptr;
    mpName = name;
    if (kind == KZGraphicsBufferKind::Index)
        KZ_ASSERT(itemSize == 2 || itemSize == 4, "Invalid item size for an index buffer: %d!", itemSize);
    host::graphics::Device* device = KZGraphicsDevice::GetHostDevice();
    if (!device)
        return false;
    if (kind == KZGraphicsBufferKind::Structured)
        KZ_ASSERT(gpGraphicsDevice->SupportsStructuredBuffers(),
                  "This device does not support structured buffers!");

    static constexpr BufferKind cKinds[] = {BufferKind::Vertex, BufferKind::Index, BufferKind::Constant,
                                            BufferKind::Structured};
    host::graphics::BufferDescription description;
    description.kind = cKinds[static_cast<u32>(kind)];
    description.size = mByteSize;
    description.isStatic = mIsStatic;
    // The size may have been rounded up, so pad the data to match.
    std::vector<u8> data;
    if (fixedData && byteSize != mByteSize) {
        data.assign(static_cast<const u8*>(fixedData), static_cast<const u8*>(fixedData) + byteSize);
        data.resize(mByteSize);
        fixedData = data.data();
    }
    mBuffer = device->CreateBuffer(description, fixedData);
    return KZ_ASSERT(mBuffer, "We failed to create a buffer! (%s, %d bytes)", name ? name : "", byteSize);
}

void* KZGraphicsBuffer::Map(KZGraphicsDeviceContext* context) {
    if (!KZ_ASSERT(!mIsStatic, "This buffer can not be mapped because it was created with static data!") ||
        !KZ_ASSERT(!mIsMapped, "This buffer is already mapped!") || !mBuffer)
        return nullptr;
    void* data = context->GetHostContext().Map(mBuffer);
    mIsMapped = KZ_ASSERT(data, "Failed to map a buffer! %s", mpName ? mpName : "");
    return data;
}

void KZGraphicsBuffer::Unmap(KZGraphicsDeviceContext* context) {
    if (!KZ_ASSERT(mIsMapped, "This buffer is not yet mapped!"))
        return;
    mIsMapped = false;
    context->GetHostContext().Unmap(mBuffer);
}

void KZGraphicsBuffer::Fill(KZGraphicsDeviceContext* context, const void* data, u32 byteCount) {
    if (!KZ_ASSERT(!mIsMapped, "Can't fill a mapped buffer!") ||
        !KZ_ASSERT(!mIsStatic, "This buffer can not be mapped because it was created with static data!") ||
        !KZ_ASSERT(byteCount <= mByteSize, "Can't fill %d bytes into a buffer of %d!", byteCount, mByteSize))
        return;
    if (KZ_ASSERT(mBuffer, "This buffer is not initialized!"))
        context->GetHostContext().Update(mBuffer, data, byteCount);
}
