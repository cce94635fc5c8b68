#pragma once

// The root of all settings: names the three assets that hold them. Once read, the record keeps those assets
// and is the one that everybody asks. They must have loaded before it, which its dependencies in the asset
// database see to.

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

    // Null while there are none.
    KZEngineSettings* GetEngineSettings() const;
    KZSerializable* GetGameSettings() const;
    KZSerializable* GetNetworkSettings() const;

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(KZGlobalSettings, KZSerializable, 0, 0x008A63A3, mEngineSettingsFileName, mGameSettingsFileName,
              mNetworkSettingsFileName)

private:
    KZAssetReference<KZSerializedDataAsset> mEngineSettings, mGameSettings, mNetworkSettings;
};

// Null until the settings have been read, which a job does.
extern std::atomic<KZGlobalSettings*> gGlobalSettings;

// The asset that holds them. Every application mode requires it.
constexpr const char* gGlobalSettingsPath = "Gameplay/settings.global";
