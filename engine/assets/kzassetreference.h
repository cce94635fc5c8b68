#pragma once

// Holds a reference to an asset that a record names. The record looks it up among the loaded assets in its
// OnSerializeComplete:
//     KZAssetReference<KZTextureAsset> mTexture;
//     ...
//     mTexture.Find(mTextureFileName);

#include "engine/utilities/kzsafeptr.h"

class KZAsset;
class KZString;

class KZAssetReferenceBase {
public:
    KZAssetReferenceBase() = default;
    KZAssetReferenceBase(const KZAssetReferenceBase& other) { Hold(other.mAsset); }
    KZAssetReferenceBase& operator=(const KZAssetReferenceBase& other) {
        Hold(other.mAsset);
        return *this;
    }
    ~KZAssetReferenceBase() { Release(); }

    void Release();

protected:
    void Find(const KZString& name, u32 typeHash);
    void Request(const KZString& name, u32 typeHash);

    KZSafePtr<KZAsset> mAsset;

private:
    void Take(KZAsset* asset, u32 typeHash);
    void Hold(KZAsset* asset);
};

template <class T>
class KZAssetReference : public KZAssetReferenceBase {
public:
    // Does not start a load, so the asset must be a dependency of the record in the database. The reference
    // is null if the asset is not found.
    void Find(const KZString& name) { KZAssetReferenceBase::Find(name, T::cTypeHash); }

    // Starts loading the asset if necessary. The reference is set at once, so check IsLoaded before using it.
    // Does nothing if it already refers to that asset.
    void Request(const KZString& name) { KZAssetReferenceBase::Request(name, T::cTypeHash); }

    T* Get() const { return static_cast<T*>(mAsset.Get()); }
    T* operator->() const { return Get(); }
    explicit operator bool() const { return mAsset != nullptr; }
};
