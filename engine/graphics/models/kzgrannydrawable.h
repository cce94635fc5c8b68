#pragma once

// One placed instance of a model. It draws a model instance description, animates it and answers queries
// about its bones.
//     auto* drawable = KZCreate<KZGrannyDrawable>();
//     drawable->SetModelInstanceDescription(description, this);
//     AddComponent<KZSimpleVisualComponent>()->SetModel(drawable); // places, updates and submits it
// It is ready as soon as it has its description. Only Submit needs a graphics device, and does nothing
// without one. One job at a time may change, update or submit a drawable. Bone queries are read-only.
//
// A drawable may be submitted many times in a frame, each time with a different placement. It adapts
// automatically when its assets are reloaded or the render mode changes.

#include "engine/graphics/models/kzgrannyanimationcontroller.h"
#include "engine/graphics/models/kzgrannydrawablebase.h"

class KZGrannyMeshRenderData;
struct KZModelRenderMesh;
struct KZModelRenderData;

class KZGrannyDrawable : public KZGrannyDrawableBase {
public:
    KZGrannyDrawable();
    ~KZGrannyDrawable() override;

    // Call it once. The owner, which may be null, receives text events and may override bones.
    void SetModelInstanceDescription(const KZModelInstanceDescription* description, KZGameObject* owner);
    const KZModelInstanceDescription* GetModelInstanceDescription() const { return mDescription; }
    bool IsReady() const { return mSetup == Setup::Ready; }
    const KZArray<KZModelInstanceAttachedEffect>& GetAttachedEffects() const;

    // Replaces the animation controller. Unless forced, a model gets one only when it has animation buckets,
    // attached effects or a skinned mesh.
    virtual void CreateModelInstance(bool force);
    KZGrannyAnimationController* GetAnimationController() const { return mController; }

    const host::models::GrannySkeleton* GetSkeleton() const;
    i32 GetBoneCount() const;
    // Returns -1 when there is no such bone.
    i32 FindBone(const KZString& name) const;
    // Returns the bone's matrix in model space, as last evaluated. Without a controller it is the identity.
    KZMatrix44 GetLocalTransformForBone(i32 bone) const;
    // Starts to load the pose into the cache.
    void PrefetchBones() const;
    // Call this from the owner's OverridePose.
    void SetLocalQuatForBone(i32 bone, const KZQuaternion& rotation);

    // Attaches another drawable to a bone of this one, aligning the child's attachment bone (or its origin)
    // with that bone. This drawable then places, updates, submits and deletes the child.
    void AttachDrawable(KZGrannyDrawable* child, i32 parentBone, i32 attachmentBone = -1);
    void DetachDrawable(KZGrannyDrawable* child);

    // Chooses among the material lists of each level of detail.
    void SetMaterialIndex(u32 index);
    u32 GetMaterialIndex() const { return mMaterialIndex; }
    // Draws skinned, normal-mapped meshes as glass, without a shadow.
    void SetGlass(bool glass) { mIsGlass = glass; }
    bool IsGlass() const { return mIsGlass; }
    void SetAnimationSpeed(f32 speed) { mAnimationSpeed = speed; }
    f32 GetAnimationSpeed() const { return mAnimationSpeed; }
    // Lets the distance from the camera decide how often the pose is evaluated.
    void SetAnimationDetail(bool enabled) { mHasAnimationDetail = enabled; }

    // These return the bounds of the rest pose in model space, scaled by the placement.
    KZSphere GetBoundingSphere() const;
    KZBoundingBox GetBoundingBox() const;
    f32 GetHeight() const;
    // Tests a ray in world space against the rest pose, and shortens the ray on a hit.
    bool HitTest(KZRayPickResult& ray, bool precise = true) const;

    void OnAssetReloaded(u32 assetId);
    // A model that returns true is never culled.
    virtual bool IsAlwaysVisible() const { return false; }

    void Update(f32 deltaTime) override;
    bool Submit() override;

protected:
    // Chooses the passes and techniques of a triangle group. All drawables of one class share the result.
    virtual void SetupMaterials(KZGrannyMeshRenderData* group, KZTechniqueAttributes attributes);

    // Submits one mesh of the chosen level of detail to the render passes.
    virtual void SubmitMesh(KZModelRenderMesh& mesh, const KZMatrix44& world, u32 segmentMask, f32 distance);

    std::shared_ptr<KZModelRenderData> mRenderData;
    f32 mClock = 0.0f; // the time that shaders see
    bool mIsInstanced = false;

private:
    friend class KZGrannyAnimationController;

    bool NeedsController() const;
    void FollowReloads();
    void CompletePose() const;
    KZMatrix44 GetModelToWorld() const;

    // These are defined in kzgrannydrawablerendering.cpp.
    bool UpdateRenderData();
    void SetupEffect(KZModelRenderData* data);
    void ShowBounds(const KZGrannyModel& model, const KZMatrix44& world) const;
    void UpdateAnimationDetail(f32 squaredDistance);

    KZSafePtr<const KZModelInstanceDescription> mDescription;
    KZSafePtr<KZGameObject> mOwner;
    KZSafePtr<KZGrannyAnimationController> mController;
    host::models::GrannyWorldPose* mpWorldPose = nullptr; // null until the controller has built one
    const host::models::GrannySkeleton* mpPoseSkeleton = nullptr;
    const f32* mpBones = nullptr;            // the matrices of that pose
    std::atomic<bool> mIsPosePutOff = false; // see KZGrannyAnimationController::SetPoseOnDemand
    u32 mModelDataVersion = 0, mDescriptionVersion = 0;

    u32 mMaterialIndex = 0;
    f32 mAnimationSpeed = 1.0f;
    f64 mLastSubmitTime = 0.0;
    bool mHasAnimationDetail = false;
    bool mIsGlass = false;

    KZSafePtr<KZGrannyDrawable> mParent;
    i32 mParentBone = -1;
    i32 mAttachmentBone = -1;
    KZArray<KZSafePtr<KZGrannyDrawable>> mAttachedDrawables;

    KZ_CLASS(KZGrannyDrawable, KZGrannyDrawableBase)
};
