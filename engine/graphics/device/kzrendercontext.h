#pragma once

// A render context draws one screen segment. It holds an ordered list of render passes and the targets that
// they share. The game's graphics manager creates and destroys both, and device contexts read the targets of
// the current render context.

#include "engine/graphics/device/kzrendertargetset.h"

class KZRenderPass;

// The render passes in drawing order. Which of them exist depends on the render mode and the quality settings
// (see GameGraphicsManager).
enum class KZPass : u8 {
    DepthNormal,
    SolidGeometry,
    ScreenSpaceAmbientOcclusion,
    ObjectShadows,
    GBufferAccumulation,
    SkyBox,
    Water,
    ProjectedDepthGeometry,
    PostProcessGBufferFog,
    TranslucentGeometry,
    DebugDepthTest,
    ParticleEffectsColor,
    ParticleEffectsDistortion,
    PostProcessBloom,
    PostProcessLUT,
    DebugPlayerScreen,
    DebugFullScreen,
    VideoPlayers,
    UserInterface,
};
constexpr u32 cPassCount = 19;

struct KZRenderContext {
    u16 mWidth = 0;
    u16 mHeight = 0;
    bool mRendersToBackBuffer = true;
    bool mIsFullScreen = true;
    bool mIsHighResolution = false; // used for screenshots, which draw the scene at twice the size

    KZArray<KZRenderPass*> mRenderPasses;
    KZRenderPass* mPassesById[cPassCount] = {};    // null for those that do not exist
    KZRenderPass* mpFullScreenSplitPass = nullptr; // the first pass that is drawn once for all segments

    KZRef<KZTexture> mDepthNormalTexture; // the readable copy of the depth target
    KZRef<KZTexture> mDepthStencilTexture;

    KZRenderPass* GetPass(KZPass pass) const { return mPassesById[static_cast<u32>(pass)]; }
};
