#pragma once

// The block types by id. It loads their descriptions, for one level or all of them, and creates blocks. It
// belongs to the Update job.

#include "engine/assets/kzassetloader.h"

class Block;
struct BlockDescription;

class BlockContent : public KZAssetLoader {
public:
    ~BlockContent() override;

    void LoadAllBlockAssets();
    // Requires the named blocks and those of all boost towers. A name that is no block asset is logged and skipped.
    void LoadBlocksForWorld(const KZArray<KZString>& assetNames);
    // Registers a description, which the caller keeps owning. Logs and returns false when its id is taken.
    bool AddDescription(BlockDescription* description, const KZString& assetName);
    // Forgets all descriptions and becomes idle.
    void Reset();

    // Returns an initialised block of the class that the description's flags choose, or null.
    Block* CreateBlock(u32 id) const;
    // These return null and an empty name for an unknown id.
    BlockDescription* GetBlockDescription(u32 id) const;
    const KZString& GetBlockAssetName(u32 id) const;
    // Appends them in the order of their ids, and returns their number.
    u32 GetBlockDescriptions(KZArray<BlockDescription*>* descriptions) const;

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void OnLoadComplete() override;
    void OnAssetLoaded(KZAsset* asset, bool success) override;

private:
    struct Entry {
        KZSafePtr<BlockDescription> mDescription;
        KZString mAssetName;
    };

    void RequireBlockAsset(const KZString& name);
    void ProcessBlockAsset(KZAsset* asset);
    bool IsHeld(u32 assetId) const;

    KZArray<KZSafePtr<KZAsset>> mAssets; // Each holds a reference.
    KZMap<u32, Entry> mEntries;
    bool mBecomeIdle = false; // It was reset while loading.

    KZ_CLASS(BlockContent, KZAssetLoader)
};

extern BlockContent* gBlockContent;
