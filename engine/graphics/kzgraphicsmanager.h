#pragma once

// The renderer: owns the graphics device, the parts of the screen with their cameras, and the render passes
// that draw them. Drawables hand it what they want drawn; what the passes are and what they draw into is the
// game's decision (GameGraphicsManager).
//
// One frame: Update fills the passes' buckets and the segments' camera values; End Frame changes sides and
// queues the Render job; that draws, shows the picture and empties the buckets, beside the next Update.

#include "engine/graphics/kzgraphicsassets.h"
#include "engine/assets/kzassetreference.h"
#include "engine/core/kzmanager.h"
#include "engine/graphics/kzbucketrenderable.h"
#include "engine/graphics/kzfullscreenquad.h"
#include "engine/graphics/kzgraphicssettings.h"
#include "engine/graphics/kzscreensegment.h"

#include <optional>

class KZDebugPrimitiveDrawable;
class KZDrawable;
class KZVideoPlayer;

enum class KZRenderMode : u32 {
    DeferredLighting, // normals and depth, then the lights, then the materials under that light
    DeferredShading,  // materials into a G-buffer, then the lights on that
    ForwardShading,   // the sun only, in one go
};

// From the options gfx_quality, ssao, shadows, bloom, terrain, lighting and distortion.
struct KZGraphicsQuality {
    u32 mSsao = 2;       // 0 off, 1 half resolution, 2 full
    u32 mShadows = 4;    // 0 off, 1 to 4: from very low to full resolution
    u32 mBloom = 2;      // 0 off, 1 medium, 2 full
    u32 mTerrain = 1;    // 0 at most three layers, 1 at most five
    u32 mLighting = 2;   // 0 without point lights, 1 simple, 2 full
    u32 mDistortion = 1; // 0 off, 1 on
};

// The effects that the renderer loads, each from the file of its name in "Shaders".
enum class KZStandardEffect : u32 {
    Quad,
    DebugPrimitive,
    Font,
    Lighting,
    ParticleEffects,
    PostProcess,
    PostProcessBloom,
    PostProcessDistortion,
    PostProcessDrawTexturedQuad,
    PostProcessMotionBlur,
    PostProcessGBufferFog,
    PostProcessLUT,
    Reticle,
    SkyBox,
    Water,
    LineList,
    HeatMap,
    Lightning,
    Models, // these two are others for each render mode
    Terrain,
};
constexpr u32 cNumStandardEffects = 20;

// What a screen segment is drawn with: the targets of the whole window, or some of its own in another size.
struct KZRenderContextRequest {
    bool mIsFullScreen = true;
    u16 mWidth = 0;
    u16 mHeight = 0;
};

class KZGraphicsManager : public KZManager {
public:
    KZGraphicsManager();
    ~KZGraphicsManager() override;

    // Drawing, from any job of the Update. A pass that does not exist, or not for a segment of the mask,
    // draws nothing.
    void AddBucketRenderable(KZPass pass, const KZBucketRenderableInfo& info);
    // For KZBucketRenderableInfo: bit i for a sphere seen in segment i, bit 16 + i when its shadow matters
    // there.
    u32 GetScreenSegmentVisibilityMask(const KZSphere& sphere, bool testShadow) const;
    // From any thread, for every frame that the player shall be shown in.
    void SubmitVideoPlayer(KZVideoPlayer* player);
    // The drawable's EndFrame runs in every End Frame job from now on.
    void RegisterEndFrameDrawable(KZDrawable* drawable);
    // Null until it has loaded.
    KZEffect* GetEffect(KZStandardEffect effect) const;
    // The shine of materials that have no control mask.
    const KZAssetReference<KZTextureAsset>& GetDefaultSpecularTexture() const {
        return mDefaultSpecularTexture;
    }
    // While drawing is off, frames show nothing and follow each other as fast as they can. For tests.
    void SetDrawingEnabled(bool enabled) { mIsDrawingEnabled = enabled; }
    // Makes the next drawn frame link the shaders of all standard effects. Call it while a level loads, so that
    // play does not stall when an effect first appears.
    void RequestShaderLinking() { mIsLinkingRequested = true; }
    // On the render thread. Returns false if any shaders do not link.
    bool LinkShaders();

    // On the render thread.
    const KZFullScreenQuad& GetFullScreenQuad() const { return mFullScreenQuad; }
    // The texture over the whole target.
    void DrawFullScreenQuad(KZGraphicsDeviceContext* context, KZTexture* texture);
    KZGraphicsDeviceContext* GetImmediateContext() const { return mImmediateContext; }
    // Writes the back buffer, or with the option hires a picture of that size and, when it is a large one, the
    // tiles that it is put together from, into a new folder.
    void TakeScreenshot(const KZString& prefix);

    // Screen segments: one, or two for a split screen or a picture in the picture. What is asked for here
    // happens at the end of the frame.
    void RequestScreenSegmentCount(u32 count) { mRequestedSegmentCount = count; }
    void RequestScreenSegmentCamera(u32 segment, KZGameCamera* camera) {
        mRequestedCameras[segment] = camera;
    }
    void RequestScreenSegmentViewport(u32 segment, const KZViewport& viewport) {
        mRequestedViewports[segment] = viewport;
    }
    void RequestRenderContext(u32 segment, const KZRenderContextRequest& request) {
        mContextRequests[segment] = request;
    }
    u32 GetScreenSegmentCount() const { return mSegmentCount; }
    KZScreenSegment* GetScreenSegment(u32 index);
    KZGameCamera* GetScreenSegmentCamera(u32 index) const;
    virtual bool SupportsScreenSegmentCount(u32 count) const = 0;

