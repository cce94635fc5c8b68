#pragma once

// A part of the window with its own camera. It is the whole window or one of the two views of a split screen.
// It keeps the frame's camera values for the render thread, where shaders receive them as "TransformGlobals"
// and "LightingSharedGlobals".

#include "engine/threads/kzframesides.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/device/kzgraphicsdevicecontext.h"

class KZRenderPass;

// A rectangle of an image in clip space, given by its left edge, top edge, width and height.
struct KZTile {
    f32 mLeft = -1;
    f32 mTop = 1;
    f32 mWidth = 2;
    f32 mHeight = 2;

    // Maps the tile's texture coordinates to those of the whole image. The scale is in x and y, and the
    // offset in z and w.
    KZVector4 GetUVScaleAndBias() const {
        return {0.5f * mWidth, 0.5f * mHeight, 0.5f * (mLeft + 1), 0.5f - 0.5f * mTop};
    }
    KZViewport GetViewport() const {
        return {0.5f * (mLeft + 1), 0.5f - 0.5f * mTop, 0.5f * mWidth, 0.5f * mHeight};
    }
    // Returns a matrix to apply after the projection. It enlarges the tile to fill clip space.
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
    KZMatrix44 mLastInverseViewProjection; // from two frames ago

    // Sets every matrix except mLastInverseViewProjection.
    void Set(const KZMatrix44& view, const KZMatrix44& projection);
};

struct KZSegmentFrameValues : KZViewMatrices {
    KZViewMatrices mFirstPerson; // for objects that move with the camera (KZRenderPass::mIsFirstPerson)
    KZVector3 mCameraPosition;
    KZVector3 mCameraRight;
    KZVector3 mCameraUp;

    KZVector3 mSunColor; // linear; black without a sun
    KZVector3 mDirectionToSun = KZVector3::cUnitZ;
    KZMatrix44 mShadowMatrix;       // from world space to the shadow map
    KZMatrix44 mWarpedShadowMatrix; // applied after mShadowMatrix
    KZFrustum mShadowVolume;        // contains everything that may cast a shadow into the view
    f32 mShadowSizeScale = 0;       // converts a radius to shadow map texels
    f32 mLowestShadow = -cMaxFloat; // the height of the lowest thing that a shadow can fall on
    KZTile mSeenShadows;            // the part of the shadow map that the view needs
};

class KZScreenSegment : public KZSafePtrType {
public:
    explicit KZScreenSegment(u32 index) : mIndex(index) {}

    // Returns the segment's index in the mask and the sort values of KZBucketRenderableInfo.
    u32 GetIndex() const { return mIndex; }

    // Call this in the End Frame job.
    void SetCamera(KZGameCamera* camera);
    KZGameCamera* GetCamera() const { return mCamera; }
    // The viewport is given in fractions of the window.
    void SetViewport(const KZViewport& viewport);
    const KZViewport& GetViewport() const { return mViewport; }

    // Copies the camera's values for the next Render. Call it in the Update job.
    void UpdateValues();
    // Sets bit 0 if the camera sees the sphere, and bit 16 if its shadow may be visible, which is possible
    // even if the sphere is not. Any job of the Update may call it.
    u32 GetVisibilityMask(const KZSphere& sphere, bool testShadow) const;

    // Use these on the render thread.
    void SetShaderGlobals(KZGraphicsDeviceContext* context, const KZRenderPass& pass) const;
    const KZSegmentFrameValues& GetValues() const { return mValues.Render(); }
    // Shows one tile of the other segment's current view, with the given aspect ratio.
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
