#pragma once

// Materials by name, each a set of textures, one a channel.

#include "engine/fileio/kzrecord.h"

struct KZMaterialChannelDescription : KZSerializable {
    u16 mChannel = 0; // below KZMaterialDescription::cNumChannels
    KZString mTextureName;

    KZ_RECORD(KZMaterialChannelDescription, KZSerializable, 0, 0xA71FE5C3, mChannel, mTextureName)
};

struct KZMaterialDescription : KZSerializable {
    KZArray<KZMaterialChannelDescription> mChannels;
    KZString mMaterialName; // in lower case once read

    KZ_RECORD(KZMaterialDescription, KZSerializable, 0, 0x5DBF9E20, mChannels, mMaterialName)
};

struct KZMaterialListDescription : KZSerializable {
    KZArray<KZMaterialDescription> mMaterials;

    KZ_RECORD(KZMaterialListDescription, KZSerializable, 0, 0x7B73026D, mMaterials)
};
