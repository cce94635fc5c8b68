#pragma once

// A table of texts by key, for each of the six languages. A loaded table is added to the game manager's list.
// The game manager searches the tables in order of their sort keys, from any thread.

#include "engine/assets/kzasset.h"

class KZStringTableAsset : public KZAsset {
public:
    static constexpr u32 cNumLanguages = 6;

    ~KZStringTableAsset() override;

    void Load(bool* loadComplete) override;
    void AssetLoadComplete() override;

    i64 GetSortKey() const { return mTexts.mSortKey; }
    // Returns null if the language does not have the key.
    const KZString* FindText(u32 language, const KZString& key) const;
    // Returns the keys that the other table has too.
    KZArray<KZString> FindSharedKeys(u32 language, const KZStringTableAsset& other) const;

private:
    struct Texts {
        i64 mSortKey = 0;
        KZHashMap<KZString, KZString> mLanguages[cNumLanguages];
    };

    bool ReadTexts(KZSerializeContext* context);

    Texts mTexts;
    Texts mLoadedTexts; // holds new texts until the table has been taken off the list

    KZ_CLASS(KZStringTableAsset, KZAsset)
};
