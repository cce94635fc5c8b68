/*
 * AddAsset requires tables through the loader base and keeps their pointers, and OnLoadComplete
 * then rebuilds the name map from all of them. Find reads only that map, so it sees nothing of a
 * table until the rebuild.
 */
#include "engine/assets/featurevectorlibrary.h"

#include "engine/assets/kzassetmanager.h"

FeatureVectorLibrary::~FeatureVectorLibrary() {
    Reset();
}

void FeatureVectorLibrary::AddAsset(const KZString& fileName) {
    if (KZAsset* asset = AddRequiredAsset(fileName))
        mAssets.push_back(asset);
}

const KZFeatureVector* FeatureVectorLibrary::Find(const KZString& name) const {
    const auto found = mVectors.find(name);
    return found != mVectors.end() ? &found->second : nullptr;
}

void FeatureVectorLibrary::Reset() {
    mVectors.clear();
    // The list is emptied before the first release, so a later Reset, such as the destructor's,
    // cannot release a table twice.
    for (const KZAsset* asset : std::exchange(mAssets, {})) {
        if (asset)
            gpAssetManager->ReleaseAsset(asset->GetRadId());
    }
}

void FeatureVectorLibrary::OnLoadComplete() {
    // Starting from empty drops names that a reloaded table no longer has.
    mVectors.clear();
    for (KZAsset* asset : mAssets) {
        auto* table = dynamic_cast<KZFeatureVectorAsset*>(asset);
        if (!KZ_ASSERT(table,
                       "FeatureVectorLibrary::OnLoadingComplete(): Failed to serialize feature vector .csv "
                       "file asset."))
            continue;
        for (const KZFeatureVector& vector : table->GetFeatureVectors()) {
            const bool isNew = mVectors.try_emplace(vector.mName, vector).second;
            KZ_ASSERT(isNew,
                      "FeatureVectorLibrary::OnLoadingComplete(): Duplicate feature vector name, \"%s\", "
                      "encountered "
                      "when processing assets. All vector names must be unique.",
                      vector.mName.GetUtf8Ptr());
        }
    }
}
