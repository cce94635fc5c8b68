#pragma once

// With the option `assetsfromamp`, asset files come from a tool and not from the disk. The debug channel
// installs the source that fetches them. Both functions are thread-safe.

#include "engine/utilities/kztypes.h"

class KZAsset;

class KZRemoteAssetSource {
public:
    virtual ~KZRemoteAssetSource() = default;

    // The source calls the asset manager's OnAssetFileIOComplete when the file has arrived.
    virtual void RequestAsset(KZAsset* asset) = 0;
    // Returns when the tool last saw the asset's file change, or 0 if it has not reported a change.
    virtual u64 GetAssetLastWriteTime(const KZAsset& asset) const = 0;
};

inline KZRemoteAssetSource* gpRemoteAssetSource = nullptr;
