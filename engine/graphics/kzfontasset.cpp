#include "engine/graphics/kzfontasset.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/graphics/kzgraphicsassets.h"

KZFontAsset::~KZFontAsset() {
    ReleaseTexture();
}

void KZFontAsset::ReleaseTexture() {
    if (KZTextureAsset* texture = std::exchange(mFont.mTexture, nullptr))
        gpAssetManager->ReleaseAsset(texture->GetRadId());
}

void KZFontAsset::Load(bool*) {
    ReleaseTexture();
    mLoadSucceeded = mFont.Load(mStream);
    if (mLoadSucceeded) {
        // The texture of "Fonts\Title.big.font" is "Fonts\Title.tga".
        const KZFileName name = GetFileName().GetFileName();
        u32 dot = name.GetLength();
        name.Find(".", &dot);
        const KZFileName textureName = GetFileName().GetDirectory() + name.Left(dot) + ".tga";
        KZ_ASSERT(gpAssetManager->GetLoadedAsset(textureName, &mFont.mTexture, false),
                  "We failed to find the font texture: ( %s )!", textureName.GetUtf8Ptr());
    }
    SetStream(nullptr);
}
