#include "engine/graphics/lights/kzlightmanager.h"

#include "engine/graphics/kzenginesettings.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/graphics/effectsframework/kzeffectvalues.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/primitives/kzprimitives.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"

#include <algorithm>

KZLightManager* gpLightManager = nullptr;

KZLightManager::KZLightManager() {
    SetName("KZLightManager");
}

u32 KZLightManager::Initialize(const KZManagerInitParams* params) {
    const u32 typeHash = KZManager::Initialize(params);
    StartLoad();
    return typeHash;
}

void KZLightManager::Reset() {
    mShowLights = false;
    mPrePassLighting = true;
    mWater.mIsEnabled = false;
    mBloomAllowed = true;
    mSun = nullptr;
}

void KZLightManager::Update(f32 /*deltaTime*/) {
    const auto toggle = [](KZBindingId binding, bool* value) {
        if (gpInputBindingTable->WasPressed(binding))
            *value = !*value;
    };
    toggle(KZBindingId::ShowLights, &mShowLights);
    toggle(KZBindingId::EnablePrePassLighting, &mPrePassLighting);
    if (KZEngineSettings* settings = gGlobalSettings ? gGlobalSettings.load()->GetEngineSettings() : nullptr)
        toggle(KZBindingId::EnableShadows, &settings->mShadowsSettings.mShadowsEnabled);
}

static void InitializeMesh(KZSimpleMesh* mesh, const KZPrimitive& primitive) {
    KZArray<std::array<f32, 3>> vertices;
    for (const KZVector3& vertex : primitive.mVertices)
        vertices.push_back({vertex.x, vertex.y, vertex.z});
    mesh->Initialize(static_cast<u32>(primitive.mIndices.size()), primitive.mIndices.data(),
                     static_cast<u32>(vertices.size()), sizeof vertices[0], vertices.data());
}

void KZLightManager::PreRender() {
    KZGraphicsDevice::CheckRenderThread("KZLightManager::PreRender");
    if (mPointLightMesh.IsInitialized())
        return;
    InitializeMesh(&mPointLightMesh, KZPrimitives::CreateSphere(128));
    InitializeMesh(&mSpotLightMesh, KZPrimitives::CreateCone(16));
}

void KZLightManager::Shutdown() {
    KZManager::Shutdown();
    mPointLightMesh.Release();
    mSpotLightMesh.Release();
    static_cast<KZLightEnvironment&>(*this) = {};
    mRendered = {};
}

void KZLightManager::SetSceneBounds(const KZVector3& min, const KZVector3& max) {
    mSceneMin = min;
    mSceneMax = max;
}

// Shadows.

void KZLightManager::GetShadowMatrix(KZMatrix44* out, KZGameCamera* camera, KZFrustum* volume,
                                     f32* extent) const {
    *out = KZMatrix44();
    if (const KZDirectionalLightObject* sun = mSun) {
        sun->ComputeShadowMatrix(camera, out, volume, extent);
        return;
    }
    constexpr f32 cLeastSize = 1.0f; // used if the scene's bounds were never set
    const f32 halfWidth = std::max({std::abs(mSceneMin.x), std::abs(mSceneMax.x), cLeastSize});
    const f32 halfHeight = std::max({std::abs(mSceneMin.z), std::abs(mSceneMax.z), cLeastSize});
    const f32 depth = std::max(mSceneMax.y - mSceneMin.y, cLeastSize);
    *out = KZMatrix44(1 / halfWidth, 0, 0, 0,  //
                      0, 0, 1 / depth, 0,      //
                      0, 1 / halfHeight, 0, 0, //
                      0, 0, -mSceneMin.y / depth, 1);
}

