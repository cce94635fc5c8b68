#include "engine/graphics/lights/kzlightdrawables.h"

#include "engine/graphics/effectsframework/kzeffectvalues.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"

namespace {

constexpr u32 cSunSortKey = 0x60000000;
constexpr u32 cPointLightSortKey = 0x70000000;
constexpr u32 cSpotLightSortKey = 0x80000000;

// Deferred shading has its own techniques, such as "RenderSpotLightGBuffer", which can read the materials
// from the G-buffer.
KZString GetTechniqueName(const char* name) {
    return gpGraphicsManager->GetRenderMode() == KZRenderMode::DeferredShading ? KZString(name) + "GBuffer"
                                                                               : name;
}

// Sets what the technique of any light may read.
void SetSharedValues(KZGraphicsDeviceContext* context, KZEffect* effect) {
    gpLightManager->SetScreenTextures(context, effect);
    const KZEffectValues values(context, effect);
    values.Set("gSpecularPower", gpGraphicsManager->GetSettings().mSpecularPower);
    values.Set("gMaxLightResolution", gpGraphicsManager->GetSettings().mMaxLightResolution);
}

} // namespace

bool KZLightDrawable::SubmitLight(u32 sortKey, const KZShaderParameterBundle* parameters) {
    KZBucketRenderableInfo info;
    info.mSortKey = sortKey;
    info.mDrawable = this;
    info.mEffect = gpGraphicsManager->GetEffect(KZStandardEffect::Lighting);
    info.mItemParameters = parameters;
    if (!info.mEffect)
        return false;
    gpGraphicsManager->AddBucketRenderable(KZPass::GBufferAccumulation, info);
    if (gpLightManager->mShowLights && sortKey != cSunSortKey)
        gpGraphicsManager->AddBucketRenderable(KZPass::DebugPlayerScreen, info);
    return true;
}

u32 KZLightDrawable::BeginLightTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                                         KZEffect* effect, const char* name, const char* shapeName) {
    if (pass->GetId() == KZPass::DebugPlayerScreen)
        return effect->BeginTechnique(context, effect->FindTechnique(shapeName, true));
    SetSharedValues(context, effect);
    return effect->BeginTechnique(context, effect->FindTechnique(GetTechniqueName(name).GetUtf8Ptr(), true));
}

// Point lights.

void KZPointLightDrawable::SetInstances(const KZArray<KZPointLightInstance>& instances) {
    if (instances == mLights.mInstances)
        return;
    mLights.mInstances = instances;
    ++mLights.mVersion;
}

bool KZPointLightDrawable::Submit() {
    if (!KZDrawable::Submit() || mLights.mInstances.empty() || gpGraphicsManager->GetQuality().mLighting == 0)
        return false;
    if (Lights& submitted = mSubmitted.Update(); submitted.mVersion != mLights.mVersion)
        submitted = mLights;
    return SubmitLight(cPointLightSortKey, nullptr);
}

u32 KZPointLightDrawable::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                                         KZBucketRenderable* item) {
    return gpGraphicsManager->IsInstancingEnabled()
               ? BeginLightTechnique(context, pass, item->GetEffect(), "RenderPointLightInstanced",
                                     "PointLightShapes")
               : BeginLightTechnique(context, pass, item->GetEffect(), "RenderPointLight", "PointLightShape");
}

void KZPointLightDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                                  KZBucketRenderable* item) {
    const Lights& lights = mSubmitted.Render();
    if (!gpGraphicsManager->IsInstancingEnabled()) {
        RenderOneByOne(context, lights.mInstances, passCount, item->GetEffect());
        return;
    }
    const auto count = static_cast<u32>(lights.mInstances.size());
    constexpr u32 cItemSize = sizeof(KZPointLightInstance);
    if (!mBuffer || mBuffer->GetItemCount() < count) {
        mBuffer = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
        mBuffer->Initialize(KZGraphicsBufferKind::Vertex, count * cItemSize, cItemSize, nullptr,
                            "PointLightInstanceVB");
        mUploadedVersion = 0;
    }
    if (mUploadedVersion != lights.mVersion)
        mBuffer->Fill(context, lights.mInstances.data(), count * cItemSize);
    mUploadedVersion = lights.mVersion;

    const KZSimpleMesh& mesh = gpLightManager->GetPointLightMesh();
    mesh.Bind(context);
    context->SetVertexBuffer(mBuffer, 1);
    LimitDepth(context, pass->GetScreenSegment().GetValues(), lights.mInstances);
    for (u32 i = 0; i < passCount; ++i) {
        item->GetEffect()->BeginPass(context, i);
        mesh.DrawInstanced(context, count);
        item->GetEffect()->EndPass(context);
    }
    context->SetDepthBounds(false, 0, 1);
    context->SetVertexBuffer(nullptr, 1);
}

void KZPointLightDrawable::LimitDepth(KZGraphicsDeviceContext* context, const KZViewMatrices& camera,
                                      const KZArray<KZPointLightInstance>& lights) {
    if (!gpGraphicsDevice->SupportsDepthBounds())
        return;
    f32 nearest = cMaxFloat; // measured along the view, which is the camera's Y axis
    for (const KZPointLightInstance& light : lights) {
        const KZVector3 center(light.mPosition[0], light.mPosition[1], light.mPosition[2]);
        nearest = std::min(nearest, camera.mView.TransformPoint(center).y - light.mRadius);
    }
    nearest = std::max(nearest, gpGraphicsManager->GetSettings().mCameraNear);
    const KZMatrix44& projection = camera.mProjection;
    // The lights may lie beyond the far plane, where the projection yields more than the deepest value.
    const f32 depth = projection.m[3][2] / nearest + projection.m[1][2];
    context->SetDepthBounds(true, std::clamp(depth, 0.0f, 1.0f), 1);
}

