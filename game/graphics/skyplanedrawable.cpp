#include "game/graphics/skyplanedrawable.h"

#include "engine/graphics/kzgraphicsmanager.h"

KZMatrix44 SkyPlaneDrawable::ComputeWorldMatrix(const KZMatrix44& cameraMatrix) const {
    const KZVector3 ahead =
        KZVector3(cameraMatrix.GetYAxis().x, cameraMatrix.GetYAxis().y, 0.0f).GetNormalized();
    KZMatrix44 matrix = cameraMatrix;
    matrix.SetTranslation(cameraMatrix.GetTranslation() + ahead * mDistance +
                          KZVector3(0, 0, mVerticalOffset));
    return matrix;
}

bool SkyPlaneDrawable::Submit() {
    KZEffect* effect = GetEffectToSubmit(KZStandardEffect::Quad);
    if (!effect || !mTexture)
        return false;
    const f32 half = mHalfSize;
    mQuad.SetCorners({-half, 0, -half}, {-half, 0, half}, {half, 0, half}, {half, 0, -half});
    mQuad.SetTexture(mTexture);
    mQuad.SetSpace(KZQuadSpace::World);
    mQuad.SetDepthTest(true);

    KZBucketRenderableInfo info = MakeRenderable(effect, 0);
    info.mSortKey = mQuad.Submit();
    for (u32 segment = 0; segment < gpGraphicsManager->GetScreenSegmentCount(); ++segment) {
        const KZGameCamera* camera = gpGraphicsManager->GetScreenSegmentCamera(segment);
        if (!camera)
            continue;
        mParameters.Set<KZShaderParameterMatrix>(effect, "gWorldMatrix",
                                                 ComputeWorldMatrix(camera->GetWorldPlacement().mMatrix));
        info.mSegmentMask = 1 << segment;
        gpGraphicsManager->AddBucketRenderable(KZPass::SkyBox, info);
    }
    return true;
}

u32 SkyPlaneDrawable::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/,
                                     KZBucketRenderable* item) {
    return mQuad.BeginRender(context, item->GetEffect());
}

void SkyPlaneDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 passCount,
                              KZBucketRenderable* item) {
    mQuad.Render(context, item->GetEffect(), passCount);
}
