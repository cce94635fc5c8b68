/*
 * Draws the water as one flat quad whose look comes from effect parameters. Update advances two
 * scroll offsets. Submit copies them, the owner's settings and the sun's values into the effect
 * and queues a renderable for the water pass. BeginTechnique adds what depends on the current
 * render context, and Render draws the quad.
 */
#include "engine/graphics/terrain/waterdrawable.h"

#include "engine/graphics/effectsframework/kzeffectvalues.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/threads/kzframeclock.h"

namespace {

constexpr f32 cExtent = 10000.0f;

// The angle is in degrees, the speed in units per second, and the scale in repeats per unit.
void Scroll(KZVector4* scroll, f32 angle, f32 speed, f32 scale, f32 deltaTime) {
    // This is the distance in texture repeats. For the first map, one second gives 5.1 * 0.0012 =
    // 0.00612 repeats. Taking the remainder by 1 drops whole repeats, so the offset stays between
    // -1 and 1 and loses no precision however long the level runs.
    const f32 distance = speed * deltaTime * scale;
    *scroll = {std::fmod(scroll->x - std::cos(angle * cDegreesToRadians) * distance, 1.0f),
               std::fmod(scroll->y + std::sin(angle * cDegreesToRadians) * distance, 1.0f), scale, 0.0f};
}

} // namespace

WaterDrawable::WaterDrawable() {
    // The corners stay at -1 and 1. Height and extent reach the shader through gWaterCoords
    // instead, so a new water height needs no new mesh.
    mPlane.mVertices = {KZVector3(-1, -1, 0), KZVector3(-1, 1, 0), KZVector3(1, 1, 0), KZVector3(1, -1, 0)};
    mPlane.mIndices = {0, 2, 1, 0, 3, 2};
    // A step of zero moves nothing but stores the scales in z, which Submit needs even if it comes
    // before the first Update.
    Update(0.0f);
}

void WaterDrawable::Update(f32 deltaTime) {
    Scroll(&mScrollA, 17.0f, 5.1f, 0.0012f, deltaTime);
    Scroll(&mScrollB, 193.0f, 2.9f, 0.0155f, deltaTime);
}

bool WaterDrawable::Submit() {
    KZEffect* effect = GetEffectToSubmit(KZStandardEffect::Water);
    if (!effect)
        return false;
    // There may be no sun. The shader then gets white light of intensity 0 and a unit direction,
    // so that no parameter keeps a value from an earlier frame.
    const KZDirectionalLightObject* sun = gpLightManager->mSun;
    mParameters.Set<KZShaderParameterVector4>(effect, "gWaterCoords", KZVector4(0, 0, mHeight, cExtent));
    mParameters.Set<KZShaderParameterColor>(effect, "gWaterSurfaceColor", mSurfaceColor);
    SetTextureParameter(effect, "NormalMapSamplerA", mNormalMapA);
    SetTextureParameter(effect, "NormalMapSamplerB", mNormalMapB);
    mParameters.Set<KZShaderParameterVector4>(effect, "gWaterScaleOffsetA", mScrollA);
    mParameters.Set<KZShaderParameterVector4>(effect, "gWaterScaleOffsetB", mScrollB);
    mParameters.Set<KZShaderParameterFloat>(effect, "gWaterMieScatterCoeff", mMieScatterCoefficient);
    mParameters.Set<KZShaderParameterVector4>(effect, "gWaterRayleighScatterCoeffs",
                                              mRayleighScatterCoefficients);
    SetTextureParameter(effect, "gSamplerSky", gpGraphicsManager->GetSkyTexture());
    mParameters.Set<KZShaderParameterMatrix>(effect, "gWorldMatrix", gpGraphicsManager->GetSkyRotation());
    mParameters.Set<KZShaderParameterFloat>(effect, "gGlobalTime", static_cast<f32>(gGameTime));
    mParameters.Set<KZShaderParameterColor>(effect, "gLightColor", sun ? sun->mColor : KZColor::cWhite);
    mParameters.Set<KZShaderParameterFloat>(effect, "gLightIntensity", sun ? sun->mIntensity : 0.0f);
    mParameters.Set<KZShaderParameterVector3>(effect, "gLightDirection",
                                              sun ? sun->GetDirection() : KZVector3::cUnitY);
    gpGraphicsManager->AddBucketRenderable(KZPass::Water,
                                           MakeRenderable(effect, effect->FindTechnique("Water", true)));
    return true;
}

u32 WaterDrawable::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                                  KZBucketRenderable* item) {
    gpLightManager->SetLightingValues(context, item->GetEffect());
    const KZEffectValues values(context, item->GetEffect());
    // The depth texture belongs to the context that is rendering, so it can't be set in Submit. It
    // may be null, which gHasDepth tells the shader.
    KZTexture* depths = context->GetCurrentRenderContext()->mDepthNormalTexture;
    values.Set("gSamplerDepth", depths);
    values.Set("gHasDepth", depths != nullptr);
    values.Set("gHasShadows", gpGraphicsManager->AreShadowsEnabled());
    return KZTechniqueDrawable::BeginTechnique(context, pass, item);
}

void WaterDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 passCount,
                           KZBucketRenderable* item) {
    mPlane.Draw(context, item->GetEffect(), passCount);
}
