#pragma once

// One mesh of a model file, with its vertex and index buffers on the graphics device. It never changes after
// Initialize, so any thread may read it.

#include "engine/graphics/device/kzgraphicsbuffer.h"
#include "engine/graphics/kzmeshbase.h"
#include "host/models/models.h"

class KZGrannyMesh : public KZMeshBase {
public:
    // Indices into the standard vertex declarations.
    static constexpr u32 cRigidLayout = 10;
    static constexpr u32 cSkinnedLayout = 12;

    KZGrannyMesh() = default;
    KZGrannyMesh(const KZGrannyMesh&) = delete;
    ~KZGrannyMesh() override;

    // Takes ownership of the binding. The buffers stay null in a program without a graphics device.
    using KZMeshBase::Initialize;
    void Initialize(const host::models::GrannyMesh* mesh, host::models::GrannyMeshBinding* binding,
                    const char* fileName);

    const host::models::GrannyMesh* GetGrannyMesh() const { return mpMesh; }
    const host::models::GrannyMeshBinding* GetBinding() const { return mpBinding; }
    u32 GetVertexLayoutId() const { return mVertexLayoutId; }
    bool IsSkinned() const { return mVertexLayoutId == cSkinnedLayout; }
    KZGraphicsBuffer* GetVertexBuffer() const { return mVertexBuffer; }
    KZGraphicsBuffer* GetIndexBuffer() const { return mIndexBuffer; }

private:
    const host::models::GrannyMesh* mpMesh = nullptr;
    host::models::GrannyMeshBinding* mpBinding = nullptr;
    u32 mVertexLayoutId = cRigidLayout;
    KZRef<KZGraphicsBuffer> mVertexBuffer;
    KZRef<KZGraphicsBuffer> mIndexBuffer;

    KZ_CLASS(KZGrannyMesh, KZMeshBase)
};
