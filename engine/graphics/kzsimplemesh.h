#pragma once

#include "engine/graphics/device/kzgraphicsdevicecontext.h"

// A triangle list with 16-bit indices.
class KZSimpleMesh {
public:
    // May be called on any thread. The data cannot be changed afterwards.
    void Initialize(u32 indexCount, const u16* indices, u32 vertexCount, u32 vertexStride,
                    const void* vertices);
    void Release();
    bool IsInitialized() const { return mVertices; }

    void Bind(KZGraphicsDeviceContext* context) const;
    // Call these after Bind, inside a pass of an effect.
    void Draw(KZGraphicsDeviceContext* context) const;
    void DrawInstanced(KZGraphicsDeviceContext* context, u32 instanceCount) const;

private:
    KZRef<KZGraphicsBuffer> mVertices;
    KZRef<KZGraphicsBuffer> mIndices;
};
