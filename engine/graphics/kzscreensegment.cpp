#include "engine/graphics/kzscreensegment.h"

#include "engine/threads/kzframejob.h"
#include "engine/graphics/effectsframework/kzeffect.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/kzviewangle.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

void KZViewMatrices::Set(const KZMatrix44& view, const KZMatrix44& projection) {
    mView = view;
    mProjection = projection;
    mInverseProjection = XMMatrixInverse(projection);
    mViewProjection = view * projection;
    mInverseViewProjection = XMMatrixInverse(mViewProjection);
}

void KZScreenSegment::SetCamera(KZGameCamera* camera) {
    mCamera = camera;
    SetViewport(mViewport);
}

void KZScreenSegment::SetViewport(const KZViewport& viewport) {
    mViewport = viewport;
    if (mCamera && viewport.mHeight > 0)
        mCamera->SetAspectRatio(viewport.mWidth / viewport.mHeight * gpGraphicsManager->GetAspectRatio());
}

// Finds the part of the shadow map that the camera sees. It clips the view frustum to the scene's range of
// heights, down to the ground, and projects the corners into the map.
static KZTile FindSeenShadows(const KZSegmentFrameValues& values) {
    constexpr f32 cStep = 1 / 64.0f; // a whole number of texels, and enough for the map's blur
    constexpr u32 cCorners = 8;
    KZVector3 corners[cCorners];
    for (u32 i = 0; i < cCorners; ++i)
        corners[i] = values.mInverseViewProjection.TransformCoord(
            {i & 1 ? 1.0f : -1.0f, i & 2 ? 1.0f : -1.0f, i & 4 ? 1.0f : 0.0f});
    const KZMatrix44 toMap = values.mShadowMatrix * values.mWarpedShadowMatrix;
    KZVector2 least(1, 1);
    KZVector2 most(-1, -1);
    const auto addEdge = [&](const KZVector3& from, const KZVector3& to) {
        const auto findHeight = [&](f32 z) { return std::clamp((z - from.z) / (to.z - from.z), 0.0f, 1.0f); };
        const f32 ends[] = {
            findHeight(std::min(gpLightManager->GetSceneMin().z, gpLightManager->mLowestGround)),
            findHeight(gpLightManager->GetSceneMax().z)};
        if (ends[0] == ends[1])
            return; // the edge is entirely above or below the scene
        for (const f32 end : ends) {
            const KZVector4 point = toMap.Transform({from + (to - from) * end, 1});
            if (point.w <= 0) { // behind a warped map's vanishing point
                least = {-1, -1};
                most = {1, 1};
                return;
            }
            const f32 x = std::clamp(point.x / point.w, -1.0f, 1.0f);
            const f32 y = std::clamp(point.y / point.w, -1.0f, 1.0f);
            least = {std::min(least.x, x), std::min(least.y, y)};
            most = {std::max(most.x, x), std::max(most.y, y)};
        }
    };
    for (u32 i = 0; i < cCorners; ++i)
        for (const u32 axis : {1, 2, 4})
            if (!(i & axis))
                addEdge(corners[i], corners[i | axis]);
    if (least.x >= most.x || least.y >= most.y)
        return {};
    const auto roundDown = [](f32 value) { return std::floor(value / cStep - 1) * cStep; };
    const f32 left = roundDown(least.x);
    const f32 top = -roundDown(-most.y);
    return {left, top, -roundDown(-most.x) - left, top - roundDown(least.y)};
}

void KZScreenSegment::UpdateValues() {
    KZ_ASSERT_IN_UPDATE_JOB("KZScreenSegment::UpdateValues");
    KZGameCamera* camera = mCamera;
    if (!camera)
        return;
    KZSegmentFrameValues& values = mValues.Update();
    values.mLastInverseViewProjection = values.mInverseViewProjection;
    values.Set(camera->GetViewMatrix(), camera->GetProjection());
    values.mFirstPerson.mLastInverseViewProjection = values.mFirstPerson.mInverseViewProjection;
    values.mFirstPerson.Set({}, camera->GetFirstPersonProjection());
    KZPlacement placement;
    camera->GetPlacement(placement);
    values.mCameraPosition = placement.mPosition;
    values.mCameraRight = placement.mRight;
    values.mCameraUp = placement.mUp;

    values.mSunColor = {};
    if (const KZDirectionalLightObject* sun = gpLightManager->mSun) {
        values.mSunColor = sun->GetLinearColor();
        values.mDirectionToSun = -sun->GetDirection();
    }
    f32 extent = 1000.0f;
    gpLightManager->GetShadowMatrix(&values.mShadowMatrix, camera, &values.mShadowVolume, &extent);
    gpLightManager->GetWarpedShadowMatrix(&values.mWarpedShadowMatrix, camera);
    values.mSeenShadows = FindSeenShadows(values);
    const f32 bottom = gpLightManager->GetSceneMin().z;
    const bool hasBottom = gpLightManager->mSun && bottom < gpLightManager->GetSceneMax().z;
    values.mLowestShadow = hasBottom ? std::min(bottom, gpLightManager->mLowestGround) : -cMaxFloat;
    // For a warped map, use the scale at its centre.
    constexpr f32 cStep = 0.01f;
    const KZMatrix44& warp = values.mWarpedShadowMatrix;
    const f32 growth = (warp.TransformCoord({cStep, 0, 0}) - warp.TransformCoord({})).Length() / cStep;
    values.mShadowSizeScale =
        growth * static_cast<f32>(gpGraphicsManager->GetShadowMapSize()) * 2.0f / extent;
}

