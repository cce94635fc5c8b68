/*
 * Describes items as sets of changes: targeting flags to add or remove, and auras sorted by the
 * kind of object they are for. The tower type is given by name, while the aura references are
 * owned by the item.
 */
#pragma once

// Items that change weapons and add auras.

#include "engine/core/auras/kzauradescription.h"
#include "engine/fileio/kzrecord.h"
#include "game/core/descriptions/towercontrollerdescription.h"

struct ItemDescription : KZSerializable {
    u32 mId = 0;
    KZString mTowerTypeName;
    KZString mNameLocalized;
    KZString mDescriptionStringTableId, mLongDescriptionStringTableId;
    bool mPrivate = false;
    f32 mSelectionWeight = 0.0f;

    TargetingMode mTargetingMode{};
    // Adding and removing have separate masks because a single mask could not tell a flag to clear
    // from one to leave alone. Both start at 0, with no flag set.
    TargetTypeFlags mAddTargetTypeFlags{};
    TargetTypeFlags mRemoveTargetTypeFlags{};
    KZArray<KZOwned<KZAuraReference>> mTowerAuras, mWeaponAuras, mMobAuras, mPowerCoreAuras;

    KZ_RECORD(ItemDescription, KZSerializable, 3, 0x31E94108, mAddTargetTypeFlags, mDescriptionStringTableId,
              mId, mLongDescriptionStringTableId, mMobAuras, mNameLocalized, mPowerCoreAuras, mPrivate,
              mRemoveTargetTypeFlags, mSelectionWeight, mTargetingMode, mTowerAuras, mTowerTypeName,
              mWeaponAuras)
};

struct ItemSystemSettings : KZSerializable {
    f32 mMaxItemAwardTimeThreshold = 0.0f;
    f32 mMinItemAwardTimeThreshold = 0.0f;

    KZ_RECORD(ItemSystemSettings, KZSerializable, 1, 0xDB61CB22, mMaxItemAwardTimeThreshold,
              mMinItemAwardTimeThreshold)
};
