#pragma once

// A level's file: the names of the block assets that it uses, then the world. Loading only keeps the bytes. The
// owner first reads the names and has those blocks loaded, and then creates the world, both in the Update job.

#include "engine/assets/kzasset.h"
#include "engine/fileio/kzobjectfilter.h"

class GameWorld;

class GameWorldAsset : public KZAsset, public KZObjectFilter {
public:
    // Writes the part of the file that precedes the world. Block assets are named as gBlockContent knows them.
    static bool WriteHeader(KZSerializeContext* context, KZStream* stream, const GameWorld& world);

    void Load(bool* loadComplete) override;

    // Empty for a file that is older than the list.
    const KZArray<KZString>& ReadDependentAssets();
    // The caller owns the world. It is returned even when reading fails, which IsUsable tells.
    GameWorld* CreateGameWorld();
    // False once a read has failed.
    bool IsUsable() const { return mLoadSucceeded && mStream; }

    // For a file that does not come from the asset manager. The stream gets a reference.
    void SetFile(const KZString& name, KZStream* stream);

    // A map holds blocks, roads and records, but no towers, mobs or other objects of a running game.
    bool MayCreate(u32 typeHash) const override;

private:
    bool ReadMarker(KZSerializeContext* context, u32* marker);

    KZString mSourceName;
    KZArray<KZString> mDependentAssets;

    KZ_CLASS(GameWorldAsset, KZAsset)
};
