#pragma once

// Jagged, branching bolts. In a frame in which it fires, the owner adds the bolts and then calls Submit, which
// gives them a new random shape. One thread uses it at a time. It never draws from the game's random numbers.

#include "engine/threads/kzframesides.h"
#include "engine/graphics/kztechniquedrawable.h"

struct LightningBolt {
    KZVector3 mStart;
    KZVector3 mEnd;
    KZColor mColor = KZColor::cWhite;
    f32 mIntensity = 1.0f;
    f32 mRadius = 0.0f;            // how far it strays from the straight line
    f32 mLineSize = 1.0f;          // half its width
    f32 mSizeFalloff = 0.5f;       // the width of a branch, as a part of its parent's
    f32 mBranchProbability = 0.0f; // at each kink
    f32 mBranchScale = 0.5f;
    f32 mMinSegmentLength = 10.0f;
    f32 mMaxSegmentLength = 20.0f;
};

class LightningEffect : public KZTechniqueDrawable {
public:
    static constexpr u32 cMaxVertexPairs = 200;

    struct Vertex {
        KZPackedVector3 mPosition;
        KZColor mColor;
    };

    void AddBolt(const LightningBolt& bolt);
    // Turns the bolts that were added into one triangle strip that faces the viewer. Without new bolts the last
    // strip stays.
    const KZArray<Vertex>& BuildStrip(const KZVector3& viewDirection);

    bool Submit() override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    // Both return false when the strip is full.
    bool GenerateBolt(LightningBolt bolt, const KZVector3& viewDirection);
    bool AddVertexPair(const KZVector3& first, const KZVector3& second, const KZColor& color);

    KZArray<LightningBolt> mBolts;
    KZArray<Vertex> mStrip;
    bool mHasWarned = false;
    KZFrameSides<KZArray<Vertex>> mSubmitted;
    KZRef<KZGraphicsBuffer> mVertexBuffer; // used only by the render thread

    KZ_CLASS(LightningEffect, KZDrawable)
};
