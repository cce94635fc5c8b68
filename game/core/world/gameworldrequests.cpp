// The players' tower requests. The authority checks a request, charges or refunds it, and posts a broadcast. Every
// machine, the authority included, then applies the broadcast to its own world.

#include "game/core/world/gameworld.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/core/kzstatsmanager.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/networking/kzplayers.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/towers/boosttower.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "game/core/weapons/specialweapon.h"
#include "game/core/world/towerprices.h"

namespace {

constexpr u32 cClientPlayerId = 2;

void Warn(const char* text) {
    KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Warning, "%s", text);
}

void WarnAboutTower(const char* text, const KZMessageData_TowerSpawn& tower) {
    KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Warning, "%s; tower name = %s, tower level = %d",
                text, tower.mTowerName.GetUtf8Ptr(), tower.mLevel);
}

void WarnAboutPlayer(const char* text, u32 playerId) {
    KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Warning, "%s; player = %u", text, playerId);
}

bool HasPayload(const void* payload, const char* complaint) {
    if (!payload)
        KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Error, "%s", complaint);
    return payload != nullptr;
}

// A request names its player, but a client may only speak for itself.
bool IsFromPlayer(const KZMessage& message, u32 playerId) {
    const bool isFromClient = message.mData->mDeliveryFlags & cNetMessageFlagMask_ServerLocalOnly;
    if (isFromClient ? playerId == cClientPlayerId : playerId == 1 || playerId == 2)
        return true;
    WarnAboutPlayer("Request made in the name of another player", playerId);
    return false;
}

// Takes the price from the player's resources. Returns false when they do not suffice.
bool Charge(u32 playerId, f32 price) {
    const u32 player = MapPlayerIdToLocal(playerId);
    if (price < 0.0f || gpStatsManager->GetStatValue(player, KZStat::Resources) < price)
        return false;
    gpStatsManager->DecrementStatValue(player, KZStat::Resources, price);
    return true;
}

// A tower that cannot be created must not cost anything.
bool ChargeForTower(const KZMessageData_TowerSpawn& request, f32 price) {
    if (gTowerSystem->CanCreateTower(request.mTowerName, static_cast<u16>(request.mLevel)))
        return Charge(request.mPlayerId, price);
    WarnAboutTower("Tower request refused, because the tower cannot be created", request);
    return false;
}

// Returns -1 for an aura that the tower does not offer. Of two entries with one name, the later counts.
f32 GetAuraPrice(const BoostTower& boostTower, const KZString& auraName) {
    f32 price = -1.0f;
    for (const BoostAuraReference* aura : boostTower.GetBoostTowerDescription()->mBoostAuras) {
        if (aura && aura->mAura == auraName)
            price = aura->mCost;
    }
    return price;
}

KZMessageData_TowerSpawn* CopyRequest(const KZMessageData_TowerSpawn& request) {
    auto* broadcast = KZCreate<KZMessageData_TowerSpawn>();
    broadcast->mBuildPos = request.mBuildPos;
    broadcast->mLevel = request.mLevel;
    broadcast->mPlayerId = request.mPlayerId;
    broadcast->mTowerName = request.mTowerName;
    return broadcast;
}

bool IsEmpty(const BuildableBlock& pad) {
    return !pad.GetOccupantTower() && !pad.GetOccupantBoostTower();
}

BuildableBlock* FindFreePad(const GameWorld& world, const KZMessageData_TowerSpawn& tower) {
    BuildableBlock* pad = world.FindBuildableBlockAt(tower.mBuildPos);
    if (pad && pad->CanBuild())
        return pad;
    WarnAboutTower(pad ? "Tower spawn attempted on block that is occupied"
                       : "Tower spawn attempted with an invalid buildable block",
                   tower);
    return nullptr;
}

// The top pad of a boost tower that carries a tower.
BuildableBlock* FindBoostedPad(const GameWorld& world, const KZMessageData_BoostAuraSelect& selection) {
    BuildableBlock* pad = world.FindBuildableBlockAt(selection.mBuildPos);
    const char* fault = !pad                            ? "No buildable block found at location."
                        : !pad->GetAttachedBoostTower() ? "Not a valid boost buildable block."
                        : !pad->GetOccupantTower()      ? "No tower on boost block."
                                                        : nullptr;
    if (fault)
        KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Warning,
                    "HandleRequestBoostAuraSelect() Error: %s", fault);
    if (selection.mAuraName == "")
        Warn("HandleRequestBoostAuraSelect() Warning: Aura name is empty.");
    return fault ? nullptr : pad;
}

