#pragma once

// One aura on one game object: a number of stacks that change the object's properties, and that fade, act at
// intervals and pass on further auras as the description says.
//
// The property bag of the object makes it, updates it in the object's fixed step and deletes it when its
// stacks have run out. Between two fixed steps, any job may add and take stacks. Triggers run inside the call that
// sets them off.

#include "engine/core/auras/kzauradescription.h"
#include "engine/messages/kzmessagetarget.h"
#include "engine/utilities/kzcriticalsection.h"

#include <atomic>

class KZAttachedParticleInstance;
class KZGameObject3D;
class KZMessageData_AuraStack;

class KZAura : public KZMessageTarget {
public:
    using KZMessageTarget::Initialize;
    bool Initialize(KZAuraDescription* description, RuntimeHandle target, RuntimeHandle source,
                    KZMessage* message);

    void ApplyStacks(f32 stacks, RuntimeHandle source);
    void RemoveStacks(f32 stacks);
    void MergeStacks(const KZAura* other);
    // One fixed step. Sets whether the stacks or their effect may have changed.
    virtual void Update(f32 deltaTime, bool* changed);

    // Shows the effects that last as long as the aura, and those of added stacks. Restarting shows the first
    // ones again whatever the aura held before.
    void StartParticleEffects(bool restart, f32 addedStacks);
    void StopAttachedEffects();

    KZAuraDescription* GetDescription() const { return mDescription; }
    f32 GetStacks() const { return mStacks.load(std::memory_order_relaxed); }
    RuntimeHandle GetSource() const { return mSource; }

    void HandleMessage(KZMessage* message) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    void ExecuteTriggers(const KZArray<KZAuraTriggerEffectDescription>& triggers);
    void ExecuteTrigger(const KZAuraTriggerEffectDescription& trigger, const KZArray<RuntimeHandle>& targets);
    KZArray<RuntimeHandle> FindTriggerTargets() const;
    void Decay(f32 amount);
    // Whether the target has a shield that the aura heeds.
    bool IsShieldedFrom(KZGameObject3D& target) const;
    const char* GetLogName() const;

    KZSafePtr<KZAuraDescription> mDescription;
    std::atomic<f32> mStacks = 0.0f; // changed under the lock, which no call out of the aura is made under
    f32 mDecayTimer = 0.0f;
    f32 mTickTimer = 0.0f;
    KZArray<KZSafePtr<KZAttachedParticleInstance>> mAttachedEffects;
    RuntimeHandle mTarget = cNoHandle;
    std::atomic<RuntimeHandle> mSource = cNoHandle; // who added stacks last
    RuntimeHandle mAuraSource = cNoHandle;          // the aura whose trigger made this one
    f32 mShieldPenetrationPercentage = 0.0f;
    f32 mShieldBonusDamage = 0.0f;
    f32 mShieldEffectiveness = 100.0f;
    KZCriticalSection mLock{"KZAura"};

    KZ_CLASS(KZAura, KZMessageTarget)
};
