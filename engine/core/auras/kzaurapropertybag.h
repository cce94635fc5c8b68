#pragma once

// The auras on a game object, and the properties that they change: the owner sets base values and reads the
// values as the auras leave them.
//     bag.SetBaseValue(KZAuraProperty::Speed, description.mSpeed);
//     ...
//     bag.GetValue(KZAuraProperty::Speed, &speed);
//
// Auras arrive by message, from any job, and join at the next fixed step. Values are computed when read, and
// only after a change.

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

    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

    RuntimeHandle mOwnerHandle = cNoHandle;
    KZAuraFlags mTargetMask{}; // which auras may land on the object

private:
    struct Property {
        f32 mBaseValue = 0.0f;
        f32 mValue = 0.0f;
        bool mDirty = true;
    };

    void ProcessNewAuras();
    void MarkDirty();

    KZArray<KZSafePtr<KZAura>> mAuras; // changed in the owner's fixed step only

    // Guards what follows, which jobs read and change side by side. Nothing is called under it.
    mutable KZCriticalSection mLock{"KZAuraPropertyBag"};
    KZArray<KZSafePtr<KZAura>> mNewAuras; // join mAuras in the next fixed step
    KZMap<KZAuraProperty, Property> mProperties;

    KZ_CLASS(KZAuraPropertyBag, KZSerializable)
};