// Whether the player may sell what stands on the pad.
bool CheckSale(const BuildableBlock& pad, const KZMessageData_TowerSell& request) {
    if (const Tower* tower = pad.GetOccupantTower()) {
        if (tower->mPlayerId != request.mPlayerId) {
            WarnAboutPlayer("Tower sell attempted on tower not owned by player", request.mPlayerId);
            return false;
        }
        return !tower->IsRetracting();
    }
    if (const BoostTower* boostTower = pad.GetOccupantBoostTower()) {
        if (boostTower->mPlayerId != request.mPlayerId) {
            WarnAboutPlayer("Tower sell attempted on a single boost tower not owned by player",
                            request.mPlayerId);
            return false;
        }
        const BuildableBlock* top = boostTower->GetBoostBlock();
        return !boostTower->IsRetracting() && top && IsEmpty(*top) && !top->GetPendingOccupantTower();
    }
    return true;
}

} // namespace

// Requests, on the authority.

void GameWorld::HandleRequestTowerSpawn(KZMessage* message) {
    const auto* request = KZRead<MessageType::RequestTowerSpawn>(message);
    if (!HasPayload(request, "Failed to cast tower spawn request message") ||
        !IsFromPlayer(*message, request->mPlayerId))
        return;
    const BuildableBlock* pad = FindFreePad(*this, *request);
    if (!pad)
        return;
    if (!(static_cast<u32>(pad->mPlayerPermissions) & request->mPlayerId))
        return WarnAboutPlayer("Tower spawn attempted on block not owned by player", request->mPlayerId);

    const auto* tower =
        gTowerSystem->GetTowerDescription(request->mTowerName, static_cast<u16>(request->mLevel));
    const auto* boostTower = gTowerSystem->GetBoostTowerDescription(request->mTowerName);
    if (boostTower && pad->GetAttachedBoostTower())
        return WarnAboutTower("Tower spawn attempted of a boost tower on another", *request);
    if ((tower || boostTower) && ChargeForTower(*request, tower ? GetTotalPrice(tower) : boostTower->mCost))
        KZPost<MessageType::TowerSpawn>(GetHandle(), cSubscribers, CopyRequest(*request));
}

void GameWorld::HandleRequestTowerUpgrade(KZMessage* message) {
    const auto* request = KZRead<MessageType::RequestTowerUpgrade>(message);
    if (!request || !IsFromPlayer(*message, request->mPlayerId))
        return;
    const BuildableBlock* pad = FindBuildableBlockAt(request->mBuildPos);
    if (!pad)
        return WarnAboutTower("Tower upgrade attempted on a tower rooted to an invalid buildable block",
                              *request);
    if (IsEmpty(*pad))
        return WarnAboutTower("Tower upgrade attempted on block that is empty", *request);
    const Tower* tower = pad->GetOccupantTower();
    if (!tower)
        return WarnAboutTower("Tower upgrade attempted on an invalid tower", *request);
    if (tower->mPlayerId != request->mPlayerId)
        return WarnAboutPlayer("Tower upgrade attempted on tower not owned by player", request->mPlayerId);

    // A repeated request may arrive while the tower retracts, or when its successor stands already.
    const auto* next =
        gTowerSystem->GetTowerDescription(request->mTowerName, static_cast<u16>(request->mLevel));
    if (!next || next == tower->GetTowerDescription() || tower->IsRetracting())
        return;
    // A request that skips levels pays for them too, or selling the tower would make a profit.
    if (ChargeForTower(*request, std::max(next->mCost,
                                          GetTotalPrice(next) - GetTotalPrice(tower->GetTowerDescription()))))
        KZPost<MessageType::TowerUpgrade>(GetHandle(), cSubscribers, CopyRequest(*request));
}

void GameWorld::HandleRequestTowerSell(KZMessage* message) {
    const auto* request = KZRead<MessageType::RequestTowerSell>(message);
    if (!request || !IsFromPlayer(*message, request->mPlayerId))
        return;
    const BuildableBlock* pad = FindBuildableBlockAt(request->mBuildPos);
    if (pad && !CheckSale(*pad, *request))
        return;
    if (const f32 refund = pad ? GetRefund(*pad, request->mSellAll) : 0.0f; refund > 0.0f)
        gpStatsManager->IncrementStatValue(MapPlayerIdToLocal(request->mPlayerId), KZStat::Resources, refund);

    auto* broadcast = KZCreate<KZMessageData_TowerSell>();
    broadcast->mBuildPos = request->mBuildPos;
    broadcast->mSellAll = request->mSellAll;
    KZPost<MessageType::TowerSell>(GetHandle(), cSubscribers, broadcast);
}

void GameWorld::HandleRequestFireSpecialWeapon(KZMessage* message) {
    const auto* request = KZRead<MessageType::RequestFireSpecialWeapon>(message);
    if (!HasPayload(request, "Failed to cast fire special request message") ||
        !IsFromPlayer(*message, request->mPlayerId))
        return;
    const SpecialWeapon* weapon = gTowerSystem->GetActiveSpecialWeapon();
    if (weapon && !weapon->CanFire())
        return;
    auto* broadcast = KZCreate<KZMessageData_FireSpecialWeapon>();
    broadcast->mPlayerId = request->mPlayerId;
    broadcast->mSpecialName = request->mSpecialName;
    broadcast->mTargetPos = request->mTargetPos;
    KZPost<MessageType::FireSpecialWeapon>(GetHandle(), cSubscribers, broadcast);
}

