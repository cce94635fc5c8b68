#pragma once

// The scene-wide lighting: ambient light, the sun, fog, bloom, ambient occlusion and colour grading. The
// game's world writes the members in its Update. The renderer uses the copy that End Frame makes.

#include "engine/graphics/kzgraphicsassets.h"
#include "engine/core/kzmanager.h"
#include "engine/messages/kzfogsettings.h"
#include "engine/graphics/kzgraphicssettings.h"
#include "engine/graphics/kzsimplemesh.h"
#include "engine/messages/kzlightsettings.h"
#include "engine/math/kzshapes.h"

class KZDirectionalLightObject;
class KZGameCamera;

// How water absorbs the light that passes through it.
struct KZWaterLight {
    bool mIsEnabled = false;
    f32 mHeight = 0;
    KZColor mSurfaceColor{0.7f, 0.7f, 0.7f, 1.0f};
    f32 mMieScatterCoefficient = 0.018f;
    KZVector4 mRayleighScatterCoefficients{0.65f, 0.41f, 0.23f, 0.055f};
};

// Invisible clouds that only cast shadows.
struct KZCloudShadows {
    KZRef<KZTexture> mTexture; // how much sunlight passes through; null without clouds
    f32 mIntensity = 1.0f;
    // The texture coordinates of a world position are its x and y times the multiplier, plus the offset.
    KZVector2 mMultiplier;
    KZVector2 mOffset;
};

struct KZLightEnvironment {
    KZAmbientLightSettings mAmbientLightSettings;
    KZFogSettings mFogSettings;
    KZGBufferFogSettings mGBufferFogSettings;
    KZBloomSettings mBloomSettings;
    KZAmbientOcclusionSettings mAmbientOcclusionSettings;
    KZRef<KZTexture> mColorLUT;      // a volume texture for colour grading, or null
    KZRef<KZTexture> mReflectionMap; // a cube map; each mip level is for a rougher surface
    KZWaterLight mWater;
    KZCloudShadows mCloudShadows;
    bool mBloomAllowed = true;

    // Selects a debug view of one lighting component. It is an index into cDebugRenderModeNames.
    u32 mDebugRenderMode = 0;
    f32 mDebugRenderModeWeight = 1.0f;
    f32 mDebugRenderModeScale = 1.0f;

    bool IsDebugRenderModeActive() const { return mDebugRenderMode != 0; }
    bool IsBloomEnabled() const {
        return mBloomAllowed && mBloomSettings.mBloomEnabled && !IsDebugRenderModeActive();
    }
    // Returns one of the shader constants "gDebugLighting0" to "gDebugLighting3", which say how much of each
    // lighting component to show.
    KZVector4 GetDebugLightingMask(u32 channel) const;
};

constexpr const char* cDebugRenderModeNames[] = {
    "Regular",       "Albedo",    "Normals",    "Emissive",  "AmbientColor",          "AmbientOcclusion",
    "ReflectVector", "Roughness", "SpecAmount", "SpecColor", "SpecColorNoReflection", "ReflectionMap",
    "Shadows",       "Depth",     "WaterDepth"};

class KZLightManager : public KZManager, public KZLightEnvironment {
public:
    KZLightManager();

    KZSafePtr<KZDirectionalLightObject> mSun; // owned by the code that created it
    bool mShowLights = false;                 // draws the volumes of point and spot lights over the image
    bool mPrePassLighting = true;             // applies to models in deferred lighting

    // Sets the bounds of everything that can be lit, which the shadow map must cover.
    void SetSceneBounds(const KZVector3& min, const KZVector3& max);
    const KZVector3& GetSceneMin() const { return mSceneMin; }
    const KZVector3& GetSceneMax() const { return mSceneMax; }
    // Terrain and water may lie below those bounds, and shadows fall on them too.
    f32 mLowestGround = cMaxFloat;

    // Computes the shadow matrix for the camera's view. It maps world space to x and y from -1 to 1 and depth
    // from 0 to 1. The volume and the extent, which is half its width, are written only if there is a sun.
    void GetShadowMatrix(KZMatrix44* out, KZGameCamera* camera, KZFrustum* volume, f32* extent) const;
    // Computes a warp to apply after the shadow matrix, which gives nearby objects more of the map. It is the
    // identity if the settings disable warping or the map's resolution is high enough without it.
    void GetWarpedShadowMatrix(KZMatrix44* out, KZGameCamera* camera) const;

    // Use these on the render thread.
    void PreRender();
    const KZSimpleMesh& GetPointLightMesh() const { return mPointLightMesh; }
    const KZSimpleMesh& GetSpotLightMesh() const { return mSpotLightMesh; }
    const KZLightEnvironment& GetRenderedEnvironment() const { return mRendered; }
    // Sets the effect's depth and G-buffer textures from what has been drawn so far.
    void SetScreenTextures(KZGraphicsDeviceContext* context, KZEffect* effect) const;
    // Sets the effect's values for sky light and sunlight in the current pass.
    void SetLightingValues(KZGraphicsDeviceContext* context, KZEffect* effect) const;
    // Call this only for effects that sample the reflection map.
    void SetReflectionMapValues(KZGraphicsDeviceContext* context, KZEffect* effect) const;

    // Copies the settings for the renderer. Call it in the End Frame job.
    void EndFrame() { mRendered = *this; }

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void Reset() override;
    void Update(f32 deltaTime) override;
    void Shutdown() override;

private:
    KZLightEnvironment mRendered;
    KZVector3 mSceneMin;
    KZVector3 mSceneMax;
    KZSimpleMesh mPointLightMesh; // a sphere of radius 1
    KZSimpleMesh mSpotLightMesh;  // see KZPrimitives::CreateCone

    KZ_CLASS(KZLightManager, KZManager)
};

extern KZLightManager* gpLightManager;

// Returns the projective transform that maps four corners to (0, 0), (1, 0), (1, 1) and (0, 1). It works on
// (x, y, w) and leaves z unchanged.
KZMatrix44 KZComputeQuadToSquare(const KZVector2& p0, const KZVector2& p1, const KZVector2& p2,
                                 const KZVector2& p3);
