#pragma once

// The light of the scene as a whole: ambient light, the sun, fog, bloom, ambient occlusion and colour
// grading. The game's world writes the members in its Update; the renderer draws with the copy that End Frame
// makes.

#include "engine/graphics/kzgraphicsassets.h"
#include "engine/core/kzmanager.h"
#include "engine/messages/kzfogsettings.h"
#include "engine/graphics/kzgraphicssettings.h"
#include "engine/graphics/kzsimplemesh.h"
#include "engine/messages/kzlightsettings.h"
#include "engine/math/kzshapes.h"

class KZDirectionalLightObject;
class KZGameCamera;

// What water takes away from the light that falls through it.
struct KZWaterLight {
    bool mIsEnabled = false;
    f32 mHeight = 0;
    KZColor mSurfaceColor{0.7f, 0.7f, 0.7f, 1.0f};
    f32 mMieScatterCoefficient = 0.018f;
    KZVector4 mRayleighScatterCoefficients{0.65f, 0.41f, 0.23f, 0.055f};
};

// Clouds that nobody sees, but for their shadows.
struct KZCloudShadows {
    KZRef<KZTexture> mTexture; // how much of the sun comes through, from above; null without clouds
    f32 mIntensity = 1.0f;
    // Where a place in the world lies on the texture: its x and y, multiplied, and moved by the offset.
    KZVector2 mMultiplier;
    KZVector2 mOffset;
};

struct KZLightEnvironment {
    KZAmbientLightSettings mAmbientLightSettings;
    KZFogSettings mFogSettings;
    KZGBufferFogSettings mGBufferFogSettings;
    KZBloomSettings mBloomSettings;
    KZAmbientOcclusionSettings mAmbientOcclusionSettings;
    KZRef<KZTexture> mColorLUT;      // a volume that gives each colour another one; null leaves them
    KZRef<KZTexture> mReflectionMap; // a cube, each level for a rougher surface
    KZWaterLight mWater;
    KZCloudShadows mCloudShadows;
    bool mBloomAllowed = true;

    // A view of one part of the light instead of the whole: an index into cDebugRenderModeNames.
    u32 mDebugRenderMode = 0;
    f32 mDebugRenderModeWeight = 1.0f;
    f32 mDebugRenderModeScale = 1.0f;

    bool IsDebugRenderModeActive() const { return mDebugRenderMode != 0; }
    bool IsBloomEnabled() const {
        return mBloomAllowed && mBloomSettings.mBloomEnabled && !IsDebugRenderModeActive();
    }
    // For the shader constant "gDebugLighting0" to "gDebugLighting3": how much of each part of the light to
    // show.
    KZVector4 GetDebugLightingMask(u32 channel) const;
};

constexpr const char* cDebugRenderModeNames[] = {
    "Regular",       "Albedo",    "Normals",    "Emissive",  "AmbientColor",          "AmbientOcclusion",
    "ReflectVector", "Roughness", "SpecAmount", "SpecColor", "SpecColorNoReflection", "ReflectionMap",
    "Shadows",       "Depth",     "WaterDepth"};

class KZLightManager : public KZManager, public KZLightEnvironment {
public:
    KZLightManager();

    KZSafePtr<KZDirectionalLightObject> mSun; // belongs to whoever made it
    bool mShowLights = false;                 // draws the volumes of point and spot lights over the picture
    bool mPrePassLighting = true;             // for the models, in deferred lighting

    // What may stand in the light, for the shadow map to reach over.
    void SetSceneBounds(const KZVector3& min, const KZVector3& max);
    const KZVector3& GetSceneMin() const { return mSceneMin; }
    const KZVector3& GetSceneMax() const { return mSceneMax; }

    // Where the shadow map lies for what the camera sees: from the world to x and y in -1 to 1, depth in 0 to
    // 1. Volume and extent, half its width, are written only when there is a sun.
    void GetShadowMatrix(KZMatrix44* out, KZGameCamera* camera, KZFrustum* volume, f32* extent) const;
    // Follows that matrix and gives what is near more of the map, when settings ask for it and the map is not fine
    // enough without; else the identity.
    void GetWarpedShadowMatrix(KZMatrix44* out, KZGameCamera* camera) const;

    // On the render thread.
    void PreRender();
    const KZSimpleMesh& GetPointLightMesh() const { return mPointLightMesh; }
    const KZSimpleMesh& GetSpotLightMesh() const { return mSpotLightMesh; }
    const KZLightEnvironment& GetRenderedEnvironment() const { return mRendered; }
    // Gives an effect the depths and materials of the picture so far.
    void SetScreenTextures(KZGraphicsDeviceContext* context, KZEffect* effect) const;
    // Gives an effect what the light of sky and sun depends on, for the pass that is being drawn.
    void SetLightingValues(KZGraphicsDeviceContext* context, KZEffect* effect) const;
    // Only for effects that sample the reflection map.
    void SetReflectionMapValues(KZGraphicsDeviceContext* context, KZEffect* effect) const;

    // In the End Frame job.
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

// The projective map that takes four corners to (0, 0), (1, 0), (1, 1) and (0, 1), for points (x, y, w); z
// stays.
KZMatrix44 KZComputeQuadToSquare(const KZVector2& p0, const KZVector2& p1, const KZVector2& p2,
                                 const KZVector2& p3);
