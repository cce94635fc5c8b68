#pragma once

// The base of everything that is drawn: models, terrain, lights, debug lines.
//
// Drawables never draw when asked. In every frame's Update their owner calls Submit, which files what there
// is to draw into render passes. Beside the next Update the passes draw it and call back: BeginTechnique once
// for each bucket, Render for each thing in it. Those two must not read what Submit and the setters write,
// only the item, which holds copies, and what changes sides with the frame (kzframesides.h).

#include "engine/graphics/kzbucketrenderable.h"
#include "engine/math/kzplacement.h"
#include "engine/messages/kzmessagetarget.h"

#include <atomic>

class KZRenderPass;

class KZDrawable : public KZMessageTarget {
public:
    virtual void Update(f32 /*deltaTime*/) {}
    // In the End Frame job, for those that asked for it (KZGraphicsManager::RegisterEndFrameDrawable).
    virtual void EndFrame() {}

    // Any job of the Update. False when nothing was submitted; every override asks the base first.
    virtual bool Submit();

    // Calls ThreadRenderThreadInitialize, at once or as soon as there is a device. Until then Submit refuses.
    void QueueRenderThreadInitialize();
    // Makes what needs the device. Overrides call the base last.
    virtual void ThreadRenderThreadInitialize();

    // On the render thread. The number of passes that the technique has, 0 to leave the bucket out.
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

// A drawable with a place in the world.
class KZPositionedDrawable : public KZDrawable {
public:
    const KZPlacement& GetPlacement() const { return mPlacement; }
    void SetPlacement(const KZPlacement& placement) { mPlacement = placement; }

    KZMatrix44 mLocalMatrix; // comes before the placement

protected:
    KZMatrix44 GetWorldMatrix() const { return mLocalMatrix * mPlacement.mMatrix; }

private:
    KZPlacement mPlacement;

    KZ_CLASS(KZPositionedDrawable, KZDrawable)
};
