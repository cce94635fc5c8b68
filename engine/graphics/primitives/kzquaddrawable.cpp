#include "engine/graphics/primitives/kzquaddrawable.h"

#include "engine/graphics/kzgraphicsmanager.h"

void KZQuadDrawable::SetRect(const KZVector2& first, const KZVector2& second, f32 depth) {
    SetCorners({first.x, first.y, depth}, {first.x, second.y, depth}, {second.x, second.y, depth},
               {second.x, first.y, depth});
}

bool KZQuadDrawable::Submit() {
    KZEffect* effect = GetEffectToSubmit(KZStandardEffect::Quad);
    if (!effect)
        return false;
    mParameters.Set<KZShaderParameterMatrix>(effect, "gWorldMatrix", mTransform);
    KZBucketRenderableInfo info = MakeRenderable(effect, 0);
    info.mSortKey = mMesh.Submit();
    info.mSortValues[0] = info.mSortValues[1] = mSortDepth;
    gpGraphicsManager->AddBucketRenderable(mRenderPass, info);
    return true;
}

u32 KZQuadDrawable::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/,
                                   KZBucketRenderable* item) {
    return mMesh.BeginRender(context, item->GetEffect());
}

void KZQuadDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 passCount,
                            KZBucketRenderable* item) {
    mMesh.Render(context, item->GetEffect(), passCount);
}