KZMatrix44 KZComputeQuadToSquare(const KZVector2& p0, const KZVector2& p1, const KZVector2& p2,
                                 const KZVector2& p3) {
    const KZVector2 sum = p0 - p1 + p2 - p3;
    const KZVector2 a = p1 - p2;
    const KZVector2 b = p3 - p2;
    const f32 denominator = a.x * b.y - b.x * a.y;
    const f32 g = (sum.x * b.y - b.x * sum.y) / denominator;
    const f32 h = (a.x * sum.y - sum.x * a.y) / denominator;
    const KZVector2 u = p1 - p0 + p1 * g;
    const KZVector2 v = p3 - p0 + p3 * h;
    return XMMatrixInverse(KZMatrix44(u.x, u.y, 0, g, //
                                      v.x, v.y, 0, h, //
                                      0, 0, 1, 0,     //
                                      p0.x, p0.y, 0, 1));
}

void KZLightManager::GetWarpedShadowMatrix(KZMatrix44* out, KZGameCamera* camera) const {
    // This quality needs no warp, and an unwarped map is cheaper because only its visible part is processed.
    constexpr u32 cFineEnough = 4;
    *out = KZMatrix44();
    if (!mSun || !gpGraphicsManager->GetShadowsSettings().mWarpedShadowsEnabled ||
        gpGraphicsManager->GetQuality().mShadows >= cFineEnough)
        return;
    KZFrustum volume;
    f32 extent;
    KZMatrix44 shadow;
    GetShadowMatrix(&shadow, camera, &volume, &extent);

    // Find the ends of the line where the lower edge of a 45-degree view meets the plane that the camera looks at.
    const f64 halfAngle = 0.39268749952316284;
    const f32 halfWidth = std::atan(static_cast<f32>(std::tan(halfAngle)) * camera->GetAspectRatio());
    KZPlacement placement;
    camera->GetPlacement(placement);
    const KZVector3 position = placement.mPosition;
    const KZVector3 forward = placement.mForward;
    const KZVector3 right = forward.Cross(KZVector3::cUnitZ).GetNormalized();
    const KZVector3 up = right.Cross(forward);
    const KZVector3 edge =
        forward * static_cast<f32>(std::cos(halfAngle)) - up * static_cast<f32>(std::sin(halfAngle));
    const f32 height = camera->GetMoveTarget().z - position.z;
    if (height >= 0 || edge.z >= 0)
        return; // they do not meet
    const auto project = [&](const KZVector3& direction) {
        const KZVector3 point = shadow.TransformCoord(position + direction * (height / direction.z));
        return KZVector2(point.x, point.y);
    };
    const KZVector2 left = project(edge * std::cos(halfWidth) - right * std::sin(halfWidth));
    const KZVector2 farRight = project(edge * std::cos(halfWidth) + right * std::sin(halfWidth));
    // These are directions on the ground, where the opposite line is parallel to the first. However low the sun is, the
    // four corners therefore span a convex area.
    const auto findDirection = [&](const KZVector3& direction) {
        const KZVector3 inMap = shadow.TransformVector(direction);
        return KZVector2(inMap.x, inMap.y).GetNormalized();
    };
    const KZVector2 away = findDirection({forward.x, forward.y, 0});
    const KZVector2 across = findDirection(right);

    const KZVector2 corners[] = {left, farRight, away + across, away - across};
    KZMatrix44 toSquare = KZComputeQuadToSquare(corners[0], corners[1], corners[2], corners[3]);
    // Depths are also divided by w, so scale the matrix to keep them within the map's range.
    f32 leastW = cMaxFloat;
    for (const KZVector2& corner : corners)
        leastW =
            std::min(leastW, corner.x * toSquare.m[0][3] + corner.y * toSquare.m[1][3] + toSquare.m[3][3]);
    for (auto& row : toSquare.m)
        for (f32& value : row)
            value /= leastW;
    toSquare.m[2][2] = 1;
    // Keep the visible area away from the edge of the map, where shadows fade out.
    constexpr f32 cReach = 0.75f;
    *out =
        toSquare * KZMatrix44(2 * cReach, 0, 0, 0, 0, 2 * cReach, 0, 0, 0, 0, 1, 0, -cReach, -cReach, 0, 1);
}

// Values for shaders.

