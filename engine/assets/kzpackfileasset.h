#pragma once

#include "engine/assets/kzasset.h"

// A file that holds many others, whole in memory and checked by its digest. Assets read straight from its
// stream while they load; with the last of them it goes.
class KZPackFileAsset : public KZAsset {
public:
    void Load(bool* loadComplete) override;
    KZStream* GetStream() const { return mStream; }

private:
    friend class KZAssetManager;

    u32 mPackSize = 0; // counted against the manager's pack memory

    KZ_CLASS(KZPackFileAsset, KZAsset)
};
