#pragma once

// A vertex, index, constant or structured buffer. It is either filled once with fixed data or rewritten
// through a device context as often as needed.

#include "engine/utilities/kztypes.h"
#include "engine/graphics/device/kzrefcounted.h"
#include "host/graphics/resources.h"

class KZGraphicsDeviceContext;

enum class KZGraphicsBufferKind : u32 { Vertex, Index, Constant, Structured };

class KZGraphicsBuffer : public KZRefCounted {
public:
    ~KZGraphicsBuffer() override;

    // May be called on any thread. `itemSize` is the stride for vertices and structures, and 2 or 4 for
    // indices. A buffer with fixed data is immutable, and any other is written with Map or Fill. The name is
    // not copied.
    bool Initialize(KZGraphicsBufferKind kind, u32 byteSize, u32 itemSize, const void* fixedData = nullptr,
                    const char* name = nullptr);

    // Discards the old contents, so write the whole buffer before Unmap. Returns null if the buffer cannot be
    // mapped.
    void* Map(KZGraphicsDeviceContext* context);
    void Unmap(KZGraphicsDeviceContext* context);
    void Fill(KZGraphicsDeviceContext* context, const void* data, u32 byteCount);

    KZGraphicsBufferKind GetKind() const { return mKind; }
    u32 GetByteSize() const { return mByteSize; }
    u32 GetItemSize() const { return mItemSize; }
    u32 GetItemCount() const { return mItemSize ? mByteSize / mItemSize : 0; }
    bool IsStatic() const { return mIsStatic; }
    const char* GetName() const { return mpName; }

    const host::graphics::BufferRef& GetHostBuffer() const { return mBuffer; }

private:
    KZGraphicsBufferKind mKind = KZGraphicsBufferKind::Vertex;
    u32 mByteSize = 0;
    u32 mItemSize = 0;
    bool mIsStatic = false;
    bool mIsMapped = false;
    const char* mpName = nullptr;
    host::graphics::BufferRef mBuffer;
};
