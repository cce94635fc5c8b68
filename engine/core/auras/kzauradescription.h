#pragma once

// Auras: what stacks on a game object, changes its properties, and acts on it when stacks come, tick and
// decay. A modified property is (base + flat values * stacks) * (1 + (ratios - 1) * stacks), over all auras.

#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"

KZ_ENUM(KZAuraTriggerType, u8, ApplyDamage, ApplyHeal, AddStacks, RemoveStacks, AddStacksToRandomTarget,
        AddStacksToOthers);

// What an aura does to its targets at a moment of its life.
struct KZAuraTriggerEffectDescription : KZSerializable {
    KZString mAuraAsset; // for the types that deal in stacks
    KZAuraTriggerType mTriggerType{};
    f32 mValue = 0.0f; // an amount for each stack, or a number of stacks

    KZ_RECORD(KZAuraTriggerEffectDescription, KZSerializable, 0, 0x5CDA6D1C, mAuraAsset, mTriggerType, mValue)
};

KZ_ENUM(KZAuraProperty, u8, Damage, Health, RangeMin, RangeMax, RateOfFire, Cooldown, Shield, Speed,
        Suppression, ShieldPenetrationPercentage, ShieldBonusDamage, ShieldEffectiveness, ShieldEMP, Stealth,
        Untargetable, Detection);

// How an aura changes a property of its target while it lasts.
struct KZAuraPersistentEffectDescription : KZSerializable {
    KZAuraProperty mPropertyType{};
    f32 mValueFlat = 0.0f;  // added for each stack
    f32 mValueRatio = 1.0f; // each stack multiplies by it

    KZ_RECORD(KZAuraPersistentEffectDescription, KZSerializable, 0, 0xE6521EF0, mPropertyType, mValueFlat,
              mValueRatio)
};

// When an aura shows a particle effect. The first two stay attached while the aura is active.
KZ_ENUM(KZAuraParticleEvent, u8, Active, ActiveToo, StacksAdded, LastStackDecayed, StacksDecayed);

struct KZAuraParticleEffectDescription : KZSerializable {
    KZAuraParticleEvent mEventType{};
    KZString mParticleEffectAsset;

    KZ_RECORD(KZAuraParticleEffectDescription, KZSerializable, 0, 0x1579DC55, mEventType,
              mParticleEffectAsset)
};

// What an aura lands on, and how it behaves.
KZ_FLAGS(KZAuraFlags, u32, Mobs = 0x01,
         Towers = 0x02, // boost towers too
         Blocks = 0x04, PowerCores = 0x08, AuraContainers = 0x10,
         ShareStacks = 0x20,     // stacks from every source add to one aura
         SpecialWeapons = 0x40,  // and a projectile keeps the aura for its targets
         ScaleWithHealth = 0x80, // a mob's own auras grow with its health scale
         DependOnShield = 0x100);

struct KZAuraDescription : KZSerializable {
    KZString mNameLocalized, mDescriptionLocalized, mIcon;
    KZAuraFlags mFlags{};
    f32 mRadius = 0.0f;
    f32 mMaxStackSize = 0.0f;
    f32 mTickPeriod = 0.0f;  // seconds
    f32 mDecayPeriod = 0.0f; // seconds

    KZArray<KZAuraPersistentEffectDescription> mPersistentEffects;
    KZArray<KZAuraTriggerEffectDescription> mOnAuraStack, mOnAuraTick, mOnAuraDecay;
    KZArray<KZAuraParticleEffectDescription> mParticleEffects;

    // An estimate: what one target suffers from the aura and from those that its triggers apply.
    f32 GetDamagePerSecond() const;

    KZ_RECORD(KZAuraDescription, KZSerializable, 0, 0xB888A7A7, mDecayPeriod, mDescriptionLocalized, mFlags,
              mIcon, mMaxStackSize, mNameLocalized, mOnAuraDecay, mOnAuraStack, mOnAuraTick, mParticleEffects,
              mPersistentEffects, mRadius, mTickPeriod)
};

// An aura that another description applies.
struct KZAuraReference : KZSerializable {
    KZString mAura; // the name of a KZAuraDescription
    f32 mStacks = 0.0f;

    KZ_RECORD(KZAuraReference, KZSerializable, 0, 0x2C696155, mAura, mStacks)
};
