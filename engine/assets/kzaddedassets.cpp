/*
 * Filters AssetAdded messages by extension and id, then has the loader require what is left.
 */
#include "engine/assets/kzaddedassets.h"

#include "engine/assets/kzasset.h"
#include "engine/messages/kzpost.h"

#include <algorithm>

void KZRequireAddedAsset(KZAssetLoader* loader, const KZMessage& message, const char* extension,
                         KZArray<KZAsset*>* assets) {
    const auto* added = KZRead<MessageType::AssetAdded>(&message);
    if (!added)
        return;
    const auto& [name, id] = *added;
    // Without the id check, a repeated message would append the asset twice. The list may not
    // contain null.
    if (KZStrCmp(KZFileName(name).GetExtension().GetUtf8Ptr(), extension, true) != 0 ||
        std::ranges::count(*assets, id, &KZAsset::GetRadId) > 0)
        return;
    if (KZAsset* asset = loader->AddRequiredAsset(name))
        assets->push_back(asset);
}
