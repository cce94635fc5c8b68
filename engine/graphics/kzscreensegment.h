#pragma once

// A part of the window with a camera of its own: the whole window, or one of the two pictures of a split
// screen. It keeps the camera's values of the frame for the render thread, where shaders see them as
// "TransformGlobals" and "LightingSharedGlobals".

#include "engine/threads/kzframesides.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/device/kzgraphicsdevicecontext.h"

class KZRenderPass;

// A part of a picture, in clip space: left and top edge, width and height.
struct KZTile {
    f32 mLeft = -1;
    f32 mTop = 1;
    f32 mWidth = 2;
    f32 mHeight = 2;

    // Takes texture coordinates of the tile to those of the whole picture: scale in x and y, offset in z and
    // w.
    KZVector4 GetUVScaleAndBias() const {
        return {0.5f * mWidth, 0.5f * mHeight, 0.5f * (mLeft + 1), 0.5f - 0.5f * mTop};
    }
    KZViewport GetViewport() const {
        return {0.5f * (mLeft + 1), 0.5f - 0.5f * mTop, 0.5f * mWidth, 0.5f * mHeight};
    }
    // Follows a projection, of whose clip space the tile becomes the whole.
    KZMatrix44 GetMatrix() const {
        const f32 x = 2 / mWidth;
        const f32 y = 2 / mHeight;
        return {x, 0, 0, 0, 0, y, 0, 0, 0, 0, 1, 0, -1 - x * mLeft, 1 - y * mTop, 0, 1};
    }
};

struct KZViewMatrices {
    KZMatrix44 mView;
    KZMatrix44 mProjection;
    KZMatrix44 mInverseProjection;
    KZMatrix44 mViewProjection;
    KZMatrix44 mInverseViewProjection;
    KZMatrix44 mLastInverseViewProjection; // of the frame before the last

    // All but the last.
    void Set(const KZMatrix44& view, const KZMatrix44& projection);
};

struct KZSegmentFrameValues : KZViewMatrices {
    KZViewMatrices mFirstPerson; // of what the eye carries with it: see KZRenderPass::mIsFirstPerson
    KZVector3 mCameraPosition;
    KZVector3 mCameraRight;
    KZVector3 mCameraUp;
    f32 mFieldOfView = 0;

    KZVector3 mSunColor; // linear; black without a sun
    KZVector3 mDirectionToSun = KZVector3::cUnitZ;
    KZMatrix44 mShadowMatrix;       // from the world into the shadow map
    KZMatrix44 mWarpedShadowMatrix; // follows it
    KZFrustum mShadowVolume;        // what may throw a shadow into the picture
    f32 mShadowSizeScale = 0;       // texels of the shadow map for each unit of a radius
    KZTile mSeenShadows;            // the part of the map that the picture needs
};

class KZScreenSegment : public KZSafePtrType {
public:
    explicit KZScreenSegment(u32 index) : mIndex(index) {}

    // The place of its values in KZBucketRenderableInfo.
    u32 GetIndex() const { return mIndex; }

    // In the End Frame job.
    void SetCamera(KZGameCamera* camera);
    KZGameCamera* GetCamera() const { return mCamera; }
    // Fractions of the window.
    void SetViewport(const KZViewport& viewport);
    const KZViewport& GetViewport() const { return mViewport; }

    // In the Update job: copies what the camera sees for the next Render.
    void UpdateValues();
    // Bit 0: the camera sees the sphere. Bit 16: its shadow matters, which it may also do from outside the
    // picture. Any job of the Update.
    u32 GetVisibilityMask(const KZSphere& sphere, bool testShadow) const;

    // On the render thread.
    void SetShaderGlobals(KZGraphicsDeviceContext* context, const KZRenderPass& pass) const;
    const KZSegmentFrameValues& GetValues() const { return mValues.Render(); }
    // Shows a tile of what the other segment shows in this frame, in another shape.
    void ShowTile(const KZScreenSegment& other, const KZTile& tile, f32 aspectRatio);
    const KZTile& GetTile() const { return mTile; }

    KZRenderContext* mpRenderContext = nullptr;

private:
    const u32 mIndex;
    KZSafePtr<KZGameCamera> mCamera;
    KZViewport mViewport{0, 0, 0, 0};
    KZTile mTile;
    KZFrameSides<KZSegmentFrameValues> mValues;
};
