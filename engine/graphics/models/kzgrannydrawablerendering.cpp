// The rendering part of KZGrannyDrawable, which chooses techniques and levels of detail and culls the model.
// KZModelBatch does the drawing.

#include "engine/threads/kzframeclock.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/models/kzmodelrenderdata.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "host/models/matrix.h"

#include <algorithm>

using namespace host::models;

namespace {

// Returns the squared distance to the nearest camera.
f32 GetSquaredViewDistance(const KZVector3& position) {
    // Stays at cMaxFloat when no segment has a camera, which puts the model beyond an ordinary
    // distance limit.
    f32 nearest = cMaxFloat;
    for (u32 i = 0; i < gpGraphicsManager->GetScreenSegmentCount(); ++i) {
        if (const KZGameCamera* camera = gpGraphicsManager->GetScreenSegmentCamera(i))
            nearest = std::min(nearest, (camera->GetWorldPlacement().mPosition - position).LengthSquared());
    }
    return nearest;
}

} // namespace

// Setting up.

// Returns false while there is nothing to draw, or nothing to draw it with.
bool KZGrannyDrawable::UpdateRenderData() {
    // The lighting variant also tells whether shadows are on, which SetupMaterials depends on.
    const KZModelRenderData::Key key = {GetTypeHash(), mMaterialIndex, mModelDataVersion,
                                        gpGraphicsManager->GetRenderMode(), GetLightingVariant()};
    // Needs no lock, since it looks only at data this drawable already holds. An empty level list
    // is a valid cached result too, so it is not rebuilt at each Submit.
    if (mRenderData && mRenderData->Serves(key))
        return !mRenderData->mLevels.empty();

    KZModelRenderCache* cache = mDescription->GetRenderCache();
    if (!cache)
        return false;
    // Held to the end, because drawables of the same class and material index share one entry, and
    // SetupEffect still writes into it after it is stored.
    const KZScopedLock lock(cache->mLock);
    if (!cache->LoadEffect(*mDescription, key.mRenderMode))
        return false;
    // Matches only class and material index, so data with an outdated version, render mode or
    // variant is replaced in place instead of piling up. The class matters because FindTechnique
    // is virtual.
    auto entry = std::ranges::find_if(cache->mEntries, [&](const auto& data) {
        return data->mKey.mDrawableClass == key.mDrawableClass &&
               data->mKey.mMaterialIndex == key.mMaterialIndex;
    });
    if (entry == cache->mEntries.end())
        entry = cache->mEntries.emplace(entry);
    if (!*entry || !(*entry)->Serves(key)) {
        *entry = KZModelRenderData::Create(key, *mDescription, cache->mEffectAsset);
        SetupEffect(entry->get());
    }
    mRenderData = *entry;
    return !mRenderData->mLevels.empty();
}

// The technique table must be filled first, because SetupMaterials looks up its techniques there.
// The resulting indices are stored in the groups, where other drawables that share the data find
// them.
void KZGrannyDrawable::SetupEffect(KZModelRenderData* data) {
    BuildTechniqueTable(data->mEffect, true);
    for (KZModelRenderData::Level& level : data->mLevels)
        for (KZModelRenderMesh& mesh : level.mMeshes)
            for (KZGrannyMeshRenderData& group : mesh.mGroups)
                SetupMaterials(&group, group.GetAttributes(mIsInstanced));
}

// Adds the bits of a pass to the group's own attributes and stores the nearest technique. In
// deferred lighting, a group with Skinned and NormalMapped (0x00088000) asks for 0x40088000 in the
// depth pass and 0x20088000 in the solid pass. An inexact match is still used, with a warning in
// the log.
void KZGrannyDrawable::SetupMaterials(KZGrannyMeshRenderData* group, KZTechniqueAttributes attributes) {
    using enum KZTechniqueAttributes;
    if (mDescription->mModelShadowPass == KZModelShadowPass::Shadows &&
        gpGraphicsManager->AreShadowsEnabled())
        group->SetTechnique(KZPass::ObjectShadows,
                            FindTechnique((attributes & (Skinned | Instanced)) | ObjectShadows));
    if (KZHasAny(attributes, Skinned) && KZHasAny(attributes, NormalMapped)) {
        const KZTechniqueAttributes glass = Skinned | NormalMapped | Glass;
        group->SetTechnique(KZPass::ParticleEffectsDistortion, FindTechnique(glass | Distortion), true);
        group->SetTechnique(KZPass::TranslucentGeometry, FindTechnique(glass | Translucent), true);
    }
    switch (gpGraphicsManager->GetRenderMode()) {
        case KZRenderMode::DeferredLighting:
            group->SetTechnique(KZPass::DepthNormal, FindTechnique(attributes | DepthNormal));
            group->SetTechnique(KZPass::SolidGeometry, FindTechnique(attributes | LightPrepassFinal));
            break;
        case KZRenderMode::DeferredShading:
            group->SetTechnique(KZPass::SolidGeometry, FindTechnique(attributes | GBuffer));
            break;
        case KZRenderMode::ForwardShading:
            group->SetTechnique(KZPass::SolidGeometry, FindTechnique(attributes | ForwardRender));
            break;
    }
}

// Submitting.

