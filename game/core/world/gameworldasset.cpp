/*
 * Writes and reads the start of a level file, which is a version, a marker and the names of the
 * block assets, and then creates the world from the rest. Both readers go through ReadMarker,
 * which rewinds the shared stream, so neither depends on where the other left it. Each stores its
 * outcome in mLoadSucceeded, so after one fails the other returns early.
 */
#include "game/core/world/gameworldasset.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/blocks/block.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/world/gameworld.h"
#include "game/core/world/storedblocks.h"

namespace {

// Older files have the world's version number in place of this marker.
constexpr u32 cMarker = 0x1001;

} // namespace

bool GameWorldAsset::WriteHeader(KZSerializeContext* context, KZStream* stream, const GameWorld& world) {
    // The set drops duplicates and fixes the order, so the list does not depend on the order of
    // the blocks. Null blocks and blocks without a description together add one empty name.
    KZSet<KZString> sortedNames;
    for (const Block* block : world.mBlocks) {
        const BlockDescription* description = block ? block->GetDescription() : nullptr;
        sortedNames.insert(description ? gBlockContent->GetBlockAssetName(description->mId) : KZString());
    }
    KZArray<KZString> names(sortedNames.begin(), sortedNames.end());
    u32 marker = cMarker;
    return KZSerializeContext::SerializeVersion(context, stream, true) &&
           KZSerialize(context, stream, true, &marker) && KZSerialize(context, stream, true, &names);
}

void GameWorldAsset::Load(bool* /*loadComplete*/) {
    mSourceName = GetFileName();
    mLoadSucceeded = true;
}

void GameWorldAsset::SetFile(const KZString& name, KZStream* stream) {
    mSourceName = name;
    SetStream(stream);
}

bool GameWorldAsset::MayCreate(u32 typeHash) const {
    return MayBeStoredWithBlocks(typeHash);
}

bool GameWorldAsset::ReadMarker(KZSerializeContext* context, u32* marker) {
    return mStream->SetPosition(0) && KZSerializeContext::SerializeVersion(context, mStream, false) &&
           KZSerialize(context, mStream.Get(), false, marker);
}

const KZArray<KZString>& GameWorldAsset::ReadDependentAssets() {
    if (!IsUsable())
        return mDependentAssets;
    KZSerializeContext context(mSourceName);
    u32 marker = 0;
    mLoadSucceeded = ReadMarker(&context, &marker);
    // In an older file the marker is some other number, and the list stays empty without counting
    // as a failure.
    if (marker == cMarker)
        mLoadSucceeded = KZSerialize(&context, mStream.Get(), false, &mDependentAssets);
    else
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Warning,
                    "Loaded Game world with no dependent asset information: %s", mSourceName.GetUtf8Ptr());
    // A failed read may leave part of the list behind.
    if (!mLoadSucceeded)
        mDependentAssets.clear();
    return mDependentAssets;
}

GameWorld* GameWorldAsset::CreateGameWorld() {
    if (!IsUsable())
        return nullptr;
    auto* world = KZCreate<GameWorld>();
    KZSerializeContext context(mSourceName);
    context.mpOwner = this;
    u32 marker = 0;
    bool ok = ReadMarker(&context, &marker);
    if (ok && marker == cMarker) {
        KZArray<KZString> names;
        // The names are read here just to move the stream on to the world.
        ok = KZSerialize(&context, mStream.Get(), false, &names);
    } else if (ok) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Warning,
                    "Unrecognized version of game world asset (%d).  Assuming it's old-style.", marker);
        // Steps back 4 bytes, because the world must read this number again as its own version.
        // The cast comes before the minus, since negating the unsigned size would wrap.
        ok = mStream->Skip(-static_cast<i64>(sizeof marker));
    }
    mLoadSucceeded = ok && world->Serialize(&context, mStream, false) && context.PostSerialize(false);
    return world;
}
