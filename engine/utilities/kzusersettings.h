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

    // Names are compared without regard to case. Null for an unknown one, unless it may be created.
    KZUserSetting* GetSetting(const KZString& name, bool create);

    KZ_RECORD(KZUserSettings, KZSerializable, 0, 0xD64F30F7, mUserSettings)
};
