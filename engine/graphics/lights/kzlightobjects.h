#pragma once

// Lights as things in the world. Each owns a drawable and hands it, every frame, where the light is and what
// it is like; so the members may be changed at any time in the Update job.

#include "engine/core/kzgameobject3d.h"
#include "engine/graphics/lights/kzlightdrawables.h"
#include "engine/messages/kzlightsettings.h"
#include "engine/math/kzshapes.h"

class KZGameCamera;

class KZLightObject : public KZGameObject3D {
public:
    ~KZLightObject() override;

    KZColor mColor = KZColor::cWhite;
    f32 mIntensity = 1.0f;

    void SubmitVisualComponents() override;

protected:
    virtual void UpdateDrawable() = 0;

    KZSafePtr<KZLightDrawable> mDrawable;

    KZ_CLASS(KZLightObject, KZGameObject3D)
};

// Light around a point.
class KZPointLightObject : public KZLightObject {
public:
    KZPointLightObject();

    f32 mRadius = 1.0f;           // where it ends
    f32 mFalloffExponent = 16.0f; // the greater, the more of it stays near the middle

    // x to w: with d the distance, y / (1 + x d²) + z is the intensity w at 0 and nothing at the radius.
    KZVector4 ComputeAttenuation() const;

protected:
    void UpdateDrawable() override;

    KZ_CLASS(KZPointLightObject, KZLightObject)
};

// A cone of light along the object's Y axis.
class KZSpotLightObject : public KZLightObject {
public:
    KZSpotLightObject();

    // Half of the cone's, in radians: where the light ends, and up to where it is full.
    f32 mOuterAngle = 0.7853982f;
    f32 mInnerAngle = 0.3926991f;
    f32 mRange = 1000.0f;

protected:
    void UpdateDrawable() override;

    KZ_CLASS(KZSpotLightObject, KZLightObject)
};

// The sun, of which there is one (KZLightManager::mSun). Its light travels along the object's Y axis.
class KZDirectionalLightObject : public KZLightObject {
public:
    void ApplySettings(const KZDirectionalLightSettings& settings);
    const KZDirectionalLightSettings& GetSettings() const { return mSettings; }
    KZVector3 GetDirection() const { return GetWorldPlacement().mForward; }
    // Colour by intensity, as shaders reckon.
    KZVector3 GetLinearColor() const;

    // KZLightManager::GetShadowMatrix, for this sun.
    void ComputeShadowMatrix(KZGameCamera* camera, KZMatrix44* out, KZFrustum* volume, f32* extent) const;

    void Initialize() override;
    void Update(f32 /*deltaTime*/) override {}

protected:
    void UpdateDrawable() override {}

private:
    void UpdateDirection();

    KZDirectionalLightSettings mSettings;

    KZ_CLASS(KZDirectionalLightObject, KZLightObject)
};
