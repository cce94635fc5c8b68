#pragma once

// Records that describe auras. An aura stacks on a game object, modifies its properties, and acts on it when
// stacks are added, tick or decay. A modified property is (base + flat values * stacks) * (1 + (ratios - 1) *
// stacks), with both products summed over all auras.

#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"

KZ_ENUM(KZAuraTriggerType, u8, ApplyDamage, ApplyHeal, AddStacks, RemoveStacks, AddStacksToRandomTarget,
        AddStacksToOthers);

// What an aura does to its targets when one of its triggers fires.
struct KZAuraTriggerEffectDescription : KZSerializable {
    KZString mAuraAsset; // used by the trigger types that add or remove stacks
    KZAuraTriggerType mTriggerType{};
    f32 mValue = 0.0f; // an amount for each stack, or a number of stacks

    KZ_RECORD(KZAuraTriggerEffectDescription, KZSerializable, 0, 0x5CDA6D1C, mAuraAsset, mTriggerType, mValue)
};

KZ_ENUM(KZAuraProperty, u8, Damage,
        Health, // changes only through the auras of items
        RangeMin, RangeMax,
        RateOfFire, // the time between shots, so a lower value fires faster
        Cooldown, Shield, Speed, Suppression, ShieldPenetrationPercentage, ShieldBonusDamage,
        ShieldEffectiveness, ShieldEMP,
        Stealth,      // hides the target until it is near
        Untargetable, // reveals a target with Stealth
        Detection);   // hides the target from every tower

// How an aura changes a property of its target while it lasts.
struct KZAuraPersistentEffectDescription : KZSerializable {
    KZAuraProperty mPropertyType{};
    f32 mValueFlat = 0.0f;  // added for each stack
    f32 mValueRatio = 1.0f; // each stack adds (ratio - 1) to the property's factor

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

// The kinds of object that an aura can be applied to, and how it behaves.
KZ_FLAGS(KZAuraFlags, u32, Mobs = 0x01,
         Towers = 0x02, // includes boost towers
         Blocks = 0x04, PowerCores = 0x08, AuraContainers = 0x10,
         ShareStacks = 0x20,     // stacks from every source add to one aura
         SpecialWeapons = 0x40,  // also makes a projectile keep the aura for its targets
         ScaleWithHealth = 0x80, // a mob's own auras grow with its health scale
         DependOnShield = 0x100);

struct KZAuraDescription : KZSerializable {
    KZString mNameLocalized, mDescriptionLocalized;
    KZString mIcon; // has no effect
    KZAuraFlags mFlags{};
    f32 mRadius = 0.0f;
    f32 mMaxStackSize = 0.0f;
    f32 mTickPeriod = 0.0f;  // seconds
    f32 mDecayPeriod = 0.0f; // seconds

    KZArray<KZAuraPersistentEffectDescription> mPersistentEffects;
    KZArray<KZAuraTriggerEffectDescription> mOnAuraStack, mOnAuraTick, mOnAuraDecay;
    KZArray<KZAuraParticleEffectDescription> mParticleEffects;

    // Estimates the damage to one target from this aura and from the auras that its triggers apply.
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
