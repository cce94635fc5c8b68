#pragma once

// Functions that mobs and power cores share for loading and using their descriptions.

#include "engine/assets/kzassetreference.h"
#include "engine/assets/kzdataassets.h"
#include "engine/graphics/models/kzmodelinstancedescription.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzstringpair.h"

// The record of a loaded asset, or null after a warning that calls the expected record by the given name.
template <class Description>
Description* TakeDescription(KZAsset* asset, KZLogCategory category, const char* kind) {
    if (!asset)
        return nullptr;
    const auto* data = dynamic_cast<KZSerializedDataAsset*>(asset);
    auto* description = data ? dynamic_cast<Description*>(data->GetObject()) : nullptr;
    if (!data)
        KZLogPrintf(category, KZLogLevel::Warning, "Failed to serialize asset \"%s\"",
                    asset->GetFileName().GetUtf8Ptr());
    else if (!description)
        KZLogPrintf(category, KZLogLevel::Warning, "Failed serialize asset as a %s description \"%s\"", kind,
                    asset->GetFileName().GetUtf8Ptr());
    return description;
}

// Makes the reference hold the loaded model of that name. Returns null when there is none.
inline const KZModelInstanceDescription* FindModelDescription(
    const KZString& name, KZAssetReference<KZSerializedDataAsset>* asset) {
    asset->Find(name);
    return *asset ? dynamic_cast<KZModelInstanceDescription*>(asset->Get()->GetObject()) : nullptr;
}

// Calls the function with every name that an event is mapped to. An empty name silences the event. Returns
// false when the map does not mention the event.
template <class Function>
bool ForEachMappedEvent(const KZArray<KZStringPair>& eventMap, const KZString& event,
                        const Function& function) {
    bool isMapped = false;
    for (const KZStringPair& entry : eventMap) {
        if (entry.mKey != event)
            continue;
        isMapped = true;
        if (!entry.mValue.IsEmpty())
            function(entry.mValue);
    }
    return isMapped;
}
