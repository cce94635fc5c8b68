#include "game/networking/towerbacklog.h"

#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/towers/tower.h"
#include "game/core/world/gamesession.h"
#include "game/core/world/gameworld.h"

namespace {

using enum MessageType;

constexpr f32 cLongestWait = 10.0f; // so that a decision that cannot be carried out does not block the others
constexpr u32 cMostEntries = 1000;  // more than a player could cause in that time

// Returns null if the message is not about a pad.
const KZVector3* GetBuildPosition(const KZMessage& message) {
    if (const auto* spawn = KZRead<TowerSpawn, TowerUpgrade>(&message))
        return &spawn->mBuildPos;
    if (const auto* sale = KZRead<TowerSell>(&message))
        return &sale->mBuildPos;
    const auto* selection = KZRead<BoostAuraSelect>(&message);
    return selection ? &selection->mBuildPos : nullptr;
}

bool IsPadReady(const KZMessage& message) {
    const GameWorld* world = GetSessionWorld();
    const BuildableBlock* pad = world ? world->FindBuildableBlockAt(*GetBuildPosition(message)) : nullptr;
    if (!pad)
        return false; // The boost tower below it may still be rising.
    const Tower* tower = pad->GetOccupantTower();
    return message.mType == TowerSpawn ? pad->CanBuild()
                                       : !pad->GetPendingOccupantTower() && !(tower && tower->IsRetracting());
}

} // namespace

bool TowerBacklog::Hold(const KZMessage& message) {
    if (!GetBuildPosition(message) || (mEntries.empty() && IsPadReady(message)))
        return false;
    if (mEntries.size() >= cMostEntries)
        return true;
    std::unique_ptr<KZMessageDataBase> copy(KZNewMessageData(message.mType));
    copy->CopyFrom(message.mData);
    static_cast<KZMessageData_PropagatedMessage*>(copy->GetNetworkData())->mPropagated = true;
    mEntries.push_back({message.mType, std::move(copy), GetMissionTime()});
    return true;
}

void TowerBacklog::Update() {
    while (!mEntries.empty()) {
        KZMessage message;
        message.mDestination = cSubscribers;
        message.mType = mEntries.front().mType;
        message.mData = mEntries.front().mData.get();
        if (!IsPadReady(message) && GetMissionTime() - mEntries.front().mMissionTime < cLongestWait)
            return;
        gpMessageManager->PostMessage(&message);
        mEntries.pop_front();
    }
}
