/*
 * Keeps the cheats as bits of one mask, each at the position of its enum value, except the frame
 * rate display, whose flag lives in the game manager.
 */
#include "engine/utilities/debug/kzcheatmanager.h"

#include "engine/core/kzgamemanager.h"

#include <algorithm>

KZCheatManager* gpCheatManager = nullptr;

u32 KZCheatManager::Initialize(const KZManagerInitParams* params) {
    const u32 typeHash = KZManager::Initialize(params);
    StartLoad();
    return typeHash;
}

bool KZCheatManager::IsCheatOn(KZCheat cheat) const {
    if (cheat == KZCheat::ShowFrameRate)
        return gpGameManager->mShowFrameRate; // the asset viewer shows it too
    return mCheats & 1u << static_cast<u32>(cheat);
}

// A value outside cCheats changes nothing, which matters because the debug channel casts the
// number it receives to KZCheat unchecked.
void KZCheatManager::ToggleCheat(KZCheat cheat) {
    if (cheat == KZCheat::ShowFrameRate)
        gpGameManager->mShowFrameRate = !gpGameManager->mShowFrameRate;
    else if (std::ranges::find(cCheats, cheat) != std::end(cCheats))
        mCheats ^= 1u << static_cast<u32>(cheat);
}
