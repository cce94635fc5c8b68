#pragma once

// One step in drawing a screen segment: binds its targets, clears them, draws what drawables have submitted
// to it, and ends. What a pass draws into and how is a matter of its settings, which its owner gives it
// before CreateRenderTargets; a subclass adds work of its own before or after the submitted things.
//
// Made, drawn and deleted on the render thread. AddBucketRenderable takes any number of jobs at once.

#include "engine/threads/kzframesides.h"
#include "engine/graphics/device/kzgraphicsdevicecontext.h"
#include "engine/graphics/kzbucketrenderable.h"

#include <memory>
#include <optional>

class KZScreenSegment;

enum class KZSortMode : u32 {
    ByBucket,  // the buckets in the order in which each was first used; within one, by ascending value
    Ascending, // by sort value, whatever bucket that takes
    Descending,
    Custom, // as the subclass has it, in RenderCustom
};

// All things of one pass with the same effect and sort key. They stay from frame to frame, so that nothing is
// allocated as long as there are not more things than before.
struct KZRenderBucket {
    KZ_MEMORY(Graphics);

    struct Contents {
        KZRef<KZEffect> mEffect;
        KZShaderParameterBundle mParameters;
        bool mHasParameters = false;
        KZArray<std::unique_ptr<KZBucketRenderable>> mItems; // the first mCount are this frame's
        u32 mCount = 0;
    };

    const KZEffect* mpEffect; // tells the bucket from others; it may be dead
    u32 mSortKey;
    KZFrameSides<Contents> mContents;
};

class KZRenderPass : public KZTypedClass {
public:
    explicit KZRenderPass(KZPass id);

    KZPass GetId() const { return mId; }
    const char* GetName() const;

    // Settings.

    bool mIsEnabled = true;
    KZSortMode mSortMode = KZSortMode::ByBucket;
    // Draws what the eye carries with it: it is at the origin and looks along Y, through a lens of its own
    // (KZGraphicsSettings::mFirstPersonCameraHFOV).
    bool mIsFirstPerson = false;

    // Draws into the screen segment's part of the back buffer; else into the parent's targets; else into
    // targets of its own.
    bool mRendersToBackBuffer = false;
    KZRenderPass* mpParent = nullptr;
    struct ColorTarget {
        KZTextureFormat mFormat;
        u32 mSRGBMode = 0;
    };
    KZArray<ColorTarget> mColorTargets;
    enum class Depth { None, Own, RenderContext } mDepth = Depth::RenderContext;

    u32 mClearFlags = 0;
    std::optional<KZColor> mClearColor; // without one, the colour of the graphics settings
    // Leaves a copy of the depths for those who read them (KZGraphicsDeviceContext::GetDepthNormalTexture).
    bool mCopiesDepth = false;

    // Drawing.

    // As large as the picture. Large screenshots draw the scene, which is what has the scene's depth, in
    // twice that size.
    virtual void CreateRenderTargets(KZRenderContext* renderContext);
    // Null for the back buffer.
    KZRenderTargetSet* GetRenderTargetSet() const;
    // What the pass leaves for others. Null when there is no such target.
    virtual KZTexture* GetColorTexture(u32 index = 0) const;

    void AddBucketRenderable(const KZBucketRenderableInfo& info, u32 segment);
    // The number of things drawn.
    u32 Render(KZGraphicsDeviceContext* context, KZScreenSegment* segment);
    // The segment being drawn.
    const KZScreenSegment& GetScreenSegment() const { return *mpSegment; }
    // Forgets what has been drawn.
    virtual void ResetBuckets();
    // Draws what was submitted to another pass: for pictures of the same frame.
    void SetBucketSource(KZRenderPass* source) { mpBucketSource = source; }

protected:
    void CreateRenderTargets(u32 width, u32 height, KZTexture* sceneDepth);
    // The part of the target that is drawn.
    virtual KZViewport GetViewport() const;
    virtual void BeginRender(KZGraphicsDeviceContext* context);
    virtual u32 RenderBuckets(KZGraphicsDeviceContext* context);
    virtual void EndRender(KZGraphicsDeviceContext* context);

    // For KZSortMode::Custom. The pass receives each thing as it is submitted, one at a time, keeps it in
    // KZFrameSides until ResetBuckets, and draws it there by RenderItem. Large screenshots draw through the pass
    // whose things they show.
    virtual void AddBucketRenderableCustom(KZBucketRenderable* /*item*/) {}
    virtual u32 RenderCustom(KZGraphicsDeviceContext* /*context*/) { return 0; }
    // False when there was nothing to draw. Things of one bucket in a row share its technique.
    bool RenderItem(KZGraphicsDeviceContext* context, KZBucketRenderable* item);

private:
    struct DrawOrder {
        f32 mValue;
        u32 mOrder;
        KZBucketRenderable* mItem;
    };

    KZRenderBucket& GetBucket(KZEffect* effect, u32 sortKey);
    void SortItems(u32 segment);
    void EndBucket(KZGraphicsDeviceContext* context);

    const KZPass mId;
    KZRef<KZRenderTargetSet> mTargets;
    KZScreenSegment* mpSegment = nullptr;

    KZCriticalSection mLock{"RenderPass"};             // guards the list of buckets, and their update side
    KZArray<std::unique_ptr<KZRenderBucket>> mBuckets; // in the order of their first use
    KZFrameSides<u32> mItemCounts;
    KZRenderPass* mpBucketSource = this;
    KZRenderBucket* mpCurrentBucket = nullptr;
    u32 mTechniquePassCount = 0;               // of the current bucket
    KZArray<KZRenderBucket*> mRenderedBuckets; // these two only save allocations
    KZArray<DrawOrder> mDrawOrder;

    KZ_CLASS(KZRenderPass, KZTypedClass)
};
