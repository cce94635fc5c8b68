#pragma once

// Holds the auras on a game object and the properties that they modify. The owner sets base values and reads
// the modified values:
//     bag.SetBaseValue(KZAuraProperty::Speed, description.mSpeed);
//     ...
//     bag.GetValue(KZAuraProperty::Speed, &speed);
//
// Auras arrive by message and take effect at the next fixed step. A value is recomputed when it is read, and
// only if something has changed. Any number of jobs may read values and add stacks in parallel, but not
// during SetBaseValue or the fixed step.

#include "engine/allocator/kzcontainers.h"
#include "engine/core/auras/kzauradescription.h"
#include "engine/core/kzruntimehandle.h"
#include "engine/utilities/kzcriticalsection.h"

class KZAura;
class KZMessage;

class KZAuraPropertyBag : public KZSerializable {
public:
    ~KZAuraPropertyBag() override;

    void SetBaseValue(KZAuraProperty property, f32 value);
    // These return false and leave `out` unchanged if the property was never set. Read Health with
    // GetBaseValue, because its modified value is not the object's health.
    bool GetBaseValue(KZAuraProperty property, f32* out) const;
    bool GetValue(KZAuraProperty property, f32* out);
    // Applies the current auras to a base value. The bag does not need to have the property.
    f32 GetModifiedValue(KZAuraProperty property, f32 baseValue) const;
    KZArray<KZAura*> GetAurasAffectingProperty(KZAuraProperty property) const;

    void ApplyAuraStack(KZMessage* message);
    void RemoveAuraStacks(const KZString& auraName, f32 stacks);
    void RemoveAllAuras();
    // Runs one fixed step of every aura. In a parallel-for, a step that sets off triggers waits for the join.
    void Update(f32 deltaTime);
    bool HasStacks() const;
    // See KZGameObject::PrefetchUpdate.
    void Prefetch(u32 depth) const;

    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

    RuntimeHandle mOwnerHandle = cNoHandle;
    KZAuraFlags mTargetMask{}; // which auras may land on the object

private:
    static constexpr u32 cNumProperties = static_cast<u32>(KZAuraProperty::Detection) + 1;

    struct alignas(8) CachedValue {
        f32 mValue;
        u32 mVersion; // The value is valid while the bag has this version.
    };

    bool Has(KZAuraProperty property) const;
    void ProcessNewAuras();
    void MarkDirty() { ++mVersion; }

    KZArray<KZSafePtr<KZAura>> mAuras; // changed in the owner's fixed step only
    std::atomic<u32> mVersion = 1;
    u16 mPropertyMask = 0; // a bit for each property that has a base value
    std::atomic<bool> mHasNewAuras = false;
    f32 mBaseValues[cNumProperties] = {};
    std::atomic<CachedValue> mValues[cNumProperties] = {};

    KZCriticalSection mNewAurasLock{"KZAuraPropertyBag"};
    KZArray<KZSafePtr<KZAura>> mNewAuras; // moved to mAuras in the next fixed step

    KZ_CLASS(KZAuraPropertyBag, KZSerializable)
};
