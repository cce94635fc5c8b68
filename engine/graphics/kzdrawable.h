#pragma once

// Base class for everything that is drawn, such as models, terrain, lights and debug lines.
//
// Drawing is deferred. In each Update, the owner calls Submit, which adds items to the render passes. The
// passes draw them in parallel with the next Update, calling BeginTechnique once for each bucket and Render
// for each item. Those two callbacks must not read what Submit and the setters write. They may read only the
// item, which holds copies, and double-buffered data (kzframesides.h).

#include "engine/math/kzplacement.h"
#include "engine/messages/kzmessagetarget.h"

#include <atomic>

class KZGraphicsDeviceContext;
class KZRenderPass;
struct KZBucketRenderable;

class KZDrawable : public KZMessageTarget {
public:
    virtual void Update(f32 /*deltaTime*/) {}
    // Called in the End Frame job if the drawable has registered with
    // KZGraphicsManager::RegisterEndFrameDrawable.
    virtual void EndFrame() {}

    // May be called from any job of the Update. Returns false if nothing was submitted. An override must call
    // the base class first.
    virtual bool Submit();

    // Usually calls ThreadRenderThreadInitialize at once, on the calling thread. Only while there is no device, the
    // call is queued for the render thread, and Submit returns false until it has run.
    void QueueRenderThreadInitialize();
    // Creates the resources that need the device. An override must call the base class last.
    virtual void ThreadRenderThreadInitialize();

    // Runs on the render thread. Returns the technique's number of passes, or 0 to skip the bucket.
    virtual u32 BeginTechnique(KZGraphicsDeviceContext* /*context*/, KZRenderPass* /*pass*/,
                               KZBucketRenderable* /*item*/) {
        return 0;
    }
    // Begins, draws and ends each pass of the technique.
    virtual void Render(KZGraphicsDeviceContext* /*context*/, KZRenderPass* /*pass*/, u32 /*passCount*/,
                        KZBucketRenderable* /*item*/) {}

    bool IsEnabled() const { return mIsEnabled; }
    void SetEnabled(bool enabled) { mIsEnabled = enabled; }

protected:
    enum class Setup : u8 { NotDescribed, Pending, Ready };
    std::atomic<Setup> mSetup = Setup::Ready;

private:
    bool mIsEnabled = true;

    KZ_CLASS(KZDrawable, KZMessageTarget)
};

// A drawable with a placement in the world.
class KZPositionedDrawable : public KZDrawable {
public:
    const KZPlacement& GetPlacement() const { return mPlacement; }
    void SetPlacement(const KZPlacement& placement) { mPlacement = placement; }

    KZMatrix44 mLocalMatrix; // applied before the placement

protected:
    KZMatrix44 GetWorldMatrix() const { return mLocalMatrix * mPlacement.mMatrix; }

private:
    KZPlacement mPlacement;

    KZ_CLASS(KZPositionedDrawable, KZDrawable)
};
