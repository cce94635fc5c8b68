/*
 * Checks the type of the global settings before the cast, and falls back to one shared,
 * default-built record that is never changed.
 */
#include "game/core/descriptions/gamesettings.h"

#include "engine/core/kzglobalsettings.h"

const GameSettings& GetGameSettings() {
    const KZGlobalSettings* global = gGlobalSettings;
    const KZSerializable* settings = global ? global->GetGameSettings() : nullptr;
    if (settings && settings->IsA(GameSettings::cTypeHash))
        return *static_cast<const GameSettings*>(settings);
    static const GameSettings defaults;
    return defaults;
}
