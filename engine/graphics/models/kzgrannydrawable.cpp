/*
 * Keeps one placed model in step with its assets, its animation controller and the drawables
 * hanging from its bones. Update first follows reloaded assets, then advances the clock and the
 * controller, then passes the placement down and updates and evaluates the children. Bone queries
 * read the matrices of the last pose, first building one that was put off, and climb through the
 * parents until they reach the root's model space. SetModelInstanceDescription has to come first,
 * because the controller, the bounds and the skeleton all come from the description.
 */
#include "engine/graphics/models/kzgrannydrawable.h"

#include "engine/threads/kzframeclock.h"
#include "engine/core/kzgameobject.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>
#include <cstring>

using namespace host::models;

namespace {

constexpr f64 cSecondsUntilUnseen = 0.2001;

} // namespace

KZGrannyDrawable::KZGrannyDrawable() {
    mSetup = Setup::NotDescribed;
}

KZGrannyDrawable::~KZGrannyDrawable() {
    GrannyFreeWorldPose(mpWorldPose);
    if (mController)
        gpObjectManager->DeleteObject(mController);
    // Children go on the delete list instead of being destroyed inside this destructor. A child
    // that must outlive its parent has to be detached first.
    for (KZGrannyDrawable* child : mAttachedDrawables)
        gpObjectManager->AddToDeleteList(child);
}

// The description.

void KZGrannyDrawable::SetModelInstanceDescription(const KZModelInstanceDescription* description,
                                                   KZGameObject* owner) {
    if (!KZ_ASSERT(description, "We need a model instance description!"))
        return;
    KZ_ASSERT(!mDescription, "We already have a model instance description!");
    mDescription = description;
    mOwner = owner;
    // Recording both versions now keeps the next FollowReloads from treating the first setup as a
    // reload.
    mModelDataVersion = gModelDataVersion;
    mDescriptionVersion = description->GetVersion();
    mRenderData = nullptr;
    CreateModelInstance(false);
    mSetup = Setup::Ready;
}

const KZArray<KZModelInstanceAttachedEffect>& KZGrannyDrawable::GetAttachedEffects() const {
    static const KZArray<KZModelInstanceAttachedEffect> cNone;
    return KZ_ASSERT(mDescription, "mpModelInstanceDescription can't be null!")
               ? mDescription->mAttachedEffects
               : cNone;
}

// Needs a description, which CreateModelInstance checks first. One skinned mesh at any level of
// detail is enough, and a level whose model is null counts as having no meshes.
bool KZGrannyDrawable::NeedsController() const {
    if (!mDescription->mAttachedEffects.empty() || !mDescription->GetAnimationBuckets().empty())
        return true;
    return std::ranges::any_of(mDescription->mModels, [](const KZModelInstanceLOD& level) {
        const KZGrannyModel* model = level.GetModel();
        for (u32 i = 0; model && i < model->GetMeshCount(); ++i) {
            if (model->GetMesh(i)->IsSkinned())
                return true;
        }
        return false;
    });
}

void KZGrannyDrawable::CreateModelInstance(bool force) {
    gpObjectManager->AddToDeleteList(mController);
    mController = nullptr;
    // Bone queries test this pointer, so until a new pose exists they return early and do not read
    // the old matrices.
    mpPoseSkeleton = nullptr;
    if (!mDescription || !(force || NeedsController()))
        return;
    mController = KZCreate<KZGrannyAnimationController>();
    mController->Initialize(this, mDescription, mOwner);
    // Zero seconds with force builds a pose at once without moving time on, so bones can be read
    // straight after creation.
    mController->Evaluate(0.0f, true);
}

void KZGrannyDrawable::OnAssetReloaded(u32 /*assetId*/) {
    FollowReloads();
}

// The global version is a cheap first test, since it changes for other models too. Only a changed
// description version causes work. An existing controller is initialised again instead of
// replaced, so its slots keep their state.
void KZGrannyDrawable::FollowReloads() {
    const u32 version = gModelDataVersion.load(std::memory_order_relaxed);
    if (version == mModelDataVersion || !mDescription)
        return;
    mModelDataVersion = version;
    const u32 descriptionVersion = mDescription->GetVersion();
    if (std::exchange(mDescriptionVersion, descriptionVersion) == descriptionVersion)
        return;
    KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Warning,
                "The list of attached models has changed so we are resetting them. (%#x)",
                static_cast<u32>(reinterpret_cast<u64>(this)));
    if (!mController) {
        CreateModelInstance(false);
        return;
    }
    mController->Initialize(this, mDescription, mOwner);
    mController->Evaluate(0.0f, true);
}

