/*
 * Draws the reticle in two stages. Submit copies the owner's members into shader parameters and
 * queues a translucent item, so later changes to those members show only after the next Submit. On
 * the render side, BeginTechnique adds the depth texture, which belongs to the current render
 * context, and Render adjusts the item to the view before it draws the box.
 */
#include "game/graphics/reticledrawable.h"

#include "engine/graphics/effectsframework/kzeffectvalues.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"
#include "engine/threads/kzframeclock.h"

#include <numbers>

namespace {

// Whole turns are removed before the conversion, so the angle stays within one turn however long
// the game runs. At 0.25 turns per second, 10 seconds make 2.5 turns, which leaves half a turn, or
// pi.
f32 GetRotationAngle(f32 turnsPerSecond) {
    return static_cast<f32>(std::fmod(gGameTime * turnsPerSecond, 1.0) * 2 * std::numbers::pi);
}

} // namespace

bool ReticleDrawable::Submit() {
    KZEffect* effect = GetEffectToSubmit(KZStandardEffect::Reticle);
    const KZGameCamera* camera = effect ? gpGraphicsManager->GetScreenSegmentCamera(0) : nullptr;
    if (!camera)
        return false;
    const KZVector3 fromCamera = mPosition - camera->GetWorldPlacement().mPosition;
    SetTextureParameter(effect, "gSamplerBase1", mTexture1);
    SetTextureParameter(effect, "gSamplerBase2", mTexture2);
    // With only the first texture set this is (1, 0), which hides the second layer.
    mParameters.Set<KZShaderParameterVector2>(effect, "gLayerAlphas",
                                              KZVector2(mTexture1 ? 1.0f : 0.0f, mTexture2 ? 1.0f : 0.0f));
    mParameters.Set<KZShaderParameterFloat>(effect, "gRotationAngle1", GetRotationAngle(mRotationSpeed1));
    mParameters.Set<KZShaderParameterFloat>(effect, "gRotationAngle2", GetRotationAngle(mRotationSpeed2));
    mParameters.Set<KZShaderParameterVector3>(effect, "gReticlePosition", mPosition);
    mParameters.Set<KZShaderParameterFloat>(effect, "gReticleRadius", mRadius);
    mParameters.Set<KZShaderParameterFloat>(effect, "gReticleHeight", mHeight);
    mParameters.Set<KZShaderParameterFloat>(effect, "gReticleFadeStartHeightRatio", mFadeStartHeightRatio);
    mParameters.Set<KZShaderParameterFloat>(effect, "gReticleDist", fromCamera.Length());
    mParameters.Set<KZShaderParameterVector3>(
        effect, "gCameraViewDir",
        gCameraFollowsReticle ? camera->GetWorldPlacement().mForward : fromCamera.GetNormalized());
    mParameters.Set<KZShaderParameterBool>(effect, "gIsLocal", mIsLocal);

    // The technique is looked up by the mesh's current name, so SetTechnique must come before
    // Submit to count for this frame.
    KZBucketRenderableInfo info =
        MakeRenderable(effect, effect->FindTechnique(mMesh.GetTechnique().GetUtf8Ptr(), true));
    // Translucent surfaces blend with what lies behind them, so their drawing order matters.
    SortByDepth(&info, mPosition);
    gpGraphicsManager->AddBucketRenderable(KZPass::TranslucentGeometry, info);
    return true;
}

u32 ReticleDrawable::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                                    KZBucketRenderable* item) {
    const KZEffectValues values(context, item->GetEffect());
    KZTexture* depths = context->GetCurrentRenderContext()->mDepthNormalTexture;
    values.Set("gSamplerDepth", depths);
    // The shader is told when there is no depth texture, as the sampler is then set to null.
    values.Set("gHasDepth", depths != nullptr);
    return KZTechniqueDrawable::BeginTechnique(context, pass, item);
}

void ReticleDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                             KZBucketRenderable* item) {
    // Submit stored a single gIsLocal for the item, which suits segment 0 only. Every other
    // segment overrides it just before the draw.
    if (pass->GetScreenSegment().GetIndex() != 0) // the other player's view
        KZEffectValues(context, item->GetEffect()).Set("gIsLocal", false);
    mMesh.Draw(context, item->GetEffect(), passCount);
}
