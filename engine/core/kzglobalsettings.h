#pragma once

// The root record of the settings. It names the three assets that hold them. Once it has been read, it keeps
// those assets loaded and is available as gGlobalSettings. Its dependencies in the asset database make sure
// that they load first.

#include "engine/assets/kzassetreference.h"
#include "engine/fileio/kzrecord.h"

#include <atomic>

class KZSerializedDataAsset;
struct KZEngineSettings;

struct KZGlobalSettings : KZSerializable {
    KZString mEngineSettingsFileName;
    KZString mGameSettingsFileName;
    KZString mNetworkSettingsFileName;

    ~KZGlobalSettings() override;

    // These return null while the settings are not available.
    KZEngineSettings* GetEngineSettings() const;
    KZSerializable* GetGameSettings() const;
    KZSerializable* GetNetworkSettings() const;

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(KZGlobalSettings, KZSerializable, 0, 0x008A63A3, mEngineSettingsFileName, mGameSettingsFileName,
              mNetworkSettingsFileName)

private:
    KZAssetReference<KZSerializedDataAsset> mEngineSettings, mGameSettings, mNetworkSettings;
};

// This is null until a job has read the settings.
extern std::atomic<KZGlobalSettings*> gGlobalSettings;

// The asset that holds the global settings. Every application mode requires it.
constexpr const char* gGlobalSettingsPath = "Gameplay/settings.global";
