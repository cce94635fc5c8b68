#include "game/gameplaymode/towerrequests.h"

#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"

namespace {

template <class Payload>
Payload* CreatePayload(const TowerRequest& request) {
    auto* payload = KZCreate<Payload>();
    payload->mBuildPos = request.mPad->GetBuildPosition();
    payload->mPlayerId = request.mPlayerId;
    return payload;
}

KZMessageData_TowerSpawn* CreateTowerPayload(const TowerRequest& request, const KZString& towerName,
                                             u16 level) {
    auto* payload = CreatePayload<KZMessageData_TowerSpawn>(request);
    payload->mTowerName = towerName;
    payload->mLevel = static_cast<i16>(level);
    return payload;
}

// Whether a tower stands there to stay, or is about to.
bool IsTaken(const BuildableBlock& pad) {
    const Tower* tower = pad.GetOccupantTower();
    return pad.GetPendingOccupantTower() || (tower && !tower->IsRetracting());
}

} // namespace

const char* TowerRequest::Spawn(const KZString& towerName, u16 level) const {
    if (!mPad || !(mPad->mPlayerPermissions & mPlayerId))
        return "$HUD_NO_PAD";
    if (!mPad->CanBuild())
        return IsTaken(*mPad) ? "$HUD_PAD_TAKEN" : "$HUD_PAD_BUSY";
    if (mPad->GetAttachedBoostTower() && gTowerSystem->GetBoostTowerDescription(towerName))
        return "$HUD_PAD_BOOSTED";
    if (!gPathSystem || gPathSystem->IsPathBlocked(mPlayerId - 1))
        return "$HUD_WAY_BLOCKED";
    KZPost<MessageType::RequestTowerSpawn>(mSender, cSubscribers,
                                           CreateTowerPayload(*this, towerName, level));
    return nullptr;
}

void TowerRequest::Upgrade(const KZString& towerName, u16 level) const {
    if (mPad)
        KZPost<MessageType::RequestTowerUpgrade>(mSender, cSubscribers,
                                                 CreateTowerPayload(*this, towerName, level));
}

void TowerRequest::Sell(bool sellAll) const {
    if (!mPad)
        return;
    auto* payload = CreatePayload<KZMessageData_TowerSell>(*this);
    payload->mSellAll = sellAll;
    KZPost<MessageType::RequestTowerSell>(mSender, cSubscribers, payload);
}

void TowerRequest::SelectBoostAura(const KZString& auraName) const {
    if (!mPad || !mPad->GetAttachedBoostTower())
        return;
    auto* payload = CreatePayload<KZMessageData_BoostAuraSelect>(*this);
    payload->mAuraName = auraName;
    KZPost<MessageType::RequestBoostAuraSelect>(mSender, cSubscribers, payload);
}
