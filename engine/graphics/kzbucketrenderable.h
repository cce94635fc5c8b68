#pragma once

// An item that a drawable submits to a render pass.

#include "engine/graphics/effectsframework/kzeffect.h"
#include "engine/graphics/effectsframework/kzshaderparameterbundle.h"
#include "engine/graphics/kzmeshbase.h"

class KZDrawable;
struct KZRenderBucket;

constexpr u32 cMaxNumScreenSegments = 2;
constexpr u32 cAllScreenSegments = ~0u;

// A drawable passes this to KZGraphicsManager::AddBucketRenderable, which copies all of it:
//     KZBucketRenderableInfo info;
//     info.mSortKey = static_cast<u32>(mTechnique);
//     info.mDrawable = this;
//     info.mEffect = effect;
//     info.mItemParameters = &mParameters;
//     gpGraphicsManager->AddBucketRenderable(KZPass::Water, info);
// Items with the same effect and sort key form a bucket, and the drawable of one item begins the technique
// for all of them. Items with the same sort key must therefore use the same technique.
struct KZBucketRenderableInfo {
    u32 mSortKey = 0;
    u32 mSegmentMask = cAllScreenSegments;       // from KZGraphicsManager::GetScreenSegmentVisibilityMask
    f32 mSortValues[cMaxNumScreenSegments] = {}; // the value to sort by in each segment

    KZDrawable* mDrawable = nullptr; // called back to draw the item
    KZEffect* mEffect = nullptr;
    KZMeshBase* mMesh = nullptr;
    u32 mUserValue = ~0u; // only the drawable interprets this and the mesh

    const KZShaderParameterBundle* mItemParameters = nullptr; // applied before this item is drawn
    // These are applied once per bucket, from its first item.
    const KZShaderParameterBundle* mBucketParameters = nullptr;
};

// The copy of an item that the pass keeps until it is drawn.
struct KZBucketRenderable {
    u32 mSortKey = 0;
    f32 mSortValue = 0; // the value for its screen segment
    u32 mSegment = 0;
    i64 mOrder = 0; // when it was submitted; threads would have to take turns at a counter

    KZSafePtr<KZDrawable> mDrawable;
    KZSafePtr<KZMeshBase> mMesh;
    u32 mUserValue = ~0u;
    KZShaderParameterBundle mParameters;
    KZRenderBucket* mBucket = nullptr;

    KZEffect* GetEffect() const;
};
