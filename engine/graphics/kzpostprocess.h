#pragma once

// Steps that work on the finished scene as a picture. Each belongs to a KZRenderPassPostProcess, which binds
// its target and gives it the picture.

#include "engine/graphics/device/kzgraphicsdevicecontext.h"
#include "engine/graphics/effectsframework/kzeffectvalues.h"

class KZScreenSegment;

class KZPostProcess {
public:
    virtual ~KZPostProcess() = default;
    virtual void CreateRenderTargets(KZRenderContext* /*renderContext*/) {}
    // True when it is known beforehand that the step will have nothing to add.
    virtual bool IsIdle() const { return false; }
    // False when the step has nothing to add.
    virtual bool Render(KZGraphicsDeviceContext* context, KZTexture* picture,
                        const KZScreenSegment& segment) = 0;
};

// Fog by distance and fog that lies on the ground, blended over the scene by its depth.
class KZPostProcessGBufferFog : public KZPostProcess {
public:
    bool Render(KZGraphicsDeviceContext* context, KZTexture* picture,
                const KZScreenSegment& segment) override;
};

// Gives each colour another one, as the light manager's look-up texture has it.
class KZPostProcessLUT : public KZPostProcess {
public:
    bool IsIdle() const override;
    bool Render(KZGraphicsDeviceContext* context, KZTexture* picture,
                const KZScreenSegment& segment) override;
};

// Makes the final picture of the scene's light: what is very bright shines over its surroundings, heated air
// bends, and the exposure decides what is white.
class KZPostProcessBloom : public KZPostProcess {
public:
    void CreateRenderTargets(KZRenderContext* renderContext) override;
    bool Render(KZGraphicsDeviceContext* context, KZTexture* picture,
                const KZScreenSegment& segment) override;

private:
    // Pictures of a quarter, a 16th and a 64th of the width, two each for blurring from one into the other.
    struct Level {
        KZRef<KZRenderTargetSet> mTargets[2];
    };

    void RenderBloom(KZGraphicsDeviceContext* context, KZEffect* effect, KZTexture* picture) const;
    void Blur(KZGraphicsDeviceContext* context, KZEffect* effect, const Level& level) const;
    void Draw(KZGraphicsDeviceContext* context, KZEffect* effect, const char* technique, KZTexture* source,
              KZRenderTargetSet* target) const;

    KZArray<Level> mLevels;
};

// The offsets "gGauss9Offset" of a blur over nine texels by two pairs of samples, along x or along y.
KZVector4 KZGetBlurOffsets(f32 texelX, f32 texelY);
