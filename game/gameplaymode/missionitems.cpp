#include "game/gameplaymode/missionitems.h"

#include "engine/networking/kzplayers.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/descriptions/itemdescription.h"
#include "game/core/descriptions/loadoutdescription.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/progress/itemsystem.h"
#include "game/core/towers/towersystem.h"
#include "game/core/world/gamesession.h"
#include "game/networking/chosenitems.h"

namespace {

void Warn(const char* text) {
    KZLogPrintf(KZLogCategory::GameplayMode, KZLogLevel::Warning, "%s", text);
}

void ActivateItems(const KZArray<KZString>& assetNames) {
    for (const KZString& name : assetNames) {
        if (const ItemDescription* item = gItemSystem->FindItemDescription(name))
            gItemSystem->SetItemActive(item->mId, true);
    }
}

// In a match, each player's items act only for their own towers.
void ActivateChosenItems(bool isMatch) {
    const u32 playerId = isMatch ? GetLocalPlayerId() : 0;
    for (const u32 id : gpGameMenus->GetSelectedLoadoutItems())
        gItemSystem->SetItemActive(id, true, playerId);
    for (const u32 id : isMatch ? GetRivalsItems() : KZArray<u32>())
        gItemSystem->SetItemActive(id, true, playerId == 1 ? 2 : 1);
}

} // namespace

void ActivateSelectedCommander() {
    if (gpCommandLineArgs->IsSpecified(KZOption::KioskMode))
        return;
    if (!gpGameMenus)
        return Warn("Tried to initialize commanders without a valid item system or valid tower system.");
    CommanderDescription* selected = gItemSystem->FindCommanderById(gpGameMenus->GetSelectedCommander());
    if (!selected)
        return;
    // This may come back here through ActiveCommandersChanged, so the old weapons are dropped afterwards.
    gItemSystem->SetCommanderActive(selected, true);
    gTowerSystem->DestroySpecialWeapons();
    KZArray<CommanderDescription*> commanders;
    gItemSystem->GetActiveCommanders(&commanders);
    for (const CommanderDescription* commander : commanders)
        gTowerSystem->CreateSpecialWeapon(commander->mSpecialWeapon);
}

void ActivateMissionItems(const MissionDescription* mission) {
    gItemSystem->DeactivateAllItems();
    gItemSystem->ClearActiveCommanders();
    ActivateSelectedCommander();

    if (gpGameMenus) {
        ActivateChosenItems(mission && mission->mMultiplayerMode == MultiplayerMode::TwoPlayers);
    } else {
        Warn("Tried to initialize the user's loadout items without a valid item system.");
    }

    if (mission)
        ActivateItems(mission->mItemAssets);
    else
        Warn("Tried to initialize mission items without a valid item system.");

    if (!gpGameMenus)
        Warn("Tried to initialize difficulty items without a valid item system or valid UI manager.");
    else if (const auto* difficulty =
                 gpGameMenus->FindDifficultyDescription(gpGameMenus->GetSelectedDifficulty()))
        ActivateItems(difficulty->mItemAssets);
}
