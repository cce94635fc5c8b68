#include "game/networking/peermessages.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/mobs/mob.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/powercores/powercore.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "game/core/weapons/specialweapon.h"
#include "game/core/world/gamesession.h"
#include "game/core/world/gameworld.h"
#include "game/ui/hud/hudtowerpanels.h"

#include <algorithm>

namespace {

using enum MessageType;

template <class T>
const T* Find(RuntimeHandle handle) {
    return dynamic_cast<const T*>(gpObjectManager->GetObjectByHandle(handle));
}

// The second preview is free, because only two players at one machine use it.
bool WouldBlockPath(const BuildableBlock& pad) {
    constexpr u32 cSlot = 1;
    gPathSystem->SetPreviewBlock(pad.GetHandle(), cSlot);
    const bool isBlocked = gPathSystem->IsPathBlocked(cSlot);
    gPathSystem->SetPreviewBlock(cNoHandle, cSlot);
    return isBlocked;
}

bool IsNewTowerOffered(const KZMessageData_TowerSpawn& request, const BuildableBlock& pad,
                       const MissionSystem& mission) {
    const bool isBoostOnBoost =
        pad.GetAttachedBoostTower() && gTowerSystem->GetBoostTowerDescription(request.mTowerName);
    return request.mLevel == 0 && mission.IsTowerAvailable(request.mTowerName) && !isBoostOnBoost &&
           pad.CanBuild() && !WouldBlockPath(pad);
}

bool IsUpgradeOffered(const KZMessageData_TowerSpawn& request, const BuildableBlock& pad,
                      const MissionSystem& mission) {
    const Tower* tower = pad.GetOccupantTower();
    const TowerDescription* current = tower ? tower->GetTowerDescription() : nullptr;
    const MissionDescription* rules = mission.GetMissionDescription();
    return current && request.mTowerName == current->mTowerTypeName &&
           std::cmp_equal(request.mLevel, current->mUpgrade + 1) &&
           (!rules || current->mUpgrade < rules->mMaxTowerUpgradeAllowed);
}

} // namespace

bool IsOfferedToClient(const KZMessage& message) {
    const MissionSystem* mission = GetSessionMissionSystem();
    if (message.mType == RequestTowerSell)
        return mission && IsSellingAllowed(*mission);
    if (message.mType == RequestFireSpecialWeapon) {
        const SpecialWeapon* weapon = gTowerSystem->GetActiveSpecialWeapon();
        return !weapon || weapon->CanBeCharged();
    }
    const auto* request = KZRead<RequestTowerSpawn, RequestTowerUpgrade>(&message);
    if (!request)
        return true;
    const GameWorld* world = GetSessionWorld();
    const BuildableBlock* pad = world ? world->FindBuildableBlockAt(request->mBuildPos) : nullptr;
    if (!pad || !mission)
        return false;
    return message.mType == RequestTowerSpawn ? IsNewTowerOffered(*request, *pad, *mission)
                                              : IsUpgradeOffered(*request, *pad, *mission);
}

bool IsNews(const KZMessage& message) {
    if (const KZMessageData_MobDied* died = KZRead<MobDied>(&message)) {
        const Mob* mob = Find<Mob>(died->mHandle);
        return mob && !mob->IsDead();
    }
    if (const KZMessageData_CoreCapture* capture = KZRead<MobCapturedPowerCore>(&message)) {
        const Mob* mob = Find<Mob>(capture->mHandle);
        const PowerCore* core = Find<PowerCore>(capture->mCoreHandle);
        return mob && core && std::ranges::none_of(mob->GetCarriedCores(), [&](const PowerCore* carried) {
                   return carried == core;
               });
    }
    if (const KZMessageData_PropagatedMessage* exited = KZRead<PowerCoreExited>(&message)) {
        const PowerCore* core = Find<PowerCore>(exited->mHandle);
        return core && core->GetState() != PowerCoreState::Inactive;
    }
    return true;
}
