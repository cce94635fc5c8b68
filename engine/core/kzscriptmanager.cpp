/*
 * Ties a component to its script by function name, with CallScript as the only way in. PostCreate
 * first runs the script's own PostCreate and then fills mHandlers from the script's handler
 * tables. As CallScript leaves the results empty, no table is read and the map stays empty.
 */
#include "engine/core/kzscriptmanager.h"

#include "engine/assets/kzassetmanager.h"

KZScriptManager* gpScriptManager = nullptr;

bool CallScript(void* /*scriptObject*/, const char* /*function*/, const KZScriptValues& /*arguments*/,
                KZScriptValues* /*results*/) {
    return false;
}

u32 KZScriptManager::Initialize(const KZManagerInitParams* params) {
    const u32 result = KZManager::Initialize(params);
    StartLoad();
    return result;
}

KZScriptComponent::~KZScriptComponent() {
    if (mScriptAsset)
        gpAssetManager->ReleaseAsset(mScriptAsset->GetRadId());
}

void KZScriptComponent::PostCreate() {
    KZScriptValues results;
    if (mHasPostCreate)
        CallScript(mScriptObject, "PostCreate", {}, &results);

    // Without this, a value left by the first call could be taken for the number of tables.
    results.clear();
    CallScript(mScriptObject, "GetNumHandlers", {}, &results);
    const u32* numTables = results.empty() ? nullptr : std::get_if<u32>(&results[0]);
    for (u32 table = 0; numTables && table < *numTables; ++table) {
        // The script returns pairs of message type and function name.
        KZScriptValues handlers;
        CallScript(mScriptObject, "GetHandlerTable", {table}, &handlers);
        // A last value without a partner is skipped: five values give two pairs. If a message type
        // occurs twice, the later function name wins.
        for (u32 i = 0; i + 1 < handlers.size(); i += 2) {
            const u32* type = std::get_if<u32>(&handlers[i]);
            const KZString* function = std::get_if<KZString>(&handlers[i + 1]);
            if (type && function && *type < static_cast<u32>(MessageType::InvalidType))
                mHandlers[static_cast<MessageType>(*type)] = *function;
        }
    }
}

void KZScriptComponent::OnTime() {
    KZScriptValues results;
    if (mHasOnTime)
        CallScript(mScriptObject, "OnTime", {static_cast<u32>(GetOwnerHandle())}, &results);
}
