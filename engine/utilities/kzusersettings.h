#pragma once

// Named settings with text values. They hold the user's choices for command-line options, the volumes of the sound,
// and the settings of downloadable content.

#include "engine/fileio/kzrecord.h"

struct KZUserSetting : KZSerializable {
    KZString mName;
    KZArray<KZString> mValues;

    KZ_RECORD(KZUserSetting, KZSerializable, 0, 0xF65A1C6C, mName, mValues)
};

struct KZUserSettings : KZSerializable {
    KZArray<KZUserSetting> mUserSettings;

    // Names are case-insensitive. An unknown name returns null unless `create` is set.
    KZUserSetting* GetSetting(const KZString& name, bool create);

    // The player's own settings, in a file of their own. Without one they are empty. Load needs no registry of
    // classes, so that the program's options can be read first.
    void Load();
    bool Save();

    KZ_RECORD(KZUserSettings, KZSerializable, 0, 0xD64F30F7, mUserSettings)
};