void GameWorld::HandleRequestBoostAuraSelect(KZMessage* message) {
    const auto* request = KZRead<MessageType::RequestBoostAuraSelect>(message);
    if (!HasPayload(request, "Failed to cast boost aura selection request message.") ||
        !IsFromPlayer(*message, request->mPlayerId))
        return;
    const BuildableBlock* pad = FindBoostedPad(*this, *request);
    if (!pad)
        return;
    if (pad->GetOccupantTower()->mPlayerId != request->mPlayerId)
        return WarnAboutPlayer("Aura select requested for a boost tower not owned by player",
                               request->mPlayerId);

    const BoostTower& boostTower = *pad->GetAttachedBoostTower();
    const f32 price = GetAuraPrice(boostTower, request->mAuraName);
    if (price <= 0.0f || boostTower.GetBoostAuraName() == request->mAuraName ||
        !Charge(request->mPlayerId, price))
        return;
    auto* broadcast = KZCreate<KZMessageData_BoostAuraSelect>();
    broadcast->mBuildPos = request->mBuildPos;
    broadcast->mPlayerId = request->mPlayerId;
    broadcast->mAuraName = request->mAuraName;
    KZPost<MessageType::BoostAuraSelect>(GetHandle(), cSubscribers, broadcast);
}

// Broadcasts, on every machine.

void GameWorld::HandleTowerSpawn(KZMessage* message) {
    const auto* spawn = KZRead<MessageType::TowerSpawn>(message);
    BuildableBlock* pad =
        HasPayload(spawn, "Failed to cast tower spawn message") ? FindFreePad(*this, *spawn) : nullptr;
    if (!pad)
        return;
    const char* name = spawn->mTowerName.GetUtf8Ptr();
    BoostTower* boostTower = nullptr;
    if (!gTowerSystem->PlaceTowerOnBlock(spawn->mTowerName, static_cast<u16>(spawn->mLevel), spawn->mPlayerId,
                                         pad, nullptr, &boostTower)) {
        KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Warning,
                    "Failed to create tower for spawning; towerName: %s, tower level: %d", name,
                    spawn->mLevel);
        return;
    }
    if (BuildableBlock* topPad = boostTower ? boostTower->GetBoostBlock() : nullptr) {
        PlaceBlock(topPad, BlockChangeMode::Insert);
        topPad->mPlayerPermissions = static_cast<i32>(spawn->mPlayerId);
    }
    mDirty = true;
    KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Verbose,
                "Spawned tower ( %s, %d ) at buildable block.", name, spawn->mLevel);

    KZMessageData_PathSystemTowerData built;
    built.mTowerPos = pad->GetBuildPosition();
    built.mIsBoost = boostTower != nullptr;
    KZPost<MessageType::PathUpdateTowerBuilt>(GetHandle(), cSubscribers, built);
}

void GameWorld::HandleTowerUpgrade(KZMessage* message) {
    const auto* upgrade = KZRead<MessageType::TowerUpgrade>(message);
    if (!upgrade)
        return;
    BuildableBlock* pad = FindBuildableBlockAt(upgrade->mBuildPos);
    if (!pad)
        WarnAboutTower("Tower upgrade attempted with an invalid buildable block", *upgrade);
    else if (IsEmpty(*pad))
        WarnAboutTower("Tower upgrade attempted on block that is empty", *upgrade);
    else if (!gTowerSystem->UpgradeTower(upgrade->mTowerName, static_cast<u16>(upgrade->mLevel), pad))
        KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Warning,
                    "Failed to create tower for upgrade; towerName: %s, tower level: %d",
                    upgrade->mTowerName.GetUtf8Ptr(), upgrade->mLevel);
}

void GameWorld::HandleTowerSell(KZMessage* message) {
    const auto* sale = KZRead<MessageType::TowerSell>(message);
    if (!sale)
        return;
    BuildableBlock* pad = FindBuildableBlockAt(sale->mBuildPos);
    if (!pad)
        Warn("Tower sell attempted with an invalid buildable block.");
    else if (IsEmpty(*pad))
        Warn("Tower sell attempted on block that is empty.");
    else if (!gTowerSystem->SellTower(pad, sale->mSellAll))
        Warn("Failed to sell tower.");
}

void GameWorld::HandleBoostAuraSelect(KZMessage* message) {
    const auto* selection = KZRead<MessageType::BoostAuraSelect>(message);
    if (!HasPayload(selection, "Failed to cast boost aura selection request message."))
        return;
    if (const BuildableBlock* pad = FindBoostedPad(*this, *selection))
        pad->GetAttachedBoostTower()->ApplyBoostAura(selection->mAuraName);
}
