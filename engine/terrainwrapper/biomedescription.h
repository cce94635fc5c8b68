#pragma once

// A biome: the terrain's heights, the textures painted on it, and the layers of models scattered over it.

#include "engine/assets/kzassetreference.h"
#include "engine/fileio/kzrecord.h"

class KZBinaryDataAsset;
class KZSerializedDataAsset;
class KZTextureAsset;
struct KZModelInstanceDescription;

struct TerrainChannel : KZSerializable {
    KZString mDiffuseFilename;
    f32 mDisplacementScale = 0.0f;
    KZString mMaskFileName;
    KZString mNormalFilename;
    f32 mTileSize = 0.0f;

    KZ_RECORD(TerrainChannel, KZSerializable, 0, 0xA086F129, mDiffuseFilename, mDisplacementScale,
              mMaskFileName, mNormalFilename, mTileSize)
};

struct TDODescription : KZSerializable {
    KZString mModelDescriptionFilename;
    f32 mPlacementProbability = 0.0f; // weight among the models of the layer

    // Returns null if the model was not loaded before the biome.
    KZModelInstanceDescription* GetModel() const;

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(TDODescription, KZSerializable, 0, 0x7835A4F4, mModelDescriptionFilename, mPlacementProbability)

private:
    KZAssetReference<KZSerializedDataAsset> mModel;
};

struct TDOLayerDescription : KZSerializable {
    f32 mDensity = 0.0f;
    KZString mMaskFileName;
    f32 mNormalTracking = 0.0f;
    KZArray<TDODescription> mObjectDescriptions; // the models that it scatters
    f32 mPitchRandomness = 0.0f;
    u32 mRandomSeed = 0;
    f32 mScaleVariation = 0.0f;

    KZAssetReference<KZBinaryDataAsset> mMask;
    f32 mTotalProbability = 0.0f; // the sum over all models

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(TDOLayerDescription, KZSerializable, 0, 0xDBC77AE7, mDensity, mMaskFileName, mNormalTracking,
              mObjectDescriptions, mPitchRandomness, mRandomSeed, mScaleVariation)
};

struct BiomeDescription : KZSerializable {
    static constexpr u32 cMaxChannels = 5; // further channels are not drawn

    struct ChannelAssets {
        KZAssetReference<KZBinaryDataAsset> mMask;
        KZAssetReference<KZTextureAsset> mDiffuse; // a channel without it is absent
        KZAssetReference<KZTextureAsset> mNormal;
    };

    KZArray<TDOLayerDescription> mDistributionLayers;
    f32 mFeatherContrast = 0.0f;
    KZString mHeightfieldName;
    f32 mHeightScale = 0.0f;
    KZArray<TerrainChannel> mTerrainChannels = KZArray<TerrainChannel>(5); // five unless stored otherwise
    f32 mWorldSize = 0.0f;

    // These are requested when the record is read. They are its dependencies, so they are already loaded by
    // then.
    KZAssetReference<KZBinaryDataAsset> mHeightfield;
    ChannelAssets mChannelAssets[cMaxChannels];

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(BiomeDescription, KZSerializable, 0, 0x4D4527EB, mDistributionLayers, mFeatherContrast,
              mHeightfieldName, mHeightScale, mTerrainChannels, mWorldSize)
};
