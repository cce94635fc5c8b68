#pragma once

// Named materials. Each has one texture for each of its channels.

#include "engine/assets/kzassetreference.h"
#include "engine/fileio/kzrecord.h"

class KZTexture;
class KZTextureAsset;

struct KZMaterialChannelDescription : KZSerializable {
    u16 mChannel = 0; // below KZMaterialDescription::cNumChannels
    KZString mTextureName;

    // This is null if the texture was not loaded before the material.
    KZAssetReference<KZTextureAsset> mTexture;

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(KZMaterialChannelDescription, KZSerializable, 0, 0xA71FE5C3, mChannel, mTextureName)
};

struct KZMaterialDescription : KZSerializable {
    static constexpr u32 cNumChannels = 11;
    static constexpr u32 cDiffuse = 1, cNormalRoughness = 7, cControlMask = 8, cGlowLookup = 9;

    KZArray<KZMaterialChannelDescription> mChannels;
    KZString mMaterialName; // in lower case once read

    // Returns null if the material does not have the channel.
    const KZMaterialChannelDescription* GetChannel(u32 channel) const;
    // Returns null if the channel is missing or its texture is not loaded.
    KZTexture* GetChannelTexture(u32 channel) const;

    bool PostSerialize(KZSerializeContext* context, bool isWriting) override;
    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(KZMaterialDescription, KZSerializable, 0, 0x5DBF9E20, mChannels, mMaterialName)

private:
    u8 mChannelPlaces[cNumChannels] = {}; // indices into mChannels plus 1; 0 means none
};

struct KZMaterialListDescription : KZSerializable {
    KZArray<KZMaterialDescription> mMaterials;

    // The name is case-insensitive. Logs an unknown one and returns null.
    const KZMaterialDescription* FindMaterial(const KZString& name) const;

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(KZMaterialListDescription, KZSerializable, 0, 0x7B73026D, mMaterials)

private:
    KZHashMap<KZString, u32> mPlacesByName;
};