void KZPointLightDrawable::RenderOneByOne(KZGraphicsDeviceContext* context,
                                          const KZArray<KZPointLightInstance>& lights, u32 passCount,
                                          KZEffect* effect) {
    const KZSimpleMesh& mesh = gpLightManager->GetPointLightMesh();
    mesh.Bind(context);
    const KZEffectValues values(context, effect);
    for (const KZPointLightInstance& light : lights) {
        values.Set("gLightPosition", KZVector3(light.mPosition[0], light.mPosition[1], light.mPosition[2]));
        values.Set("gLightColor", KZColor::FromARGB(light.mColor));
        values.Set("gLightAttenuationIntensity", KZVector4(light.mAttenuation[0], light.mAttenuation[1],
                                                           light.mAttenuation[2], light.mAttenuation[3]));
        values.Set("gLightRadius", light.mRadius);
        for (u32 i = 0; i < passCount; ++i) {
            effect->BeginPass(context, i);
            mesh.Draw(context);
            effect->EndPass(context);
        }
    }
}

// Spot lights.

bool KZSpotLightDrawable::Submit() {
    KZEffect* effect = gpGraphicsManager->GetEffect(KZStandardEffect::Lighting);
    if (!KZDrawable::Submit() || !effect)
        return false;
    const f32 width = mRange * std::tan(mOuterAngle);
    const KZMatrix44 scale(width, 0, 0, 0, 0, mRange, 0, 0, 0, 0, width, 0, 0, 0, 0, 1);
    const KZMatrix44 world = mLocalMatrix * scale * GetPlacement().mMatrix;
    mParameters.Clear(); // Their ids would be wrong if the effect had been reloaded.
    mParameters.Set<KZShaderParameterMatrix>(effect, "gWorldMatrix", world);
    mParameters.Set<KZShaderParameterColor>(effect, "gLightColor", mColor);
    mParameters.Set<KZShaderParameterFloat>(effect, "gLightIntensity", mIntensity);
    mParameters.Set<KZShaderParameterVector3>(effect, "gLightPosition", world.GetTranslation());
    mParameters.Set<KZShaderParameterVector3>(effect, "gLightDirection", world.GetYAxis());
    mParameters.Set<KZShaderParameterFloat>(effect, "gSpotLightCosOuterAngle", std::cos(mOuterAngle));
    mParameters.Set<KZShaderParameterFloat>(effect, "gSpotLightCosInnerAngle", std::cos(mInnerAngle));
    return SubmitLight(cSpotLightSortKey, &mParameters);
}

u32 KZSpotLightDrawable::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                                        KZBucketRenderable* item) {
    return BeginLightTechnique(context, pass, item->GetEffect(), "RenderSpotLight", "SpotLightShape");
}

void KZSpotLightDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 passCount,
                                 KZBucketRenderable* item) {
    const KZSimpleMesh& mesh = gpLightManager->GetSpotLightMesh();
    mesh.Bind(context);
    for (u32 i = 0; i < passCount; ++i) {
        item->GetEffect()->BeginPass(context, i);
        mesh.Draw(context);
        item->GetEffect()->EndPass(context);
    }
}

// The sun.

bool KZDirectionalLightDrawable::Submit() {
    return KZDrawable::Submit() && SubmitLight(cSunSortKey, nullptr);
}

u32 KZDirectionalLightDrawable::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                                               KZBucketRenderable* item) {
    KZEffect* effect = item->GetEffect();
    const KZRenderContext& renderContext = *context->GetCurrentRenderContext();
    const KZRenderPass* occlusion = renderContext.GetPass(KZPass::ScreenSpaceAmbientOcclusion);
    SetSharedValues(context, effect);
    gpLightManager->SetLightingValues(context, effect);
    gpLightManager->SetReflectionMapValues(context, effect);
    const KZEffectValues values(context, effect);
    values.Set("gSamplerSSAO", occlusion ? occlusion->GetColorTexture() : nullptr);
    values.Set("gSSAOUVScaleAndBias", pass->GetScreenSegment().GetTile().GetUVScaleAndBias());
    const KZCloudShadows& clouds = gpLightManager->GetRenderedEnvironment().mCloudShadows;
    values.Set("gSamplerCloudShadows", clouds.mTexture);
    values.Set("gCloudShadowsIntensity", clouds.mTexture ? clouds.mIntensity : 0.0f);
    values.Set("gCloudShadowsOffset", clouds.mOffset);
    values.Set("gCloudShadowsMultiplier", clouds.mMultiplier);

    const KZGraphicsQuality& quality = gpGraphicsManager->GetQuality();
    const i32 technique = effect->FindTechniqueVariant(
        GetTechniqueName("RenderDirectionalLight").GetUtf8Ptr(),
        {gpLightManager->GetRenderedEnvironment().IsDebugRenderModeActive(), occlusion != nullptr,
         quality.mLighting < 2, gpGraphicsManager->AreShadowsEnabled()});
    return effect->BeginTechnique(context, technique);
}

void KZDirectionalLightDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/,
                                        u32 passCount, KZBucketRenderable* item) {
    gpGraphicsManager->GetFullScreenQuad().DrawPasses(context, item->GetEffect(), passCount);
}
