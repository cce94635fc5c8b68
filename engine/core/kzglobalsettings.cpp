#include "engine/core/kzglobalsettings.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzenginesettings.h"

KZGlobalSettings* gGlobalSettings = nullptr;

namespace {

KZSafePtr<KZSerializedDataAsset> FindSettings(const KZString& name) {
    KZSerializedDataAsset* asset = nullptr;
    gpAssetManager->GetLoadedAsset(name, &asset, false);
    return asset;
}

void Release(KZSafePtr<KZSerializedDataAsset>& asset) {
    if (asset)
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    asset = nullptr;
}

KZSerializable* GetObject(const KZSafePtr<KZSerializedDataAsset>& asset) {
    return asset ? asset->GetObject() : nullptr;
}

} // namespace

KZGlobalSettings::~KZGlobalSettings() {
    if (gGlobalSettings == this)
        gGlobalSettings = nullptr;
    ReleaseAssetReferences();
}

bool KZGlobalSettings::OnSerializeComplete(KZSerializeContext* /*context*/, bool isWriting) {
    if (isWriting || !gpAssetManager) // tools have none
        return true;
    ReleaseAssetReferences();
    mNetworkSettingsAsset = FindSettings(mNetworkSettingsFileName);
    mEngineSettingsAsset = FindSettings(mEngineSettingsFileName);
    mGameSettingsAsset = FindSettings(mGameSettingsFileName);
    gGlobalSettings = this;
    return true;
}

void KZGlobalSettings::ReleaseAssetReferences() {
    Release(mEngineSettingsAsset);
    Release(mNetworkSettingsAsset);
    Release(mGameSettingsAsset);
}

KZEngineSettings* KZGlobalSettings::GetEngineSettings() const {
    return static_cast<KZEngineSettings*>(GetObject(mEngineSettingsAsset));
}

KZSerializable* KZGlobalSettings::GetGameSettings() const {
    return GetObject(mGameSettingsAsset);
}

KZSerializable* KZGlobalSettings::GetNetworkSettings() const {
    return GetObject(mNetworkSettingsAsset);
}
