#pragma once

// Fetches asset files from the tools on the debug channel. A request waits until a tool is connected.

#include "engine/assets/kzasset.h"
#include "engine/assets/kzremoteassetsource.h"
#include "engine/utilities/kzcriticalsection.h"

struct KZDebugCommand;

class KZDebugAssetFetcher : public KZRemoteAssetSource {
public:
    KZDebugAssetFetcher() { gpRemoteAssetSource = this; }
    ~KZDebugAssetFetcher() override { gpRemoteAssetSource = nullptr; }

    void RequestAsset(KZAsset* asset) override;
    u64 GetAssetLastWriteTime(const KZAsset& asset) const override;

    // These handle the commands "assetchanged" and "assetfile".
    void OnAssetChanged(const KZDebugCommand& command);
    void OnAssetFile(const KZDebugCommand& command);

    // Repeats all unanswered requests. It is called when a new tool connects.
    void RepeatRequests();
    // Fails all open requests. Shutdown waits for pending loads, and a tool might never answer them.
    void CancelRequests();

private:
    KZArray<KZSafePtr<KZAsset>> TakeRequests();

    mutable KZCriticalSection mLock{"KZDebugAssetFetcher"}; // nothing is called while it is held
    KZArray<KZSafePtr<KZAsset>> mRequestedAssets;
    KZHashMap<u32, u64> mAssetTimes; // by asset id
};
