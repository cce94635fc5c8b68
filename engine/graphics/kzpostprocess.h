#pragma once

// Post-processing steps, which work on the image of the finished scene. Each belongs to a
// KZRenderPassPostProcess, which binds its target and passes it the image.

#include "engine/graphics/device/kzgraphicsdevicecontext.h"
#include "engine/graphics/effectsframework/kzeffectvalues.h"

class KZScreenSegment;

class KZPostProcess {
public:
    virtual ~KZPostProcess() = default;
    virtual void CreateRenderTargets(KZRenderContext* /*renderContext*/) {}
    // Returns true if it is known in advance that the step will draw nothing.
    virtual bool IsIdle() const { return false; }
    // Returns false if the step drew nothing.
    virtual bool Render(KZGraphicsDeviceContext* context, KZTexture* picture,
                        const KZScreenSegment& segment) = 0;
};

// Blends distance fog and ground fog over the scene, using its depth.
class KZPostProcessGBufferFog : public KZPostProcess {
public:
    bool Render(KZGraphicsDeviceContext* context, KZTexture* picture,
                const KZScreenSegment& segment) override;
};

// Grades the colours with the light manager's look-up texture.
class KZPostProcessLUT : public KZPostProcess {
public:
    bool IsIdle() const override;
    bool Render(KZGraphicsDeviceContext* context, KZTexture* picture,
                const KZScreenSegment& segment) override;
};

// Produces the final image from the lit scene. It adds motion blur if the settings enable it, bloom around
// bright areas and heat distortion, and uses the exposure to decide what is white.
class KZPostProcessBloom : public KZPostProcess {
public:
    void CreateRenderTargets(KZRenderContext* renderContext) override;
    bool Render(KZGraphicsDeviceContext* context, KZTexture* picture,
                const KZScreenSegment& segment) override;

private:
    // The levels have 1/4, 1/16 and 1/64 of the width. Each has two targets, so that it can blur from one
    // into the other.
    struct Level {
        KZRef<KZRenderTargetSet> mTargets[2];
    };

    // Returns the picture as if the shutter had been open while the camera moved.
    KZTexture* BlurMotion(KZGraphicsDeviceContext* context, KZTexture* picture);
    void RenderBloom(KZGraphicsDeviceContext* context, KZEffect* effect, KZTexture* picture) const;
    void Blur(KZGraphicsDeviceContext* context, KZEffect* effect, const Level& level) const;
    void Draw(KZGraphicsDeviceContext* context, KZEffect* effect, const char* technique, KZTexture* source,
              KZRenderTargetSet* target) const;

    KZArray<Level> mLevels;
    KZRef<KZRenderTargetSet> mMotionTarget; // null until it is needed
};

// Returns the shader constant "gGauss9Offset" for a nine-texel blur along x or y that uses two pairs of
// samples.
KZVector4 KZGetBlurOffsets(f32 texelX, f32 texelY);