u32 KZScreenSegment::GetVisibilityMask(const KZSphere& sphere, bool testShadow) const {
    constexpr u32 cVisible = 1;
    constexpr u32 cThrowsShadow = 1 << 16;
    constexpr f32 cLeastTexels = 20.0f;
    constexpr f32 cLowestSun = 0.05f;
    const KZSegmentFrameValues& values = mValues.Render(); // this frame's Update is writing the other side
    const bool isLarge = values.mShadowSizeScale * sphere.mRadius > cLeastTexels;
    if (mCamera && !mCamera->GetFrustum().IsSphereOutside(sphere.mCenter, sphere.mRadius))
        return cVisible | (isLarge ? cThrowsShadow : 0);
    if (!testShadow || !isLarge || values.mShadowVolume.IsSphereOutside(sphere.mCenter, sphere.mRadius))
        return 0;
    if (!mCamera || values.mLowestShadow == -cMaxFloat || values.mDirectionToSun.z < cLowestSun)
        return cThrowsShadow;
    const f32 height = std::max(sphere.mCenter.z + sphere.mRadius - values.mLowestShadow, 0.0f);
    const KZVector3 end = sphere.mCenter - values.mDirectionToSun * (height / values.mDirectionToSun.z);
    return mCamera->GetFrustum().IsCapsuleOutside(sphere.mCenter, end, sphere.mRadius) ? 0 : cThrowsShadow;
}

// Writes constants of one of the buffers that all effects share.
class SharedConstants {
public:
    SharedConstants(KZGraphicsDeviceContext* context, const char* name) {
        u32 index = 0;
        const auto original =
            KZRef<KZEffectConstantBuffer>::Adopt(KZEffect::FindUniformBuffer(name, &index, false));
        if (original)
            mpBuffer = context->GetConstantBufferCopy(index, original);
        else
            KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Warning,
                        "Failed to find the %s constant buffer!", name);
    }

    template <class T>
    void Set(const char* name, const T& value, u32 byteCount = sizeof(T)) const {
        if (!mpBuffer)
            return;
        const i32 index = mpBuffer->FindConstant(name);
        // The message shows the name without its "g" prefix.
        if (KZ_ASSERT(index >= 0, "Failed to find the parameter index for %s", name + 1))
            mpBuffer->SetConstant(static_cast<u32>(index), &value, byteCount);
    }

private:
    KZEffectConstantBuffer* mpBuffer = nullptr;
};

void KZScreenSegment::SetShaderGlobals(KZGraphicsDeviceContext* context, const KZRenderPass& pass) const {
    constexpr u32 cVector3 = 12;
    const KZSegmentFrameValues& values = mValues.Render();
    const bool isShadowPass = pass.GetId() == KZPass::ObjectShadows;
    // In the shadow pass the camera is the sun, whose axes are the first two columns of the shadow matrix.
    const auto getShadowAxis = [&](u32 column) {
        const auto& m = values.mShadowMatrix.m;
        return KZVector3(m[0][column], m[1][column], m[2][column]).GetNormalized();
    };

    const KZViewMatrices& view = pass.mIsFirstPerson ? values.mFirstPerson : values;
    const auto getCameraValue = [&](const KZVector3& world, const KZVector3& firstPerson) {
        return pass.mIsFirstPerson ? firstPerson : world;
    };

    const SharedConstants transforms(context, "TransformGlobals");
    transforms.Set("gCameraViewProjectionMatrix",
                   isShadowPass
                       ? values.mShadowMatrix * values.mWarpedShadowMatrix * values.mSeenShadows.GetMatrix()
                       : view.mViewProjection);
    transforms.Set("gCameraInvViewProjectionMatrix", view.mInverseViewProjection);
    transforms.Set("gCameraLastInvViewProjectionMatrix", view.mLastInverseViewProjection);
    transforms.Set("gInvProjectionMatrix", view.mInverseProjection);
    transforms.Set("gCameraViewMatrix", view.mView);
    transforms.Set("gProjectionMatrix", view.mProjection);
    transforms.Set("gCameraRight",
                   isShadowPass ? getShadowAxis(0) : getCameraValue(values.mCameraRight, KZVector3::cUnitX),
                   cVector3);
    transforms.Set("gCameraUp",
                   isShadowPass ? getShadowAxis(1) : getCameraValue(values.mCameraUp, KZVector3::cUnitZ),
                   cVector3);

    const SharedConstants lighting(context, "LightingSharedGlobals");
    lighting.Set("gCameraPosition", getCameraValue(values.mCameraPosition, {}), cVector3);
    lighting.Set("gCurrentViewport",
                 KZVector4(mViewport.mX, mViewport.mY, mViewport.mWidth, mViewport.mHeight));
    lighting.Set("gObjectShadowsViewProjectionMatrix", values.mShadowMatrix);
    lighting.Set("gObjectShadowsPostProjTransformMatrix", values.mWarpedShadowMatrix);
    lighting.Set("gSunLightDirection", values.mDirectionToSun, cVector3);
    lighting.Set("gSunLightColor", values.mSunColor, cVector3);
}

void KZScreenSegment::ShowTile(const KZScreenSegment& other, const KZTile& tile, f32 aspectRatio) {
    mTile = tile;
    KZSegmentFrameValues& values = mValues.Render();
    values = other.GetValues();
    for (KZViewMatrices* view : {static_cast<KZViewMatrices*>(&values), &values.mFirstPerson}) {
        KZMatrix44 projection = view->mProjection;
        f32& horizontal = projection.m[0][0];
        f32& vertical = projection.m[2][1];
        const f32 fieldOfView = std::atan2(1.0f, vertical) / cDegreesToRadians * vertical / horizontal;
        vertical = 1.0f / std::tan(KZGetVerticalHalfAngle(fieldOfView, aspectRatio) * cDegreesToRadians);
        horizontal = vertical / aspectRatio;
        view->Set(view->mView, projection * tile.GetMatrix());
    }
}
