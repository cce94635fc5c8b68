#pragma once

// A road: its materials, and the models that make up its length.

#include "engine/assets/kzassetreference.h"
#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"

class KZGrannyModelAsset;

struct RoadSegment : KZSerializable {
    KZString mModelFileName;
    f32 mWeight = 0.0f; // the relative chance that this segment is chosen

    KZAssetReference<KZGrannyModelAsset> mModelAsset; // null when it was not loaded before the road

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(RoadSegment, KZSerializable, 0, 0xB885750E, mModelFileName, mWeight)
};

KZ_ENUM(RoadSequenceMode, u8, Weighted, WeightedNoRepeat, Sequential);

class KZSerializedDataAsset;
struct KZMaterialListDescription;

struct RoadDescription : KZSerializable {
    KZString mMaterialListName;
    KZArray<RoadSegment> mRoadSegments;
    RoadSequenceMode mSequenceMode{};

    // Returns null if the material list was not loaded before the road.
    KZMaterialListDescription* GetMaterialList() const;
    // Whether the materials and the models of all segments are there.
    bool AreAssetsLoaded() const;
    bool UsesAsset(u32 assetId) const;
    f32 GetTotalWeight() const { return mTotalWeight; }

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(RoadDescription, KZSerializable, 0, 0x514971DF, mMaterialListName, mRoadSegments, mSequenceMode)

private:
    KZAssetReference<KZSerializedDataAsset> mMaterialList;
    f32 mTotalWeight = 0.0f;
};
