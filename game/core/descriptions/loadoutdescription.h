/*
 * Holds the choices as records with a text id of their own and text ids for name and description.
 * Loadouts and difficulties list other assets by file name instead of owning them, so those assets
 * are separate records.
 */
#pragma once

// What players choose before a mission: difficulty, commander and loadout.

#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"

struct DifficultyDescription : KZSerializable {
    KZString mId;
    KZArray<KZString> mItemAssets;
    f32 mMountainClimberDifficultyMultiplier = 0.0f;
    i32 mSortOrder = 0;
    KZString mStringIdDesc;
    KZString mStringIdName;

    KZ_RECORD(DifficultyDescription, KZSerializable, 2, 0x941A53CC, mId, mItemAssets,
              mMountainClimberDifficultyMultiplier, mSortOrder, mStringIdDesc, mStringIdName)
};

// Any comes first and has the value 0, so a restriction that the data leaves unset is Any and not
// OnlyListed with an empty list.
KZ_ENUM(LoadoutRestriction, u8, Any, OnlyListed);
KZ_FLAGS(LoadoutFlags, u32, NoSelling = 0x1);

struct LoadoutDescription : KZSerializable {
    KZArray<KZString> mCommanderAssets;
    LoadoutRestriction mCommanderRestriction{};
    LoadoutFlags mFlags{};
    KZString mId;
    KZArray<KZString> mItemAssets;
    LoadoutRestriction mItemRestriction{};
    i32 mSortOrder = 0; // has no effect: the mission gives the order
    KZString mStringIdDesc;
    KZString mStringIdName;

    KZ_RECORD(LoadoutDescription, KZSerializable, 1, 0xC10FE364, mCommanderAssets, mCommanderRestriction,
              mFlags, mId, mItemAssets, mItemRestriction, mSortOrder, mStringIdDesc, mStringIdName)
};

KZ_ENUM(CommanderCategory, u32, Strategic = 1, Tactical = 2);

struct CommanderDescription : KZSerializable {
    // The named categories start at 1, so the initial 0 is neither Strategic nor Tactical until
    // the data sets one.
    CommanderCategory mCategory{};
    KZString mId;
    KZString mSpecialWeapon;
    KZString mStringIdDesc;
    KZString mStringIdName;

    KZ_RECORD(CommanderDescription, KZSerializable, 1, 0x105968F6, mCategory, mId, mSpecialWeapon,
              mStringIdDesc, mStringIdName)
};