bool KZGrannyDrawable::Submit() {
    if (!KZDrawable::Submit() || !mDescription || !gpGraphicsManager || !gpGraphicsDevice)
        return false;
    FollowReloads();
    if (!UpdateRenderData() || (mRenderData->mKey.mRenderMode == KZRenderMode::DeferredLighting &&
                                !gpLightManager->mPrePassLighting))
        return false;

    const KZMatrix44 world = GetModelToWorld();
    const f32 squaredDistance = GetSquaredViewDistance(world.GetTranslation());
    u32 segmentMask = cAllScreenSegments;
    // An attached drawable is not tested against the view and keeps all segments, because its
    // parent submits it only after passing its own tests. The distance limit still applies to it.
    // A limit of 0 switches that test off, and a limit of 50 compares with 2500.
    if (!mIsInstanced && !IsAlwaysVisible()) {
        const f32 limit = mDescription->mMaxVisibleDistance;
        const KZSphere& bounds = mRenderData->mBounds;
        if (!mParent)
            segmentMask = gpGraphicsManager->GetScreenSegmentVisibilityMask(
                {world.TransformPoint(bounds.mCenter), GetPlacement().GetScaledDistance(bounds.mRadius)},
                true);
        if (segmentMask == 0 || (limit > 0.0f && squaredDistance > limit * limit))
            return false;
    }
    // Comes after culling, so a rejected model skips this work, and before SubmitMesh, which reads
    // the bones.
    CompletePose();
    if (mHasAnimationDetail && mController)
        UpdateAnimationDetail(squaredDistance);

    KZModelRenderData::Level& level = mRenderData->ChooseLevel(squaredDistance);
    for (KZModelRenderMesh& mesh : level.mMeshes)
        SubmitMesh(mesh, world, segmentMask, std::sqrt(squaredDistance));
    if (!mIsInstanced)
        ShowBounds(level.mModelAsset->GetGrannyModel(), world);
    // Reached only if this model was submitted, so children vanish together with a culled parent.
    // Their results do not affect the return value.
    for (KZGrannyDrawable* child : mAttachedDrawables) {
        if (child)
            child->Submit();
    }
    mLastSubmitTime = gGameTime;
    return true;
}

// Shows the bounds of the rest pose if the settings ask for them.
void KZGrannyDrawable::ShowBounds(const KZGrannyModel& model, const KZMatrix44& world) const {
    const KZGraphicsSettings& settings = gpGraphicsManager->GetSettings();
    if (settings.mShowBoundingSpheresModels)
        gpGraphicsManager->GetDebugDrawable()->AddSphere(
            world.TransformPoint(mRenderData->mBounds.mCenter),
            GetPlacement().GetScaledDistance(mRenderData->mBounds.mRadius), KZColor::cWhite, cFillWireframe);
    if (!settings.mShowBoundingBoxesMeshes)
        return;
    for (u32 i = 0; i < model.GetModels().size(); ++i) {
        for (u32 mesh = 0; mesh < model.GetModels()[i]->meshes.size(); ++mesh) {
            const KZBoundingBox box = model.GetMeshBounds(i, mesh).mBox;
            KZMatrix44 center;
            center.SetTranslation(box.GetCenter());
            // The translation is applied before world, so the box turns and scales with the model.
            gpGraphicsManager->GetDebugDrawable()->AddBox(center * world, (box.mMax - box.mMin) * 0.5f,
                                                          KZColor::cWhite, cFillWireframe);
        }
    }
}

// Near models are evaluated 24 times a second, and those beyond the far distance every 30 seconds.
void KZGrannyDrawable::UpdateAnimationDetail(f32 squaredDistance) {
    const f32 near = mDescription->mAnimationLODDistanceMin * mDescription->mAnimationLODDistanceMin;
    const f32 far = mDescription->mAnimationLODDistanceMax * mDescription->mAnimationLODDistanceMax;
    // The share grows with the squared distance. With limits of 10 and 30, a model at 20 gives
    // (400 - 100) / (900 - 100) = 0.375, or about 11.3 seconds. The division is reached only when
    // near < squaredDistance <= far, so equal limits cannot divide by zero.
    const f32 share = squaredDistance > far    ? 1.0f
                      : squaredDistance > near ? (squaredDistance - near) / (far - near)
                                               : 0.0f;
    mController->SetUpdateInterval(std::lerp(1.0f / 24.0f, 30.0f, share));
}

// Each bone gets the matrix that takes the mesh's vertices into the world.
void KZGrannyDrawable::SubmitMesh(KZModelRenderMesh& mesh, const KZMatrix44& world, u32 segmentMask,
                                  f32 distance) {
    const std::span<KZMatrix44> matrices =
        mesh.GetBatch(mRenderData->mEffect).AddCopy({segmentMask, mClock, mIsGlass}, distance, this);
    // The entries of mesh.mBones are indices into the skeleton of the render data, so a pose of
    // another skeleton cannot be used. World alone shows the rest pose.
    if (!mpPoseSkeleton || mpPoseSkeleton != mRenderData->mpSkeleton || !mesh.mFollowsPose) {
        std::ranges::fill(matrices, world);
        return;
    }
    const Matrix toWorld = LoadMatrix(world.m[0]);
    const GrannyBone* bones = mpPoseSkeleton->bones.data();
    // Matrices follow the order of mesh.mBones: with bones 4 and 9, the first matrix reads floats
    // 64 to 79 of mpBones. The product works from left to right, from the rest pose into the
    // bone's space, then into the posed model and the world. For a bone in its rest pose the first
    // two cancel out and leave toWorld.
    KZMatrix44* matrix = matrices.data();
    for (const i32 bone : mesh.mBones)
        StoreMatrix((matrix++)->m[0],
                    LoadMatrix(bones[bone].inverseWorld) * LoadMatrix(mpBones + 16 * bone) * toWorld);
}
