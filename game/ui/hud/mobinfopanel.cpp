#include "game/ui/hud/mobinfopanel.h"

#include "game/core/descriptions/mobdescription.h"
#include "game/core/mobs/mob.h"

void MobInfoPanel::SetMob(Mob* mob) {
    mMob = mob;
    Update(true);
}

void MobInfoPanel::RegisterCallbacks(const KZSceneParams& params) {
    PlayerPanel::RegisterCallbacks(params);
    RegisterCallback("GetMobDetails", &MobInfoPanel::GetMobDetails);
    Update(true);
}

KZFlashValue MobInfoPanel::GetMobDetails() const {
    const Mob* mob = mMob && mMob->GetDescription() ? mMob.Get() : nullptr;
    const MobDescription none;
    const MobDescription& description = mob ? *mob->GetDescription() : none;
    return KZMakeFlashObject({{"state", KZString(!mob            ? "invalid"
                                                 : mob->IsDead() ? "dead"
                                                                 : "alive")},
                              {"id", description.mMobName},
                              {"name", description.mNameStringTableId},
                              {"desc", description.mDescriptionStringTableId},
                              {"reconicon", description.mReconIconAssetName},
                              {"largeicon", description.mMobInfoIconAssetName},
                              {"health", mob ? mob->GetBaseHealth() : 0.0f},
                              {"maxhealth", mob ? mob->GetMaximumHealth() : 0.0f},
                              {"shield", mob ? mob->GetShieldTotal() : 0.0f},
                              {"numcores", mob ? static_cast<i32>(mob->GetCarriedCores().size()) : 0},
                              {"maxcores", static_cast<i32>(description.mCoreCapacity)},
                              {"timetoexit", mob ? mob->GetTargetPriorityInfo().mTimeToExit : 0.0f}});
}
