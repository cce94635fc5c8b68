#pragma once

// The files that one user keeps in the cloud.

#include "engine/fileio/kzrecord.h"

struct KZRemoteStorageAsset : KZSerializable {
    KZString mAssetName;
    i32 mAssetSize = 0;
    u64 mRemoteAssetHandle = 0; // identifies the copy in the cloud

    KZ_RECORD(KZRemoteStorageAsset, KZSerializable, 0, 0x03C3091D, mAssetName, mAssetSize, mRemoteAssetHandle)
};

struct KZRemoteStorageContext : KZSerializable {
    KZArray<KZRemoteStorageAsset> mAssets;
    KZString mFileName;
    u64 mUserID = 0;

    // Reads or writes the context's file, whose name becomes mFileName. A failed read changes nothing else.
    bool SerializeFile(const KZString& fileName, bool write);
    // Ignores the letter case and the kind of slash. Returns null if the asset is not listed.
    KZRemoteStorageAsset* FindAsset(const KZString& name);
    bool ContainsAsset(const KZString& name) { return FindAsset(name) != nullptr; }

    KZ_RECORD(KZRemoteStorageContext, KZSerializable, 0, 0xA8BAB2E0, mAssets, mFileName, mUserID)
};
