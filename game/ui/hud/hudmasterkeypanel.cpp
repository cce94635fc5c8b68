#include "engine/core/kzstatsmanager.h"
#include "engine/networking/kzplayers.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/descriptions/loadoutdescription.h"
#include "game/core/descriptions/masterkeydescription.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/descriptions/specialweapondescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/mobs/mob.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/progress/itemsystem.h"
#include "game/core/towers/towersystem.h"
#include "game/core/weapons/specialweapon.h"
#include "game/core/world/gamesession.h"
#include "game/core/world/gameworld.h"
#include "game/ui/hud/hudtowerpanels.h"

#include <algorithm>

namespace {

i32 GetStat(u32 player, KZStat stat) {
    return static_cast<i32>(gpStatsManager->GetStatValue(player, stat));
}

i32 CountEscapedMobs(u32 player) {
    const auto numAlive = std::ranges::count_if(gMobSystem->GetMobs(), [=](const Mob* mob) {
        return mob && mob->mPlayerId == player && !mob->IsDead();
    });
    const u32 localPlayer = MapPlayerIdToLocal(player);
    return GetStat(localPlayer, KZStat::MobsNumSpawned) - static_cast<i32>(numAlive) -
           GetStat(localPlayer, KZStat::MobsNumDestroyed);
}

// A saved game brings its own weapon, whichever commander the player has selected since.
const CommanderDescription* FindCommanderWith(const SpecialWeaponDescription& weapon) {
    KZArray<CommanderDescription*> commanders;
    gItemSystem->GetCommanderDescriptions(&commanders);
    const auto owner = std::ranges::find_if(commanders, [&](const CommanderDescription* commander) {
        return gTowerSystem->GetSpecialWeaponDescription(commander->mSpecialWeapon) == &weapon;
    });
    return owner == commanders.end() ? nullptr : *owner;
}

} // namespace

void HudMasterKeyPanel::RegisterCallbacks(const KZSceneParams& params) {
    HudPurchasePanel::RegisterCallbacks(params);
    RegisterCallback("GetAllActionDetails", &HudMasterKeyPanel::GetAllActionDetails);
    RegisterCallback("GetGeneralDetails", &HudMasterKeyPanel::GetGeneralDetails);
    RegisterCallback("OnPressedActionActivate", &HudMasterKeyPanel::OnPressedActionActivate, {"eventIndex"});
}

KZFlashValue HudMasterKeyPanel::GetAllActionDetails() const {
    const MissionSystem* missionSystem = GetSessionMissionSystem();
    const MasterKeyDescription* masterKey =
        missionSystem ? missionSystem->GetMasterKeyDescription() : nullptr;
    if (!masterKey)
        return KZCreateFlashArray();
    u32 nextIndex = 0;
    return KZToFlashArray(
        masterKey->mMasterKeyEventDescriptions, [&](const MasterKeyEventDescription* action) {
            const u32 index = nextIndex++;
            if (!action)
                return KZFlashValue();
            return KZMakeFlashObject({{"name", action->mNameLocalized},
                                      {"cost", action->mCost},
                                      {"iconbefore", action->mBeforeIcon},
                                      {"iconafter", action->mAfterIcon},
                                      {"eventindex", static_cast<i32>(index)},
                                      {"alreadyactivated", missionSystem->IsMasterKeyEventActivated(index)}});
        });
}

KZFlashValue HudMasterKeyPanel::GetGeneralDetails() const {
    const MissionDescription* mission = gpGameSession ? gpGameSession->GetMissionDescription() : nullptr;
    if (!mission)
        return KZCreateFlashObject();
    i32 numPads = 0;
    i32 numFreePads = 0;
    if (const GameWorld* world = GetSessionWorld()) {
        for (const Block* block : world->GetBlocksOfType(BuildableBlock::ClassType())) {
            const auto* pad = static_cast<const BuildableBlock*>(block);
            if (!pad || pad->GetOccupantBoostTower()) // The pad on top of it counts.
                continue;
            ++numPads;
            numFreePads += !pad->GetOccupantTower();
        }
    }
    const SpecialWeapon* weapon = gTowerSystem->GetActiveSpecialWeapon();
    const SpecialWeaponDescription* strike = weapon ? weapon->GetDescription() : nullptr;
    const CommanderDescription* commander = strike ? FindCommanderWith(*strike) : nullptr;
    return KZMakeFlashObject(
        {{"missionname", mission->mNameStringTableId},
         {"numtowersbuilt", GetStat(1, KZStat::TowersBuilt)},
         {"numtowersupgraded", GetStat(1, KZStat::TowersUpgraded)},
         {"buildspacestotal", numPads},
         {"buildspacesavailable", numFreePads},
         {"aliensdestroyedtotal", GetStat(1, KZStat::MobsNumDestroyed)},
         {"aliensescapedtotal", CountEscapedMobs(GetInputPlayerId(GetPlayer()))},
         {"commandername", commander ? commander->mStringIdName : KZString("$NONE")},
         {"specialweaponname", strike ? strike->mNameStringTableId : KZString("$NONE")}});
}

void HudMasterKeyPanel::OnPressedActionActivate(i32 eventIndex) {
    if (MissionSystem* missionSystem = GetSessionMissionSystem())
        missionSystem->RequestMasterKeyEventActivation(static_cast<u32>(eventIndex),
                                                       GetInputPlayerId(GetPlayer()));
}
