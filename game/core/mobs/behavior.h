#pragma once

// Behaviours: small components that give a mob one extra rule each. The owner adds the component that a
// description names and then calls Initialize. With a description of another kind a behaviour does nothing.

#include "engine/core/kzcomponent.h"
#include "engine/math/kzvector.h"
#include "game/core/descriptions/behaviordescription.h"

class BeamDrawable;
class KZGameObject3D;

class Behavior : public KZComponent {
public:
    using KZComponent::Initialize;
    virtual bool Initialize(BehaviorDescription* description);

protected:
    // Returns null if the description is of another class, or if the owner is not a 3D object.
    template <class Description>
    const Description* GetDescription() const {
        return GetOwner3D() ? dynamic_cast<const Description*>(mBehaviorDescription.Get()) : nullptr;
    }
    KZGameObject3D* GetOwner3D() const;

private:
    KZSafePtr<BehaviorDescription> mBehaviorDescription;

    KZ_CLASS(Behavior, KZComponent)
};

// Stacks auras while the owner keeps its heading, and removes them as soon as it turns.
class ChargeBehavior : public Behavior {
public:
    void Reset();
    void FixedUpdate(f32 deltaTime) override;
    void Update(f32 deltaTime) override;

private:
    KZVector3 mLastForward; // before the mover's latest step
    bool mHasLastForward = false;
    f32 mChargeTime = 0.0f;

    KZ_PLAIN_RECORD(ChargeBehavior, Behavior, 1, mLastForward, mHasLastForward, mChargeTime)
};

// Stacks auras on the owner, removes them when it is hit, and stacks them again after a cooldown.
class RegenerateBehavior : public Behavior {
public:
    void Reset() { mCooldownTime = 0.0f; }
    void HandleMessage(KZMessage* message) override;
    void FixedUpdate(f32 deltaTime) override;

private:
    f32 mCooldownTime = 0.0f; // negative while the auras are on

    KZ_PLAIN_RECORD(RegenerateBehavior, Behavior, 1, mCooldownTime)
};

// Shows a vertical beam on the owner for a while.
class DrawBeamBehavior : public Behavior {
public:
    using Behavior::Initialize;
    bool Initialize(BehaviorDescription* description) override;
    bool IsBeamVisible() const;
    void Reset();
    void FixedUpdate(f32 deltaTime) override;
    void Update(f32 deltaTime) override;

private:
    f32 mRemainingTime = 0.0f;
    KZSafePtr<BeamDrawable> mBeamDrawable; // belongs to a visual component of the owner

    KZ_PLAIN_RECORD(DrawBeamBehavior, Behavior, 1, mRemainingTime)
};
