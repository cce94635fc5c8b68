#pragma once

// What draws a screen segment: an ordered list of render passes and the targets that they share. The graphics
// manager's subclass fills and empties it; device contexts read the targets of the one being drawn.

#include "engine/graphics/device/kzrendertargetset.h"

class KZRenderPass;

// The render passes by what they are for, in the order of drawing. Which of them exist depends on the render
// mode and on the quality (GameGraphicsManager).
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
    bool mIsHighResolution = false; // a screenshot's, which draws the scene in twice the size

    KZArray<KZRenderPass*> mRenderPasses;
    KZRenderPass* mPassesById[cPassCount] = {};    // null for those that do not exist
    KZRenderPass* mpFullScreenSplitPass = nullptr; // the first pass drawn once for all segments

    KZRef<KZTexture> mDepthNormalTexture; // the readable copy of the depth target
    KZRef<KZTexture> mDepthStencilTexture;

    KZRenderPass* GetPass(KZPass pass) const { return mPassesById[static_cast<u32>(pass)]; }
};
