#pragma once

// The base of everything that needs assets before it can work: managers, modes, game systems, game objects.

#include "engine/messages/kzmessagetarget.h"

class KZAsset;

enum class KZAssetLoadState : u32 { NotStarted, Loading, Loaded };

class KZAssetLoader : public KZMessageTarget {
public:
    virtual bool IsLoaded() { return mLoadState == KZAssetLoadState::Loaded; }
    // Without a required asset the loader is loaded at once.
    virtual void StartLoad();
    // Every required asset has finished. More may be asked for here; it runs again when those have.
    virtual void OnLoadComplete() {}
    virtual void OnAssetLoaded(KZAsset* /*asset*/, bool /*success*/) {}

    // Loaded becomes NotStarted, so that the next load runs its hooks again.
    void PrepareReload();

protected:
    void CheckLoadComplete();

    KZAssetLoadState mLoadState = KZAssetLoadState::NotStarted;

    KZ_CLASS(KZAssetLoader, KZMessageTarget)
};
