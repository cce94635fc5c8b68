#pragma once

// Finds feature vectors by name across all of its assets. Use it only in the Update job.

#include "engine/assets/kzassetloader.h"
#include "engine/assets/kzfeaturevectorasset.h"

class FeatureVectorLibrary : public KZAssetLoader {
public:
    ~FeatureVectorLibrary() override;

    // Starts loading a table. If two vectors have the same name, the one that was added first is kept.
    void AddAsset(const KZString& fileName);
    // The name must be in lower case. Returns null if it is unknown or the tables are still loading.
    const KZFeatureVector* Find(const KZString& name) const;
    // Releases all tables.
    void Reset();

    void OnLoadComplete() override;

private:
    KZArray<KZSafePtr<KZAsset>> mAssets;       // the library holds a reference to each
    KZMap<KZString, KZFeatureVector> mVectors; // copies, because a reload moves the originals

    KZ_CLASS(FeatureVectorLibrary, KZAssetLoader)
};
