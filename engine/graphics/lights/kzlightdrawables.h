#pragma once

// Drawables for lights. Each draws a simple shape over the pixels that it can reach and adds its light to
// them. All of them use the GBufferAccumulation pass. Forward shading therefore has only the sun, which the
// objects' own shaders apply.

#include "engine/graphics/kzbucketrenderable.h"
#include "engine/graphics/kzdrawable.h"
#include "engine/threads/kzframesides.h"

struct KZViewMatrices;

class KZLightDrawable : public KZPositionedDrawable {
protected:
    // Submits the light to the lighting pass, and to the debug view of light volumes if that is enabled.
    bool SubmitLight(u32 sortKey, const KZShaderParameterBundle* parameters);
    // Begins the lighting technique for the current render mode, or the technique that shows the light's
    // volume.
    static u32 BeginLightTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass, KZEffect* effect,
                                   const char* name, const char* shapeName);

    KZ_CLASS(KZLightDrawable, KZPositionedDrawable)
};

// One light of a KZPointLightDrawable, as the shader reads it.
struct KZPointLightInstance {
    f32 mPosition[3] = {};
    u32 mColor = 0;           // packed by KZColor::GetARGB
    f32 mAttenuation[4] = {}; // see KZPointLightObject::ComputeAttenuation
    f32 mRadius = 0;

    bool operator==(const KZPointLightInstance&) const = default;
};

// Draws any number of point lights with one instanced call, or one by one with the option `noinstancing`.
class KZPointLightDrawable : public KZLightDrawable {
public:
    // Call this in the Update. The lights stay until they are replaced.
    void SetInstances(const KZArray<KZPointLightInstance>& instances);

    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    // Lets the device skip pixels that are in front of all the lights.
    static void LimitDepth(KZGraphicsDeviceContext* context, const KZViewMatrices& camera,
                           const KZArray<KZPointLightInstance>& lights);
    static void RenderOneByOne(KZGraphicsDeviceContext* context, const KZArray<KZPointLightInstance>& lights,
                               u32 passCount, KZEffect* effect);

    struct Lights {
        KZArray<KZPointLightInstance> mInstances;
        u32 mVersion = 0; // incremented whenever the list changes
    };

    Lights mLights;
    KZFrameSides<Lights> mSubmitted;
    KZRef<KZGraphicsBuffer> mBuffer; // holds the most recently uploaded list
    u32 mUploadedVersion = 0;

    KZ_CLASS(KZPointLightDrawable, KZLightDrawable)
};

// A cone of light with its tip at the placement, pointing along the Y axis.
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

// Applies sunlight and sky light to the whole image, using the light manager's settings.
class KZDirectionalLightDrawable : public KZLightDrawable {
public:
    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

    KZ_CLASS(KZDirectionalLightDrawable, KZLightDrawable)
};
