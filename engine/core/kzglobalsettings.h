#pragma once

// The root of all settings: names the three assets that hold them.

#include "engine/fileio/kzrecord.h"

struct KZGlobalSettings : KZSerializable {
    KZString mEngineSettingsFileName;
    KZString mGameSettingsFileName;
    KZString mNetworkSettingsFileName;

    KZ_RECORD(KZGlobalSettings, KZSerializable, 0, 0x008A63A3, mEngineSettingsFileName, mGameSettingsFileName,
              mNetworkSettingsFileName)
};