void KZGrannyDrawable::SetMaterialIndex(u32 index) {
    mMaterialIndex = index;
    if (!mDescription || mDescription->GetLODCount() == 0)
        return;
    const KZModelInstanceLOD& level = *mDescription->GetLOD(0);
    // The index is stored even when it is out of range. With three lists, 2 passes and 3 warns; 0
    // never warns, even when the list is empty. Only the first level of detail is checked.
    if (index > 0 && index >= level.mMaterialListName.size())
        KZLogPrintf(KZLogCategory::ArtError, KZLogLevel::Warning,
                    "Invalid material index \"%d\" for model \"%s\"", index,
                    level.mModelFileName.GetUtf8Ptr());
}

// Bones.

const GrannySkeleton* KZGrannyDrawable::GetSkeleton() const {
    const KZGrannyModel* model = mDescription ? mDescription->GetFirstModel() : nullptr;
    return model ? model->GetSkeleton() : nullptr;
}

i32 KZGrannyDrawable::GetBoneCount() const {
    const GrannySkeleton* skeleton = GetSkeleton();
    return skeleton ? static_cast<i32>(skeleton->bones.size()) : 0;
}

i32 KZGrannyDrawable::FindBone(const KZString& name) const {
    if (!KZ_ASSERT(mDescription, "NULL granny model description when we needed it most!"))
        return -1;
    const KZGrannyModel* model = mDescription->GetFirstModel();
    return model ? model->FindBone(name.GetUtf8Ptr()) : -1;
}

void KZGrannyDrawable::CompletePose() const {
    if (mIsPosePutOff.load(std::memory_order_acquire) && mController)
        mController->CompletePose();
}

void KZGrannyDrawable::PrefetchBones() const {
    // This does not build a pose that was put off; it only touches the matrices already there. At
    // 64 bytes a matrix, 50 bones make 3200 bytes.
    if (mpPoseSkeleton)
        KZPrefetch(mpBones, static_cast<u32>(mpPoseSkeleton->bones.size() * sizeof(KZMatrix44)));
}

KZMatrix44 KZGrannyDrawable::GetLocalTransformForBone(i32 bone) const {
    CompletePose();
    KZMatrix44 matrix;
    // The cast lets one comparison reject negative numbers too, as -1 becomes 4294967295.
    if (!mpPoseSkeleton || !KZ_ASSERT(static_cast<u32>(bone) < mpPoseSkeleton->bones.size(),
                                      "Invalid bone id in GetLocalTransformForBone ( %d )!", bone))
        return matrix;
    // Each matrix takes 16 floats, so bone 2 starts at float 32.
    std::memcpy(matrix.m, mpBones + 16 * bone, sizeof matrix.m);
    // For an attached drawable, the parent's bone matrix is applied after its own. The parent does
    // the same in turn, so the result is in the root's model space.
    return mParent ? matrix * mParent->GetLocalTransformForBone(mParentBone) : matrix;
}

void KZGrannyDrawable::SetLocalQuatForBone(i32 bone, const KZQuaternion& rotation) {
    if (KZ_ASSERT(mController && bone >= 0 && bone < GetBoneCount(),
                  "Invalid bone id in SetLocalQuatForBone ( %d )!", bone))
        mController->SetLocalQuatForBone(bone, rotation);
}

