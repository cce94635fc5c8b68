#pragma once

// Finds feature vectors by name, whichever of its assets holds them. It belongs to the Update job.

#include "engine/assets/kzassetloader.h"
#include "engine/assets/kzfeaturevectorasset.h"

class FeatureVectorLibrary : public KZAssetLoader {
public:
    ~FeatureVectorLibrary() override;

    // Starts loading a table. Where two vectors have the same name, the one that was added first stays.
    void AddAsset(const KZString& fileName);
    // The name is in lower case. Returns null for an unknown one, and until all tables have loaded.
    const KZFeatureVector* Find(const KZString& name) const;
    // Releases all tables.
    void Reset();

    void OnLoadComplete() override;

private:
    KZArray<KZSafePtr<KZAsset>> mAssets;       // each with a reference
    KZMap<KZString, KZFeatureVector> mVectors; // copies, because a reload moves the originals

    KZ_CLASS(FeatureVectorLibrary, KZAssetLoader)
};