    // Happens at the end of the frame, too. The picture stands still until the mode's effects have loaded. Who
    // keeps parameters of the effects for models or terrain asks for them anew when the effect is another one.
    void RequestRenderMode(KZRenderMode mode) { mRequestedRenderMode = mode; }

    // What applies to the frame: changed in End Frame only, so that every job may read it.
    const KZGraphicsSettings& GetSettings() const { return mSettings; }
    const KZShadowsSettings& GetShadowsSettings() const { return mShadowsSettings; }
    KZRenderMode GetRenderMode() const { return mRenderMode; }
    const KZGraphicsQuality& GetQuality() const { return mQuality; }
    u32 GetShadowMapSize() const;
    bool AreShadowsEnabled() const { return mQuality.mShadows != 0 && mShadowsSettings.mShadowsEnabled; }
    bool IsInstancingEnabled() const { return mIsInstancingEnabled; }
    u32 GetRenderWidth() const { return mWindow.mWidth; }
    u32 GetRenderHeight() const { return mWindow.mHeight; }
    f32 GetAspectRatio() const {
        return static_cast<f32>(mWindow.mWidth) / static_cast<f32>(std::max(mWindow.mHeight, 1u));
    }
    // While a screenshot is drawn in parts, which cannot look beyond their edges.
    bool IsDrawingTiles() const { return mIsDrawingTiles; }

    // What sky box, water and fog show. The frame's is the one to draw with.
    void SetSkyTexture(KZTexture* texture) { mSkyTexture = texture; }
    KZTexture* GetSkyTexture() const { return mFrameSkyTexture; }

    // For anybody in the Update and End Frame jobs to draw lines with: in the world, and over everything. Null
    // before the device is made.
    KZDebugPrimitiveDrawable* GetDebugDrawable() const { return mDebugDrawable; }
    KZDebugPrimitiveDrawable* GetDebugScreenDrawable() const { return mDebugScreenDrawable; }

    // The frame, for the game manager. All but PostUpdate belong to the End Frame job.
    void PostUpdate();
    void EndFrameUpdate();
    void QueueRenderJobs();

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    // On the render thread. False when there is no device to be had.
    bool RenderThreadInitialize(const KZManagerInitParams* params);
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;
    void ReleaseAssets();
    // On the render thread.
    void Shutdown() override;

protected:
    // Makes targets for a render context of a new size, and its passes when it has none. On the render
    // thread.
    virtual void CreateScreenRenderTargets(KZRenderContext* renderContext) = 0;
    // Takes away targets and passes; the size stays.
    virtual void DestroyScreenRenderTargets(KZRenderContext* renderContext) = 0;
    virtual KZRenderMode GetDefaultRenderMode() const = 0;

private:
    // kzgraphicsmanager.cpp
    void InitQualitySettings();
    void LoadEffects();
    void LoadEffect(KZStandardEffect effect);

    // kzrenderframe.cpp
    void ApplyWindowSize();
    void ApplyRequests();
    void ApplyRenderMode();
    void CopySettings();
    static void RenderJob(void* manager, void*);
    void RenderFrame();
    void RenderScreenSegments();
    void ResetBuckets();
    void WaitForPicture();

    // kzscreenshots.cpp
    void TakeLargeScreenshot(const KZString& prefix, u32 width, u32 height);

    KZWindowRecord mWindow;
    KZRef<KZGraphicsDeviceContext> mImmediateContext;
    KZRenderMode mRenderMode = KZRenderMode::DeferredShading;
    KZGraphicsQuality mQuality;
    bool mIsInstancingEnabled;
    bool mIsCullingEnabled;
    KZGraphicsSettings mSettings;
    KZShadowsSettings mShadowsSettings;
    KZRef<KZTexture> mSkyTexture;
    KZRef<KZTexture> mFrameSkyTexture;

    KZScreenSegment mFullScreenSegment{0};
    KZScreenSegment mSegments[cMaxNumScreenSegments] = {KZScreenSegment(0), KZScreenSegment(1)};
    u32 mSegmentCount = 0;
    KZRenderContext mRenderContext; // of the whole window
    KZRenderContext mSegmentContexts[cMaxNumScreenSegments];

    u32 mPendingWidth = 0;
    u32 mPendingHeight = 0;
    std::optional<KZRenderMode> mRequestedRenderMode;
    u32 mRequestedSegmentCount = 0; // 0 for no request
    KZSafePtr<KZGameCamera> mRequestedCameras[cMaxNumScreenSegments];
    std::optional<KZViewport> mRequestedViewports[cMaxNumScreenSegments];
    KZRenderContextRequest mContextRequests[cMaxNumScreenSegments];

    KZSafePtr<KZEffectAsset> mEffects[cNumStandardEffects]; // each with a reference
    KZAssetReference<KZTextureAsset> mDefaultSpecularTexture;
    KZFullScreenQuad mFullScreenQuad;
    KZSafePtr<KZDebugPrimitiveDrawable> mDebugDrawable;
    KZSafePtr<KZDebugPrimitiveDrawable> mDebugScreenDrawable;

    KZCriticalSection mLock{"KZGraphicsManager"}; // guards the list
    KZArray<KZSafePtr<KZDrawable>> mEndFrameDrawables;

    // As of the last End Frame, for the Render job.
    bool mCanDraw = false;
    std::atomic<bool> mIsDrawingEnabled = true;
    std::atomic<bool> mIsLinkingRequested = false;
    bool mIsScreenshotWanted = false;

    u32 mPlaybackFrame = 0;
    bool mIsDrawingTiles = false;
    std::chrono::steady_clock::time_point mNextPicture;

    KZ_CLASS(KZGraphicsManager, KZManager)
};

extern KZGraphicsManager* gpGraphicsManager;
