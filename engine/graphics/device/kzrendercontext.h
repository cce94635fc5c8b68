#pragma once

// What draws a screen segment: an ordered list of render passes and the targets that they share. The graphics
// manager's subclass fills and empties it; device contexts read the targets of the one being drawn.

#include "engine/graphics/device/kzrendertargetset.h"

class KZRenderPass;

struct KZRenderContext {
    u16 mWidth = 0;
    u16 mHeight = 0;
    bool mRendersToBackBuffer = true;
    bool mIsFullScreen = true;
    bool mIsInitialized = false;
    bool mIsHighResolution = false;
    u32 mRenderMode = 1; // a KZRenderMode

    KZArray<KZRenderPass*> mRenderPasses;
    KZRenderPass* mpStartPass = nullptr;           // null: drawing starts at the first pass
    KZRenderPass* mpFullScreenSplitPass = nullptr; // the first pass drawn once for all segments

    KZRef<KZTexture> mDepthNormalTexture; // the readable copy of the depth target
    KZRef<KZTexture> mDepthStencilTexture;
    KZRef<KZRenderTargetSet> mTargetSets[2];
    KZRef<KZTexture> mFurtherTarget;
};