void KZGrannyDrawable::AttachDrawable(KZGrannyDrawable* child, i32 parentBone, i32 attachmentBone) {
    if (!KZ_ASSERT(parentBone >= 0 && parentBone < GetBoneCount(),
                   "Invalid bone id in AttachDrawable ( %d )!", parentBone))
        return;
    // A cycle would make Update and the bone queries recurse without end. If A carries B,
    // attaching A to B walks from B up to A and stops there.
    for (const KZGrannyDrawable* above = this; above; above = above->mParent) {
        if (!KZ_ASSERT(above != child, "A drawable can not hang from itself!"))
            return;
    }
    // This must come before the new links are set, because DetachDrawable clears them. It also
    // keeps two parents from updating and deleting the same child.
    if (child->mParent)
        child->mParent->DetachDrawable(child);
    child->mParent = this;
    child->mParentBone = parentBone;
    child->mAttachmentBone = attachmentBone;
    mAttachedDrawables.push_back(child);
    // Bone positions are only available from a pose.
    if (!mController)
        CreateModelInstance(true);
    // Without an attachment bone the child hangs by its origin and needs no pose, so a controller
    // is forced only when a bone was given.
    if (child->mController)
        child->mController->Evaluate(0.0f, true);
    else if (attachmentBone >= 0)
        child->CreateModelInstance(true);
}

void KZGrannyDrawable::DetachDrawable(KZGrannyDrawable* child) {
    // A drawable that is not in this list keeps its links, which may belong to another parent.
    // After a successful detach, this drawable no longer updates or deletes the child.
    if (std::erase(mAttachedDrawables, child) == 0)
        return;
    child->mParent = nullptr;
    child->mParentBone = child->mAttachmentBone = -1;
}

// Placement and bounds.

// An attached drawable has the placement of its parent, which it reaches through the parent's bone.
KZMatrix44 KZGrannyDrawable::GetModelToWorld() const {
    return mParent ? mLocalMatrix * mParent->GetLocalTransformForBone(mParentBone) * GetPlacement().mMatrix
                   : GetWorldMatrix();
}

KZSphere KZGrannyDrawable::GetBoundingSphere() const {
    const KZSphere sphere = mDescription ? mDescription->GetBoundingSphere() : KZSphere();
    if (sphere.IsEmpty())
        return sphere;
    const KZVector3& scale = GetPlacement().mScale;
    // A sphere cannot stretch unevenly, so the largest factor is used to enclose the model. Radius
    // 2 with scale (1, 3, 2) gives 6.
    return {sphere.mCenter * scale, sphere.mRadius * std::max({scale.x, scale.y, scale.z})};
}

KZBoundingBox KZGrannyDrawable::GetBoundingBox() const {
    KZBoundingBox box = mDescription ? mDescription->GetBoundingBox() : KZBoundingBox();
    box.ScaleAboutCenter(GetPlacement().mScale);
    return box;
}

f32 KZGrannyDrawable::GetHeight() const {
    const KZBoundingBox box = GetBoundingBox();
    // This is the top of the box above the model's origin, not its extent: a box from z = -0.5 to
    // 1.5 gives 1.5.
    return box.IsValid() ? box.mMax.z : 0.0f;
}

bool KZGrannyDrawable::HitTest(KZRayPickResult& ray, bool precise) const {
    const KZMatrix44 toWorld = GetModelToWorld();
    // The test runs on a copy in model space, so a miss leaves the caller's ray unchanged.
    KZRayPickResult local = ray.ToLocal(XMMatrixInverse(toWorld));
    if (!mDescription || !mDescription->HitTest(local, precise))
        return false;
    ray.FromLocal(local, toWorld);
    return true;
}

void KZGrannyDrawable::Update(f32 deltaTime) {
    FollowReloads();
    const f32 step = mAnimationSpeed * deltaTime;
    mClock += step;
    if (KZGrannyAnimationController* controller = mController) {
        // A model that was drawn in the last frame is visible, even when that frame was a long one.
        if (mLastSubmitTime > 0.0)
            controller->SetVisible(gGameTime - mLastSubmitTime <
                                   std::max(cSecondsUntilUnseen, 2.0 * gFrameDeltaTime));
        controller->Advance(step);
    }
    for (KZGrannyDrawable* child : mAttachedDrawables) {
        if (!child)
            continue;
        KZPlacement placement = GetPlacement();
        // Only the root puts its world matrix into the placement. A drawable further down passes
        // on what it received, because GetModelToWorld reaches the root's space through the bones.
        if (!mParent)
            placement.mMatrix = GetWorldMatrix();
        child->SetPlacement(placement);
        // The child gets the unscaled time and applies its own animation speed. At 0.1 s, a parent
        // with speed 2 advances by 0.2 while a child with speed 1 advances by 0.1.
        child->Update(deltaTime);
        if (child->mController)
            child->mController->Evaluate(deltaTime, false);
    }
}
