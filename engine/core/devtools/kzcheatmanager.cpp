#include "engine/core/devtools/kzcheatmanager.h"

#include "engine/core/devtools/kzdebugmenu.h"
#include "engine/core/devtools/kzmemoryprofiler.h"
#include "engine/core/kzgamemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/utilities/debug/kzjobprofiler.h"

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

void KZCheatManager::ToggleCheat(KZCheat cheat) {
    if (cheat == KZCheat::ShowFrameRate)
        gpGameManager->mShowFrameRate = !gpGameManager->mShowFrameRate;
    else if (std::ranges::find(cCheats, cheat) != std::end(cCheats))
        mCheats ^= 1u << static_cast<u32>(cheat);
}

void KZCheatManager::Update(f32 /*deltaTime*/) {
    KZDebugPrimitiveDrawable* screen =
        gpGameManager->mShowFrameRate ? gpGraphicsManager->GetDebugScreenDrawable() : nullptr;
    if (screen)
        screen->AddScreenText({0.65f, -0.9f}, 0.05f, gpGameManager->GetFrameRateText(), KZColor::cWhite);

    const auto isAsked = [](KZBindingId id) { return gpInputBindingTable->WasPressed(id); };
    if (isAsked(KZBindingId::ToggleThreadProfiler))
        gpJobProfiler->Show(!gpJobProfiler->IsShown());
    if (isAsked(KZBindingId::DisplayDebugHUD))
        gpMemoryProfiler->Show(!gpMemoryProfiler->IsShown());
    if (isAsked(KZBindingId::DebugMenuToggle))
        gpDebugMenu->SetOpen(!gpDebugMenu->IsOpen());
    if (!gpDebugMenu->IsOpen())
        return;
    if (isAsked(KZBindingId::DebugMenuUp))
        gpDebugMenu->MoveSelection(-1);
    if (isAsked(KZBindingId::DebugMenuDown))
        gpDebugMenu->MoveSelection(1);
    if (isAsked(KZBindingId::DebugMenuSelect))
        gpDebugMenu->ToggleSelectedCheat();
    gpDebugMenu->Draw();
}
