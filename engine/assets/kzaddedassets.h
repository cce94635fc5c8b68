#pragma once

#include "engine/assets/kzassetloader.h"

// For a loader that holds every asset with an extension. If the message is AssetAdded for one that it does not hold yet,
// the loader requires and appends it, so OnLoadComplete is called again.
void KZRequireAddedAsset(KZAssetLoader* loader, const KZMessage& message, const char* extension,
                         KZArray<KZAsset*>* assets);
