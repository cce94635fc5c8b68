#pragma once

// The level's water, drawn as one flat sheet with two scrolling normal maps. It reflects the sky and hides
// more of the ground the deeper it is. The owner may set its values at any time in the Update.

#include "engine/graphics/kztechniquedrawable.h"

class WaterDrawable : public KZTechniqueDrawable {
public:
    WaterDrawable();

    void SetWaterHeight(f32 height) { mHeight = height; }
    void SetSurfaceColor(const KZColor& color) { mSurfaceColor = color; }
    void SetMieScatterCoefficient(f32 coefficient) { mMieScatterCoefficient = coefficient; }
    void SetRayleighScatterCoefficients(const KZVector4& coefficients) {
        mRayleighScatterCoefficients = coefficients;
    }
    void SetNormalMapA(KZTexture* texture) { mNormalMapA = texture; }
    void SetNormalMapB(KZTexture* texture) { mNormalMapB = texture; }

    void Update(f32 deltaTime) override;
    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    f32 mHeight = 0.0f;
    KZColor mSurfaceColor{0.7f, 0.7f, 0.7f, 1.0f};
    f32 mMieScatterCoefficient = 0.018f;
    KZVector4 mRayleighScatterCoefficients{0.65f, 0.41f, 0.23f, 0.055f};
    KZVector4 mScrollA; // the offset in x and y, the scale in z
    KZVector4 mScrollB;
    KZRef<KZTexture> mNormalMapA;
    KZRef<KZTexture> mNormalMapB;
    KZTriangleMesh<KZPackedVector3> mPlane;

    KZ_CLASS(WaterDrawable, KZDrawable)
};
