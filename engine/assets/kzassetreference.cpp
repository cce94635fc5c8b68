/*
 * Keeps one counted reference to an asset and gives it back through the asset manager when it is
 * replaced or dropped. Find and Request pass a counted pointer to Take, while copying goes through
 * Hold.
 */
#include "engine/assets/kzassetreference.h"

#include "engine/assets/kzassetmanager.h"

void KZAssetReferenceBase::Find(const KZString& name, u32 typeHash) {
    KZAsset* asset = nullptr;
    if (gpAssetManager) // tools have no asset manager
        gpAssetManager->GetLoadedAsset(name, &asset, false);
    Take(asset, typeHash);
}

void KZAssetReferenceBase::Request(const KZString& name, u32 typeHash) {
    if (mAsset && mAsset->GetFileName() == KZFileName(name))
        return;
    Take(gpAssetManager && !name.IsEmpty() ? gpAssetManager->RequestAsset(name, nullptr) : nullptr, typeHash);
}

// Takes over the caller's reference to the asset.
void KZAssetReferenceBase::Take(KZAsset* asset, u32 typeHash) {
    Release();
    mAsset = asset;
    if (asset && !asset->IsA(typeHash))
        Release();
}

void KZAssetReferenceBase::Release() {
    if (mAsset && gpAssetManager)
        gpAssetManager->ReleaseAsset(mAsset->GetRadId());
    mAsset = nullptr;
}

void KZAssetReferenceBase::Hold(KZAsset* asset) {
    // The new reference is counted before the old one is released, so assigning a reference to
    // itself cannot free the asset.
    if (asset)
        asset->AddRef();
    Release();
    mAsset = asset;
}
