#pragma once

// Events that a player can buy during a mission.

#include "engine/fileio/kzrecord.h"

struct MasterKeyEventDescription : KZSerializable {
    KZString mAfterIcon;
    KZString mBeforeIcon;
    f32 mCost = 0.0f;
    KZString mEventName; // the named event that a purchase triggers
    KZString mNameLocalized;

    KZ_RECORD(MasterKeyEventDescription, KZSerializable, 1, 0x628AB82F, mAfterIcon, mBeforeIcon, mCost,
              mEventName, mNameLocalized)
};

struct MasterKeyDescription : KZSerializable {
    KZArray<KZOwned<MasterKeyEventDescription>> mMasterKeyEventDescriptions;

    KZ_RECORD(MasterKeyDescription, KZSerializable, 1, 0x5422DCED, mMasterKeyEventDescriptions)
};
