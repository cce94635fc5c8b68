#include "game/gameplaymode/towerrequests.h"

#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/paths/pathsystem.h"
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

} // namespace

bool TowerRequest::Spawn(const KZString& towerName, u16 level) const {
    if (mPad && mPad->GetAttachedBoostTower() && gTowerSystem->GetBoostTowerDescription(towerName))
        return false; // Boost towers do not stack.
    if (!mPad || !mPad->CanBuild() || !(mPad->mPlayerPermissions & mPlayerId) || !gPathSystem ||
        gPathSystem->IsPathBlocked(mPlayerId - 1))
        return false;
    KZPost<MessageType::RequestTowerSpawn>(mSender, cSubscribers,
                                           CreateTowerPayload(*this, towerName, level));
    return true;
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
