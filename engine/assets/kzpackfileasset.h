#pragma once

#include "engine/assets/kzasset.h"

// A file that contains many others. It is held in memory as a whole and verified by its digest. Assets read
// directly from its stream while they load, and it is unloaded after the last of them.
class KZPackFileAsset : public KZAsset {
public:
    void Load(bool* loadComplete) override;
    KZStream* GetStream() const { return mStream; }

    // The packs of the game itself lie in the working folder. Only these are vital.
    static bool IsOfMod(const KZFileName& packName) { return !packName.GetDirectory().IsEmpty(); }

private:
    friend class KZAssetManager;

    u32 mPackSize = 0; // counts against the manager's memory budget for packs

    KZ_CLASS(KZPackFileAsset, KZAsset)
};