KZVector4 KZLightEnvironment::GetDebugLightingMask(u32 channel) const {
    if (mDebugRenderMode == 0)
        return {};
    const f32 scale = mDebugRenderModeWeight * mDebugRenderModeScale;
    const auto mask = [&](u32 mode) { return mDebugRenderMode == mode ? scale : 0.0f; };
    switch (channel) {
        case 0:
            return {mDebugRenderModeWeight, mask(1), mask(2), mask(3)};
        case 1:
            return {mask(4), mask(5), mask(7), mask(12)};
        case 2:
            return {mask(9), mask(6), mask(13), mask(14)};
        case 3:
            return {mask(11), mask(10), mask(8), 0};
        default:
            return {};
    }
}

void KZLightManager::SetScreenTextures(KZGraphicsDeviceContext* context, KZEffect* effect) const {
    const KZEffectValues values(context, effect);
    const KZRenderContext& renderContext = *context->GetCurrentRenderContext();
    const auto setTexture = [&](const char* name, KZPass pass, u32 index) {
        const KZRenderPass* source = renderContext.GetPass(pass);
        values.Set(name, source ? source->GetColorTexture(index) : nullptr);
    };
    values.Set("gSamplerDepth", context->GetDepthNormalTexture());
    if (gpGraphicsManager->GetRenderMode() == KZRenderMode::DeferredShading) {
        setTexture("gSamplerGBuffer0", KZPass::SolidGeometry, 0);
        setTexture("gSamplerGBuffer1", KZPass::SolidGeometry, 1);
        setTexture("gSamplerGBuffer2", KZPass::SolidGeometry, 2);
    } else {
        setTexture("gSamplerGBuffer1", KZPass::DepthNormal, 0);
    }
}

void KZLightManager::SetLightingValues(KZGraphicsDeviceContext* context, KZEffect* effect) const {
    const KZEffectValues values(context, effect);
    const KZAmbientLightSettings& ambient = mRendered.mAmbientLightSettings;
    values.Set("gAmbientSkyColor", ambient.mSkyColor);
    values.Set("gAmbientGroundColor", ambient.mGroundColor);
    values.Set("gAmbientHorizonColor", ambient.mHorizonColor);
    values.Set("gAmbientSkyColorIntensity", ambient.mSkyColorIntensity);
    values.Set("gAmbientGroundColorIntensity", ambient.mGroundColorIntensity);
    values.Set("gAmbientHorizonColorIntensity", ambient.mHorizonColorIntensity);

    values.Set("gDebugLighting0", mRendered.GetDebugLightingMask(0));
    values.Set("gDebugLighting1", mRendered.GetDebugLightingMask(1));
    values.Set("gDebugLighting2", mRendered.GetDebugLightingMask(2));
    values.Set("gDebugLighting3", mRendered.GetDebugLightingMask(3));

    const KZWaterLight& water = mRendered.mWater;
    values.Set("gWaterEnabled", water.mIsEnabled);
    values.Set("gWaterMieScatterCoeff", water.mMieScatterCoefficient);
    values.Set("gWaterRayleighScatterCoeffs", water.mRayleighScatterCoefficients);
    values.Set("gWaterSurfaceColor", water.mSurfaceColor);
    values.Set("gWaterCoords", KZVector4(0, 0, water.mHeight, 0));

    const KZShadowsSettings& shadows = gpGraphicsManager->GetShadowsSettings();
    values.Set("gObjectShadowsEpsilon", shadows.mObjectsEpsilon);
    values.Set("gVarianceShadowMapPower", shadows.mPower);
    values.Set("gShadowFadeMulitplier", shadows.mShadowFadeMulitplier);
    const KZRenderPass* shadowPass = context->GetCurrentRenderContext()->GetPass(KZPass::ObjectShadows);
    values.Set("gSamplerObjectShadows",
               shadowPass && shadows.mShadowsEnabled ? shadowPass->GetColorTexture() : nullptr);
}

void KZLightManager::SetReflectionMapValues(KZGraphicsDeviceContext* context, KZEffect* effect) const {
    const KZEffectValues values(context, effect);
    KZTexture* reflection = mRendered.mReflectionMap;
    values.Set("gSamplerReflectionMap", reflection);
    values.Set("gNumReflectionMapMipLevels",
               reflection ? static_cast<f32>(reflection->GetMipLevelCount()) : 0.0f);
}
