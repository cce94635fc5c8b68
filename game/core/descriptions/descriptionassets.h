#pragma once

// Functions for finding and using the descriptions of game objects.

#include "engine/assets/kzassetreference.h"
#include "engine/assets/kzdataassets.h"
#include "engine/graphics/models/kzmodelinstancedescription.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzstringpair.h"

// Returns null for a null asset, for one that has not loaded yet, and for one that holds something else.
template <class T>
T* GetRecord(const KZAsset* asset) {
    const auto* data =
        asset && asset->HasData() ? dynamic_cast<const KZSerializedDataAsset*>(asset) : nullptr;
    return data ? dynamic_cast<T*>(data->GetObject()) : nullptr;
}

// Returns the file name of the asset that holds the record, or an empty name.
template <class Assets>
KZString FindAssetName(const Assets& assets, const KZSerializable* record) {
    for (const KZAsset* asset : assets) {
        if (record && GetRecord<KZSerializable>(asset) == record)
            return asset->GetFileName();
    }
    return "";
}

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

// Logs a model that is missing.
inline const KZModelInstanceDescription* RequireModelDescription(
    const KZString& name, KZAssetReference<KZSerializedDataAsset>* asset, KZLogCategory category) {
    const KZModelInstanceDescription* model = FindModelDescription(name, asset);
    if (!model)
        KZLogPrintf(category, KZLogLevel::Error, "Failed to load MID asset %s", name.GetUtf8Ptr());
    return model;
}

// Returns false, after a log line, for a null description and for an object that already has one. The object is
// named in the log.
inline bool CanTakeDescription(const KZSerializable* description, const KZSerializable* present,
                               KZLogCategory category, const char* object, const char* nullWarning) {
    if (!description)
        KZLogPrintf(category, KZLogLevel::Warning, "%s", nullWarning);
    else if (present)
        KZLogPrintf(category, KZLogLevel::Error, "%s has already been loaded.  Reloads not allowed.", object);
    return description && !present;
}

// Calls the function with each object event that the map gives for the name. Returns whether the map lists the name
// at all; an entry with an empty value silences it.
template <class Function>
bool ForEachMappedEvent(const KZArray<KZStringPair>& eventMap, std::string_view name, Function&& function) {
    bool isListed = false;
    for (const KZStringPair& entry : eventMap) {
        if (entry.mKey.GetView() != name)
            continue;
        isListed = true;
        if (!entry.mValue.IsEmpty())
            function(entry.mValue);
    }
    return isListed;
}
