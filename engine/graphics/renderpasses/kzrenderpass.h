#pragma once

// One step in drawing a screen segment. A pass binds and clears its targets and draws the items that
// drawables have submitted to it. Its owner configures it through the settings below before calling
// CreateRenderTargets. A subclass can add its own work before or after the items.
//
// A pass is created, drawn and deleted on the render thread. AddBucketRenderable is thread-safe.

#include "engine/threads/kzframesides.h"
#include "engine/graphics/device/kzgraphicsdevicecontext.h"
#include "engine/graphics/kzbucketrenderable.h"

#include <memory>
#include <optional>

class KZScreenSegment;

enum class KZSortMode : u32 {
    ByBucket,  // buckets in order of first use, and their items by ascending sort value
    Ascending, // by sort value, regardless of bucket
    Descending,
    Custom, // the subclass decides in RenderCustom
};

// All items of one pass that have the same effect and sort key. The item objects are reused from frame to
// frame, so nothing is allocated unless their number grows.
struct KZRenderBucket {
    KZ_MEMORY(Graphics);

    // Job threads submit through different lanes, so that they do not wait for each other.
    static constexpr u32 cNumLanes = 8;

    struct Contents {
        KZRef<KZEffect> mEffect;
        KZShaderParameterBundle mParameters;
        std::atomic<bool> mIsUsed = false, mHasParameters = false;
    };
    struct Items {
        KZArray<std::unique_ptr<KZBucketRenderable>> mItems; // the first mCount belong to this frame
        u32 mCount = 0;
    };

    const KZEffect* mpEffect; // only identifies the bucket; the effect may have been deleted
    u32 mSortKey;
    KZFrameSides<Contents> mContents = {};
    KZArray<KZFrameSides<Items>> mLanes = KZArray<KZFrameSides<Items>>(cNumLanes);
};

class KZRenderPass : public KZTypedClass {
public:
    explicit KZRenderPass(KZPass id);

    KZPass GetId() const { return mId; }
    const char* GetName() const;

    // Settings.

    bool mIsEnabled = true;
    KZSortMode mSortMode = KZSortMode::ByBucket;
    // Draws objects that move with the camera. The camera is then at the origin, looks along Y and has its
    // own field of view (KZGraphicsSettings::mFirstPersonCameraHFOV).
    bool mIsFirstPerson = false;

    // If this is set, the pass draws into the screen segment's part of the back buffer. Otherwise it uses its
    // parent's targets if it has a parent, and its own if not.
    bool mRendersToBackBuffer = false;
    KZRenderPass* mpParent = nullptr;
    struct ColorTarget {
        KZTextureFormat mFormat;
        u32 mSRGBMode = 0;
    };
    KZArray<ColorTarget> mColorTargets;
    enum class Depth { None, Own, RenderContext } mDepth = Depth::RenderContext;

    u32 mClearFlags = 0;
    std::optional<KZColor> mClearColor; // defaults to the colour in the graphics settings
    // Makes the pass copy the depth target for later passes to read
    // (KZGraphicsDeviceContext::GetDepthNormalTexture).
    bool mCopiesDepth = false;

    // Drawing.

    // The targets have the size of the render context. For large screenshots, the passes that use the scene's
    // depth target get twice that size.
    virtual void CreateRenderTargets(KZRenderContext* renderContext);
    // Returns null if the pass draws into the back buffer.
    KZRenderTargetSet* GetRenderTargetSet() const;
    // Returns a colour target for later passes to read, or null if there is no such target.
    virtual KZTexture* GetColorTexture(u32 index = 0) const;

    void AddBucketRenderable(const KZBucketRenderableInfo& info, u32 segment);
    // Returns the number of items drawn.
    u32 Render(KZGraphicsDeviceContext* context, KZScreenSegment* segment);
    // Returns the segment that is being drawn.
    const KZScreenSegment& GetScreenSegment() const { return *mpSegment; }
    // Clears the items that have been drawn.
    virtual void ResetBuckets();
    // Makes this pass draw the items that were submitted to another, to render the same frame again.
    void SetBucketSource(KZRenderPass* source) { mpBucketSource = source; }

protected:
    void CreateRenderTargets(u32 width, u32 height, KZTexture* sceneDepth);
    // Returns the part of the target to draw into.
    virtual KZViewport GetViewport() const;
    virtual void BeginRender(KZGraphicsDeviceContext* context);
    virtual u32 RenderBuckets(KZGraphicsDeviceContext* context);
    virtual void EndRender(KZGraphicsDeviceContext* context);

    // These implement KZSortMode::Custom. The pass receives the items one at a time as they are submitted,
    // keeps them in a KZFrameSides until ResetBuckets, and draws each with RenderItem. Large screenshots call
    // the pass to which the items were submitted.
    virtual void AddBucketRenderableCustom(KZBucketRenderable* /*item*/) {}
    virtual u32 RenderCustom(KZGraphicsDeviceContext* /*context*/) { return 0; }
    // Returns false if nothing was drawn. Consecutive items of one bucket share its technique.
    bool RenderItem(KZGraphicsDeviceContext* context, KZBucketRenderable* item);

private:
    struct DrawOrder {
        f32 mValue;
        i64 mOrder;
        KZBucketRenderable* mItem;
    };

    struct alignas(64) Lane {
        KZCriticalSection mLock{"RenderPassLane"}; // guards this lane of every bucket
        KZArray<KZRenderBucket*> mKnownBuckets;
    };

    KZRenderBucket& GetBucket(KZEffect* effect, u32 sortKey);
    KZRenderBucket& PrepareBucket(Lane& lane, const KZBucketRenderableInfo& info);
    void SortItems(u32 segment);
    void EndBucket(KZGraphicsDeviceContext* context);

    const KZPass mId;
    KZRef<KZRenderTargetSet> mTargets;
    KZScreenSegment* mpSegment = nullptr;

    KZCriticalSection mLock{"RenderPass"};             // guards the list of buckets and their contents
    KZArray<std::unique_ptr<KZRenderBucket>> mBuckets; // in the order of their first use
    KZArray<Lane> mLanes = KZArray<Lane>(KZRenderBucket::cNumLanes);
    KZRenderPass* mpBucketSource = this;
    KZRenderBucket* mpCurrentBucket = nullptr;
    u32 mTechniquePassCount = 0;               // the pass count of the current bucket's technique
    KZArray<KZRenderBucket*> mRenderedBuckets; // these two are members only to avoid allocations
    KZArray<DrawOrder> mDrawOrder;

    KZ_CLASS(KZRenderPass, KZTypedClass)
};
