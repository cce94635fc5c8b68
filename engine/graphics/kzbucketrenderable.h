#pragma once

// One thing to draw, on its way from a drawable to a render pass.

#include "engine/graphics/effectsframework/kzeffect.h"
#include "engine/graphics/effectsframework/kzshaderparameterbundle.h"
#include "engine/graphics/kzmeshbase.h"

class KZDrawable;
struct KZRenderBucket;

constexpr u32 cMaxNumScreenSegments = 2;
constexpr u32 cAllScreenSegments = ~0u;

// What a drawable hands to KZGraphicsManager::AddBucketRenderable, which copies all of it:
//     KZBucketRenderableInfo info;
//     info.mSortKey = static_cast<u32>(mTechnique);
//     info.mDrawable = this;
//     info.mEffect = effect;
//     info.mItemParameters = &mParameters;
//     gpGraphicsManager->AddBucketRenderable(KZPass::Water, info);
// Things with the same effect and sort key form a bucket: the drawable of one of them begins the technique
// for all. So one sort key must mean one technique.
struct KZBucketRenderableInfo {
    u32 mSortKey = 0;
    u32 mSegmentMask = cAllScreenSegments; // as KZGraphicsManager::GetScreenSegmentVisibilityMask gives it
    f32 mSortValues[cMaxNumScreenSegments] = {}; // for each segment, what the pass sorts by

    KZDrawable* mDrawable = nullptr; // is called back
    KZEffect* mEffect = nullptr;
    KZMeshBase* mMesh = nullptr;
    u32 mUserValue = ~0u; // this and the mesh mean what the drawable wants them to

    const KZShaderParameterBundle* mItemParameters = nullptr;   // set before this thing is drawn
    const KZShaderParameterBundle* mBucketParameters = nullptr; // once a bucket, from the first thing in it
};

// What the pass keeps of it until it is drawn.
struct KZBucketRenderable {
    u32 mSortKey = 0;
    f32 mSortValue = 0; // of its screen segment
    u32 mSegment = 0;
    u32 mOrder = 0; // its number among the frame's things in this pass

    KZSafePtr<KZDrawable> mDrawable;
    KZSafePtr<KZMeshBase> mMesh;
    u32 mUserValue = ~0u;
    KZShaderParameterBundle mParameters;
    KZRenderBucket* mBucket = nullptr;

    KZEffect* GetEffect() const;
};
