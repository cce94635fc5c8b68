#pragma once

// An asset that a record names, found in the record's OnSerializeComplete among the loaded ones and kept with
// a reference of its own:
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
    // Loads nothing: the asset must be a dependency of the record's in the database. Null when there is none.
    void Find(const KZString& name) { KZAssetReferenceBase::Find(name, T::cTypeHash); }

    // Has it loaded when need be; until then it is here but not IsLoaded. An asset of that name stays.
    void Request(const KZString& name) { KZAssetReferenceBase::Request(name, T::cTypeHash); }

    T* Get() const { return static_cast<T*>(mAsset.Get()); }
    T* operator->() const { return Get(); }
    explicit operator bool() const { return mAsset != nullptr; }
};
