#pragma once

// A game object with a place in the world: alone, or attached to another one or to a bone of its model.
//
// The world placement is where the object is. The local one is where it sits on its parent; whoever changes
// one of the two brings the other in step by the operations below. They belong to the Update job.

#include "engine/core/kzgameobject.h"
#include "engine/math/kzplacement.h"

class KZAttachedParticleInstance;
class KZGrannyDrawable;
struct KZMessageData_PlayPositionalSound;
struct KZMessageData_SpawnParticles;
struct KZModelInstanceDescription;
class KZMovingParticleInstance;
struct KZParticleEffectData;
class KZPositionedParticleInstance;
class KZSimpleVisualComponent;
struct KZQuaternion;
struct KZRayPickResult;

class KZGameObject3D : public KZGameObject {
public:
    ~KZGameObject3D() override;

    // Null frees the object. The world placement stays until it is updated.
    void AttachToParent(KZGameObject3D* parent, i32 boneIndex = -1, bool resetLocalPlacement = false);
    KZGameObject3D* GetParent() const { return mParent.Get(); }
    i32 GetParentBoneIndex() const { return mParentBoneIndex; }
    const KZArray<KZSafePtr<KZGameObject3D>>& GetChildren() const { return mChildren; } // may hold dead ones

    KZPlacement& GetLocalPlacement() { return mLocalPlacement; }
    KZPlacement& GetWorldPlacement() { return mWorldPlacement; }
    const KZPlacement& GetWorldPlacement() const { return mWorldPlacement; }
    void UpdateWorldPlacementFromLocalPlacement();
    void UpdateLocalPlacementFromWorldPlacement();

    // World positions of bones in the model's present pose. False, and nothing written, without model or
    // bone.
    bool GetBonePosition(const KZString& boneName, KZVector3* out);
    bool GetBonePositionByIndex(i32 boneIndex, KZVector3* out);
    // Relative to the object; the identity without model or bone.
    KZMatrix44 GetBoneTransform(i32 boneIndex);
    void SetBoneLocalRotation(i32 boneIndex, const KZQuaternion& rotation);

    // Effects that are deleted with the object, or when they have ended. PlayEffectOnBone may be called
    // from any job; null when nothing was started.
    KZAttachedParticleInstance* PlayEffectOnBone(KZParticleEffectData* effect, i32 boneIndex, bool warmUp,
                                                 const KZVector3& offset);
    KZPositionedParticleInstance* PlayEffectAtPosition(KZParticleEffectData* effect,
                                                       const KZVector3& position, bool warmUp);
    KZMovingParticleInstance* PlayMovingEffect(KZParticleEffectData* effect, const KZVector3& position,
                                               const KZVector3& velocity, bool warmUp);
    void RemoveAttachedEffects(bool stopFirst);
    bool HasAttachedEffects() const;
    void SetAttachedEffectsEnabled(bool enabled);

    // Gives the object the look that the description names, on a component of the class given or, with null,
    // on a KZSimpleVisualComponent.
    KZSimpleVisualComponent* AddModelComponent(const KZModelInstanceDescription* description,
                                               bool postCreateAgain,
                                               const KZClassType* componentType = nullptr);

    // The world placement.
    virtual void SetPosition(const KZVector3& position);
    virtual void GetPlacement(KZPlacement& out) { out = mWorldPlacement; }
    // In units a second; nothing but moving effects follows it by itself.
    virtual KZVector3 GetVelocity() { return mVelocity; }
    virtual void SetVelocity(const KZVector3& velocity) { mVelocity = velocity; }
    virtual KZMatrix44 GetParentTransform() { return KZMatrix44(); }
    // The bone that carries the effects of auras.
    virtual i32 GetEffectBoneIndex() { return 0; }
    // The model of the first simple visual component, or null.
    virtual KZGrannyDrawable* GetModelInstance();
    virtual bool RayTest(KZRayPickResult& /*ray*/) { return false; }

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void Update(f32 deltaTime) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

    i32 mPlayerPermissions = -1;
    u32 mPlayerId = 0; // the owner

protected:
    // Where things attached to the parent, or to its bone, have their origin. There must be a parent.
    KZMatrix44 GetParentMatrix() const;

private:
    // An effect started outside the Update job, which may not touch the instance.
    struct PendingEffectAttachment {
        KZSafePtr<KZAttachedParticleInstance> mInstance;
        KZSafePtr<KZParticleEffectData> mEffect;
        i32 mBoneIndex;
        bool mWarmUp;
        KZVector3 mOffset;
    };

    KZVector3 GetPositionForBone(const KZString& boneName);
    void Attach(const PendingEffectAttachment& attachment);
    KZArray<PendingEffectAttachment> TakePendingAttachments();
    void AttachPendingEffects();
    void AdoptEffect(KZPositionedParticleInstance* instance);
    void PlayPositionalSound(const KZMessageData_PlayPositionalSound& request);
    void SpawnParticleEffect(const KZMessageData_SpawnParticles& request);
    bool SerializePlace(KZSerializeContext* context, KZStream* stream, bool isWriting);

    std::atomic<bool> mHasPendingAttachments = false;
    bool mAttachedEffectsEnabled = true;
    bool mStoredFlag = false; // kept in stored objects, without a use
    i32 mParentBoneIndex = -1;
    KZSafePtr<KZGameObject3D> mParent;
    KZArray<KZSafePtr<KZGameObject3D>> mChildren;
    KZPlacement mLocalPlacement;
    KZPlacement mWorldPlacement;
    KZVector3 mVelocity;
    KZArray<KZSafePtr<KZPositionedParticleInstance>> mAttachedEffects; // may hold dead ones
    KZArray<PendingEffectAttachment> mPendingEffectAttachments;

    KZ_CLASS(KZGameObject3D, KZGameObject)
};
