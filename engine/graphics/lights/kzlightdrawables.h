#pragma once

// What draws lights onto the scene: each covers the pixels that it may reach with a simple shape, and adds
// its light to them. All go to the pass GBufferAccumulation, so in forward shading there is only the sun,
// whose light the things themselves reckon.

#include "engine/threads/kzframesides.h"
#include "engine/graphics/kzdrawable.h"

class KZLightDrawable : public KZPositionedDrawable {
protected:
    // Files the drawable for the lights, and for the view of their shapes when it is on.
    bool SubmitLight(u32 sortKey, const KZShaderParameterBundle* parameters);
    // Begins the technique that draws the lights in the render mode, or their shapes.
    static u32 BeginLightTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass, KZEffect* effect,
                                   const char* name, const char* shapeName);

    KZ_CLASS(KZLightDrawable, KZPositionedDrawable)
};

// One light of a KZPointLightDrawable, as the shader reads it.
struct KZPointLightInstance {
    f32 mPosition[3] = {};
    u32 mColor = 0;           // as KZColor::GetARGB gives it
    f32 mAttenuation[4] = {}; // see KZPointLightObject::ComputeAttenuation
    f32 mRadius = 0;

    bool operator==(const KZPointLightInstance&) const = default;
};

// Any number of point lights, drawn in one go, or one by one with the option noinstancing.
class KZPointLightDrawable : public KZLightDrawable {
public:
    // In the Update; they shine until others are set.
    void SetInstances(const KZArray<KZPointLightInstance>& instances);

    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    static void RenderOneByOne(KZGraphicsDeviceContext* context, const KZArray<KZPointLightInstance>& lights,
                               u32 passCount, KZEffect* effect);

    struct Lights {
        KZArray<KZPointLightInstance> mInstances;
        u32 mVersion = 0; // tells lists from each other
    };

    Lights mLights;
    KZFrameSides<Lights> mSubmitted;
    KZRef<KZGraphicsBuffer> mBuffer; // holds the version uploaded last
    u32 mUploadedVersion = 0;

    KZ_CLASS(KZPointLightDrawable, KZLightDrawable)
};

// A cone of light; its tip is the placement, its axis the Y axis.
class KZSpotLightDrawable : public KZLightDrawable {
public:
    KZColor mColor = KZColor::cWhite;
    f32 mIntensity = 1.0f;
    f32 mOuterAngle = 0.7853982f;
    f32 mInnerAngle = 0.3926991f;
    f32 mRange = 1000.0f;

    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    KZShaderParameterBundle mParameters;

    KZ_CLASS(KZSpotLightDrawable, KZLightDrawable)
};

// Sun and sky over the whole picture. What they are like is the light manager's.
class KZDirectionalLightDrawable : public KZLightDrawable {
public:
    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

    KZ_CLASS(KZDirectionalLightDrawable, KZLightDrawable)
};
