#include "engine/graphics/kztechniquedrawable.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/primitives/kzprimitives.h"

namespace {

// Separates these buckets from those of models, which use the same effect as roads and marks.
constexpr u32 cBucketType = 0xE0000000;
constexpr u32 cTechniqueMask = 0xFFFF;

} // namespace

KZEffect* KZTechniqueDrawable::GetEffectToSubmit(KZStandardEffect standardEffect) {
    if (!KZDrawable::Submit() || !gpGraphicsManager)
        return nullptr;
    KZEffect* effect = gpGraphicsManager->GetEffect(standardEffect);
    if (effect != mParametersEffect) {
        mParameters.Clear();
        mParametersEffect = effect;
    }
    return effect;
}

KZBucketRenderableInfo KZTechniqueDrawable::MakeRenderable(KZEffect* effect, i32 technique) {
    KZBucketRenderableInfo info;
    info.mSortKey = cBucketType | (static_cast<u32>(technique) & cTechniqueMask);
    info.mDrawable = this;
    info.mEffect = effect;
    info.mItemParameters = &mParameters;
    return info;
}

void KZTechniqueDrawable::SetTextureParameter(KZEffect* effect, const char* name, KZTexture* texture) {
    if (auto* parameter = mParameters.GetOrAddParameter<KZShaderParameterTexture>(effect, name))
        parameter->SetTexture(texture);
}

void KZTechniqueDrawable::SortByDepth(KZBucketRenderableInfo* info, const KZVector3& position) {
    for (u32 i = 0; i < gpGraphicsManager->GetScreenSegmentCount(); ++i) {
        if (const KZGameCamera* camera = gpGraphicsManager->GetScreenSegmentCamera(i)) {
            const KZPlacement& eye = camera->GetWorldPlacement();
            info->mSortValues[i] = -eye.mForward.Dot(position - eye.mPosition);
        }
    }
}

u32 KZTechniqueDrawable::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/,
                                        KZBucketRenderable* item) {
    const u32 technique = item->mSortKey & cTechniqueMask;
    if (technique == cTechniqueMask) // the effect does not have the technique
        return 0;
    return item->GetEffect()->BeginTechnique(context, static_cast<i32>(technique));
}

void KZTriangleBuffers::Create(std::span<const std::byte> vertices, u32 vertexSize,
                               std::span<const std::byte> indices, u32 indexSize) {
    mVertices = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    mVertices->Initialize(KZGraphicsBufferKind::Vertex, static_cast<u32>(vertices.size()), vertexSize,
                          vertices.data());
    mIndices = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    mIndices->Initialize(KZGraphicsBufferKind::Index, static_cast<u32>(indices.size()), indexSize,
                         indices.data());
}

void KZTriangleBuffers::Draw(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) const {
    context->SetVertexBuffer(mVertices, 0);
    context->SetIndexBuffer(mIndices);
    context->SetPrimitiveType(KZPrimitiveType::TriangleList);
    for (u32 pass = 0; pass < passCount; ++pass) {
        effect->BeginPass(context, pass);
        context->DrawIndexed(mIndices->GetItemCount(), 0);
        effect->EndPass(context);
    }
}

KZTriangleMesh<KZPackedVector3> BuildBoxMesh() {
    const KZPrimitive box = KZPrimitives::CreateBox({1, 1, 1});
    KZTriangleMesh<KZPackedVector3> mesh;
    mesh.mVertices.assign(box.mVertices.begin(), box.mVertices.end());
    mesh.mIndices = box.mIndices;
    return mesh;
}
