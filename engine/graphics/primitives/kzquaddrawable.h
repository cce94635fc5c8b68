#pragma once

#include "engine/threads/kzframesides.h"
#include "engine/graphics/kzdrawable.h"
#include "engine/graphics/kzsimplemesh.h"

enum class KZQuadSpace : u8 { World, Screen }; // the screen goes from -1 to 1, with y up
enum class KZQuadBlendMode : u8 { Opaque, AlphaBlended, AdditiveNoAlpha };

// One quad with a texture or a colour, on the screen or in the world. Its owner sets what it is like at any
// time in the Update, and submits it every frame.
class KZQuadDrawable : public KZDrawable {
public:
    // From the lower left corner on, clockwise. At first a quad of no size, white, with the whole texture.
    void SetCorners(const KZVector3& a, const KZVector3& b, const KZVector3& c, const KZVector3& d);
    // Two opposite corners.
    void SetRect(const KZVector2& first, const KZVector2& second, f32 depth);
    void SetUVs(const KZVector2& a, const KZVector2& b, const KZVector2& c, const KZVector2& d);
    void SetColor(const KZColor& color);
    void SetTexture(KZTexture* texture) { mQuad.mTexture = texture; }
    void SetTransform(const KZMatrix44& transform) { mTransform = transform; }
    void SetSpace(KZQuadSpace space) { mQuad.mSpace = space; }
    void SetBlendMode(KZQuadBlendMode mode) { mQuad.mBlendMode = mode; }
    void SetDepthTest(bool depthTest) { mQuad.mDepthTest = depthTest; }
    // Where it lies among others in a pass that sorts by depth.
    void SetSortDepth(f32 depth) { mSortDepth = depth; }
    // The user interface's at first.
    void SetRenderPass(KZPass pass) { mRenderPass = pass; }

    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    struct Vertex {
        f32 mPosition[3] = {};
        KZColor mColor = KZColor::cWhite;
        f32 mUV[2] = {};
    };
    struct Quad {
        Vertex mVertices[4] = {{.mUV = {0, 1}}, {.mUV = {0, 0}}, {.mUV = {1, 0}}, {.mUV = {1, 1}}};
        KZRef<KZTexture> mTexture;
        KZQuadSpace mSpace = KZQuadSpace::Screen;
        KZQuadBlendMode mBlendMode = KZQuadBlendMode::AlphaBlended;
        bool mDepthTest = false;
    };

    Quad mQuad;
    KZMatrix44 mTransform;
    f32 mSortDepth = 0;
    KZPass mRenderPass = KZPass::UserInterface;
    KZShaderParameterBundle mParameters;

    KZFrameSides<Quad> mSubmitted;
    KZRef<KZGraphicsBuffer> mBuffer; // the render thread's

    KZ_CLASS(KZQuadDrawable, KZDrawable)
};
