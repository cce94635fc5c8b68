#include "engine/graphics/kzsimplemesh.h"

#include "engine/graphics/device/kzgraphicsdevice.h"

void KZSimpleMesh::Initialize(u32 indexCount, const u16* indices, u32 vertexCount, u32 vertexStride,
                              const void* vertices) {
    mVertices = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    mVertices->Initialize(KZGraphicsBufferKind::Vertex, vertexCount * vertexStride, vertexStride, vertices);
    mIndices = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    mIndices->Initialize(KZGraphicsBufferKind::Index, indexCount * sizeof(u16), sizeof(u16), indices);
}

void KZSimpleMesh::Release() {
    mVertices = nullptr;
    mIndices = nullptr;
}

void KZSimpleMesh::Bind(KZGraphicsDeviceContext* context) const {
    context->SetIndexBuffer(mIndices);
    context->SetVertexBuffer(mVertices, 0);
}

void KZSimpleMesh::Draw(KZGraphicsDeviceContext* context) const {
    context->SetPrimitiveType(KZPrimitiveType::TriangleList);
    context->DrawIndexed(mIndices->GetItemCount(), 0);
}

void KZSimpleMesh::DrawInstanced(KZGraphicsDeviceContext* context, u32 instanceCount) const {
    context->SetPrimitiveType(KZPrimitiveType::TriangleList);
    context->DrawIndexedInstanced(mIndices->GetItemCount(), instanceCount, 0);
}
