#pragma once

#include "engine/graphics/renderpasses/kzrenderpass.h"
#include "engine/videoplayer/kzvideoplayer.h"

// Lets video players draw over the window.
class KZRenderPassVideoPlayers : public KZRenderPass {
public:
    KZRenderPassVideoPlayers() : KZRenderPass(KZPass::VideoPlayers) { mRendersToBackBuffer = true; }

    // The player is drawn in the next rendered frame only. This is thread-safe.
    void AddVideoPlayer(KZVideoPlayer* player);
    void ResetBuckets() override;

protected:
    u32 RenderBuckets(KZGraphicsDeviceContext* context) override;

private:
    KZCriticalSection mLock{"RenderPassVideoPlayers"}; // guards the update side
    KZFrameSides<KZArray<KZSafePtr<KZVideoPlayer>>> mPlayers;

    KZ_CLASS(KZRenderPassVideoPlayers, KZRenderPass)
};
