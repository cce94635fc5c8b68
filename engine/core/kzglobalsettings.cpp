#include "engine/core/kzglobalsettings.h"

#include "engine/assets/kzdataassets.h"
#include "engine/graphics/kzenginesettings.h"
#include "engine/utilities/kzcheckedcast.h"

std::atomic<KZGlobalSettings*> gGlobalSettings = nullptr;

static KZSerializable* GetObject(const KZAssetReference<KZSerializedDataAsset>& asset) {
    return asset ? asset->GetObject() : nullptr;
}

KZGlobalSettings::~KZGlobalSettings() {
    if (gGlobalSettings == this)
        gGlobalSettings = nullptr;
}

bool KZGlobalSettings::OnSerializeComplete(KZSerializeContext* /*context*/, bool isWriting) {
    if (isWriting)
        return true;
    mNetworkSettings.Find(mNetworkSettingsFileName);
    mEngineSettings.Find(mEngineSettingsFileName);
    mGameSettings.Find(mGameSettingsFileName);
    gGlobalSettings = this;
    return true;
}

KZEngineSettings* KZGlobalSettings::GetEngineSettings() const {
    return KZCheckedCast<KZEngineSettings>(GetObject(mEngineSettings));
}

KZSerializable* KZGlobalSettings::GetGameSettings() const {
    return GetObject(mGameSettings);
}

KZSerializable* KZGlobalSettings::GetNetworkSettings() const {
    return GetObject(mNetworkSettings);
}
