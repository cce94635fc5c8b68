#pragma once

#include "engine/graphics/device/kzgraphicsdevicecontext.h"

// Vertices and 16-bit indices that are drawn as one list of triangles.
class KZSimpleMesh {
public:
    // Any thread. The data never changes.
    void Initialize(u32 indexCount, const u16* indices, u32 vertexCount, u32 vertexStride,
                    const void* vertices);
    void Release();
    bool IsInitialized() const { return mVertices; }

    void Bind(KZGraphicsDeviceContext* context) const;
    // Once bound, and within a pass of an effect.
    void Draw(KZGraphicsDeviceContext* context) const;
    void DrawInstanced(KZGraphicsDeviceContext* context, u32 instanceCount) const;

private:
    KZRef<KZGraphicsBuffer> mVertices;
    KZRef<KZGraphicsBuffer> mIndices;
};
