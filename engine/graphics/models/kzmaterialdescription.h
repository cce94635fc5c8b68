#pragma once

// Materials by name, each a set of textures, one a channel.

#include "engine/assets/kzassetreference.h"
#include "engine/fileio/kzrecord.h"

class KZTexture;
class KZTextureAsset;

struct KZMaterialChannelDescription : KZSerializable {
    u16 mChannel = 0; // below KZMaterialDescription::cNumChannels
    KZString mTextureName;

    // Null when it was not loaded before the material.
    KZAssetReference<KZTextureAsset> mTexture;

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(KZMaterialChannelDescription, KZSerializable, 0, 0xA71FE5C3, mChannel, mTextureName)
};

struct KZMaterialDescription : KZSerializable {
    static constexpr u32 cNumChannels = 11;
    static constexpr u32 cDiffuse = 1, cNormalRoughness = 7, cControlMask = 8, cGlowLookup = 9;

    KZArray<KZMaterialChannelDescription> mChannels;
    KZString mMaterialName; // in lower case once read

    // Null for a channel that the material lacks.
    const KZMaterialChannelDescription* GetChannel(u32 channel) const;
    // Null for such a channel too, and for a texture that is not loaded.
    KZTexture* GetChannelTexture(u32 channel) const;

    bool PostSerialize(KZSerializeContext* context, bool isWriting) override;
    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(KZMaterialDescription, KZSerializable, 0, 0x5DBF9E20, mChannels, mMaterialName)

private:
    u8 mChannelPlaces[cNumChannels] = {}; // in mChannels, from 1
};

struct KZMaterialListDescription : KZSerializable {
    KZArray<KZMaterialDescription> mMaterials;

    // In any case of letters. Null for an unknown name.
    const KZMaterialDescription* Find(const KZString& name) const;
    // The same, but an unknown name is logged.
    const KZMaterialDescription* FindMaterial(const KZString& name) const;

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(KZMaterialListDescription, KZSerializable, 0, 0x7B73026D, mMaterials)

private:
    KZHashMap<KZString, u32> mPlacesByName;
};
