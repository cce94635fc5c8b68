#pragma once

// The auras on a game object, and the properties that they change: the owner sets base values and reads the
// values as the auras leave them.
//     bag.SetBaseValue(KZAuraProperty::Speed, description.mSpeed);
//     ...
//     bag.GetValue(KZAuraProperty::Speed, &speed);
//
// Auras arrive by message and join at the next fixed step. Values are computed when read, and only after a change.
// Any number of jobs may read values and add stacks side by side, but not beside SetBaseValue or the fixed step.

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
    // False, and nothing written, for a property that was never set. Read Health by its base value: what
    // auras do to it is no health.
    bool GetBaseValue(KZAuraProperty property, f32* out) const;
    bool GetValue(KZAuraProperty property, f32* out);
    // What a base value would become under the present auras; the bag need not have the property.
    f32 GetModifiedValue(KZAuraProperty property, f32 baseValue) const;
    KZArray<KZSafePtr<KZAura>> GetAurasAffectingProperty(KZAuraProperty property) const;

    void ApplyAuraStack(KZMessage* message);
    void RemoveAuraStacks(const KZString& auraName, f32 stacks);
    void RemoveAllAuras();
    // One fixed step of every aura.
    void Update(f32 deltaTime);
    bool HasStacks() const;
    // See KZGameObject::PrefetchFixedUpdate.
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
    KZArray<KZSafePtr<KZAura>> mNewAuras; // join mAuras in the next fixed step

    KZ_CLASS(KZAuraPropertyBag, KZSerializable)
};
