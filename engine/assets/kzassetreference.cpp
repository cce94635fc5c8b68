#include "engine/assets/kzassetreference.h"

#include "engine/assets/kzassetmanager.h"

void KZAssetReferenceBase::Find(const KZString& name, u32 typeHash) {
    Release();
    KZAsset* asset = nullptr;
    if (!gpAssetManager || !gpAssetManager->GetLoadedAsset(name, &asset, false)) // tools have no manager
        return;
    mAsset = asset;
    if (!asset->IsA(typeHash))
        Release();
}

void KZAssetReferenceBase::Release() {
    if (mAsset && gpAssetManager)
        gpAssetManager->ReleaseAsset(mAsset->GetRadId());
    mAsset = nullptr;
}

void KZAssetReferenceBase::Hold(KZAsset* asset) {
    if (asset)
        asset->AddRef();
    Release();
    mAsset = asset;
}
