#pragma once

#include "engine/assets/kzasset.h"
#include "engine/utilities/debug/kzfont.h"

// A bitmap font and its texture, which has the font's name with the extension "tga". The database lists the
// texture as a dependency, so that it loads first.
class KZFontAsset : public KZAsset {
public:
    ~KZFontAsset() override;

    void Load(bool* loadComplete) override;
    const KZFont& GetFont() const { return mFont; }

private:
    void ReleaseTexture();

    KZFont mFont; // holds a reference on its texture

    KZ_CLASS(KZFontAsset, KZAsset)
};
