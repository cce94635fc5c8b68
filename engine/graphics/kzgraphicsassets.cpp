#include "engine/graphics/kzgraphicsassets.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzassetreference.h"
#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/debug/kzlog.h"

void KZGraphicsAsset::Load(bool* loadComplete) {
    if (!gpGraphicsManager && !gpGraphicsDevice) { // a program that only simulates gets an empty asset
        SetStream(nullptr);
        return;
    }
    if (KZJobQueue::GetCurrentThreadIndex() == KZJobQueue::GetRenderThreadIndex()) {
        mLoadSucceeded = mLoadSucceeded && CreateGraphicsResource();
        return;
    }
    *loadComplete = false;
    const auto finish = [](void* argument, void*) {
        auto* asset = static_cast<KZGraphicsAsset*>(argument);
        if (!gpGraphicsDevice) // the program is ending
            return;
        asset->mLoadSucceeded = asset->CreateGraphicsResource() && asset->mLoadSucceeded;
        asset->AssetLoadComplete();
    };
    gpJobQueue->AddJobToThread(cRenderThreadType, finish, this, nullptr);
}

bool KZEffectAsset::CreateGraphicsResource() {
    auto effect = KZRef<KZEffect>::Adopt(gpGraphicsDevice->CreateEffect());
    const bool ok = effect->Read(GetFileName(), mStream);
    if (ok) // A reload that fails keeps the old effect.
        mEffect = std::move(effect);
    SetStream(nullptr);
    return ok;
}

bool KZTextureAsset::Exists(const KZString& fileName, KZTextureType type) {
    KZAssetReference<KZTextureAsset> texture;
    if (gpAssetManager->FindAssetId(fileName) != cNoRadId)
        texture.Request(fileName);
    return texture && texture->GetTextureType() == type;
}

bool KZTextureAsset::OnLoadFailed() {
    KZLogPrintf(KZLogCategory::FileLoader, KZLogLevel::Error, "ERROR: could not load texture \"%s\"",
                GetFileName().GetUtf8Ptr());
    return false;
}

bool KZTextureAsset::CreateGraphicsResource() {
    auto texture = KZRef<KZTexture>::Adopt(gpGraphicsDevice->CreateTexture(GetTextureType()));
    const bool ok =
        KZ_ASSERT(texture, "We failed to create a texture!") && texture->Load(GetFileName(), mStream);
    if (ok)
        mTexture = std::move(texture);
    SetStream(nullptr);
    return ok;
}
