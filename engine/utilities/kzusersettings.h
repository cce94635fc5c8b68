#pragma once

// Named settings with their values as text: a user's choices for the command line options, and the settings
// of downloadable content.

#include "engine/fileio/kzrecord.h"

struct KZUserSetting : KZSerializable {
    KZString mName;
    KZArray<KZString> mValues;

    KZ_RECORD(KZUserSetting, KZSerializable, 0, 0xF65A1C6C, mName, mValues)
};

struct KZUserSettings : KZSerializable {
    KZArray<KZUserSetting> mUserSettings;

    KZ_RECORD(KZUserSettings, KZSerializable, 0, 0xD64F30F7, mUserSettings)
};
