#pragma once

// Lights as objects in the world. Each owns a drawable and passes it the light's position and settings every
// frame, so the members may be changed at any time in the Update job.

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

// A light that shines in all directions from a point.
class KZPointLightObject : public KZLightObject {
public:
    KZPointLightObject();

    f32 mRadius = 1.0f;           // the distance at which the light ends
    f32 mFalloffExponent = 16.0f; // higher values concentrate the light near the centre

    // Returns the coefficients (x, y, z, w) of the attenuation y / (1 + x d²) + z at distance d. It equals
    // the intensity w at distance 0 and falls to 0 at the radius.
    KZVector4 ComputeAttenuation() const;

protected:
    void UpdateDrawable() override;

    KZ_CLASS(KZPointLightObject, KZLightObject)
};

// A cone of light along the object's Y axis.
class KZSpotLightObject : public KZLightObject {
public:
    KZSpotLightObject();

    // These are half-angles in radians. The light is at full strength within the inner angle and ends at the
    // outer one.
    f32 mOuterAngle = 0.7853982f;
    f32 mInnerAngle = 0.3926991f;
    f32 mRange = 1000.0f;

protected:
    void UpdateDrawable() override;

    KZ_CLASS(KZSpotLightObject, KZLightObject)
};

// The sun. There is only one (KZLightManager::mSun). Its light travels along the object's Y axis.
class KZDirectionalLightObject : public KZLightObject {
public:
    void ApplySettings(const KZDirectionalLightSettings& settings);
    const KZDirectionalLightSettings& GetSettings() const { return mSettings; }
    KZVector3 GetDirection() const { return GetWorldPlacement().mForward; }
    // Returns the linear colour multiplied by the intensity.
    KZVector3 GetLinearColor() const;

    // Implements KZLightManager::GetShadowMatrix for this sun.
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
