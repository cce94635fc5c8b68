#pragma once

#include "engine/assets/kzasset.h"

// Five small numbers with a lower-case name.
struct KZFeatureVector {
    static constexpr u32 cNumComponents = 5;

    void SetComponent(u32 index, u32 value) {
        mComponents[index] = static_cast<u8>(value);
        mChanged = true;
    }

    KZString mName;
    bool mChanged = false;
    f32 mCachedValue = 1.0f;
    u8 mComponents[cNumComponents] = {};
};

class KZFeatureVectorAsset : public KZAsset {
public:
    void Load(bool* loadComplete) override;
    KZArray<KZFeatureVector>& GetFeatureVectors() { return mFeatureVectors; }

private:
    KZArray<KZFeatureVector> mFeatureVectors; // in the order of the file

    KZ_CLASS(KZFeatureVectorAsset, KZAsset)
};
