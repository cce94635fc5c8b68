#pragma once

// Game objects that carry a particle effect, either at a fixed position, on a bone of another object, or
// moving. The effect starts at the object's first update. KZGameObject3D::PlayEffectOnBone and the related
// functions create these objects, which delete themselves when their effects have ended. They are updated in
// a parallel-for, after all other objects.

#include "engine/core/kzgameobject3d.h"
#include "engine/graphics/particleeffects/kzparticleeffectinstance.h"

class KZPositionedParticleInstance : public KZGameObject3D {
public:
    // Any remaining particles live out their lives.
    ~KZPositionedParticleInstance() override;

    void CreateEffect(KZParticleEffectData* effect, const KZVector3& position, bool warmUp);
    // Returns null once the effect has ended.
    KZParticleEffectInstance* GetEffectInstance() const { return mEffect; }

    // Releases the effect, either at once or when it has finished.
    void Release(bool immediate);
    void DeleteWhenEnded();
    // Deletes this object, but lets its effect run to its end in the place where it is.
    void Abandon();
    // Stops emitting. The existing particles live on.
    void StopEffect();
    void FadeOut(f32 seconds);
    // Makes the effect invisible and freezes it.
    void Hide();
    void SetEffectVisible(bool visible);

    void SetPosition(const KZVector3& position) override;
    bool HearsBroadcasts() const override { return false; }
    void PrefetchUpdate(u32 depth) const override;
    void AsyncUpdate(f32 deltaTime) override;
    KZAsyncPhase GetAsyncPhase() const override { return KZAsyncPhase::Effects; }

protected:
    // Moves the object and its effect. It is called just before the effect starts, and in every update after.
    virtual void UpdatePlacement(f32 deltaTime);
    // Returns true if UpdatePlacement may be skipped while the effect rests.
    virtual bool MayRest() const { return true; }

private:
    KZSafePtr<KZParticleEffectInstance> mEffect;
    std::atomic<bool> mIsStopping = false;
    // This is set if the object was stopped before it had its effect. That can happen if it was created in a
    // parallel-for, because it then gets its effect in the next update.
    std::atomic<bool> mIsCancelled = false;
    bool mIsStarted = false;
    bool mWarmUp = false;
    bool mDeletesItself = false;

    KZ_CLASS(KZPositionedParticleInstance, KZGameObject3D)
};

// The effect sits on the bone and emits along the bone's Y axis, which is where barrels and mobs point.
class KZAttachedParticleInstance : public KZPositionedParticleInstance {
public:
    void Create(KZParticleEffectData* effect, KZGameObject3D* parent, i32 boneIndex, bool warmUp);
    // The offset is in world axes.
    void SetOffset(const KZVector3& offset) { mOffset = offset; }
    // Moves the effect this far towards the first camera, so that the model does not hide it.
    void SetPullTowardCamera(f32 distance) { mPullDistance = distance; }

protected:
    void UpdatePlacement(f32 deltaTime) override;

private:
    KZVector3 mOffset;
    f32 mPullDistance = 0.0f;
    f32 mParentRadius = 0.0f; // The bone is at most this far from the origin of the parent's model.

    KZ_CLASS(KZAttachedParticleInstance, KZPositionedParticleInstance)
};

// The effect moves with the object's velocity.
class KZMovingParticleInstance : public KZPositionedParticleInstance {
public:
    void Create(KZParticleEffectData* effect, const KZVector3& position, const KZVector3& velocity,
                bool warmUp);

protected:
    void UpdatePlacement(f32 deltaTime) override;
    bool MayRest() const override { return false; }

    KZ_CLASS(KZMovingParticleInstance, KZPositionedParticleInstance)
};
