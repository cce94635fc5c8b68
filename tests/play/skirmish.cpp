/*
 * Stirs up a running mission around one player's power core housing, and afterwards clears it. The
 * first script ranks the build pads by their distance from that housing, plays the player's
 * actions through TryAction and posts mob spawns as messages; the second posts a special weapon
 * request and lethal damage. Both are coroutines that wait some frames for the game to work off
 * what was asked, so the caller has to keep the game running until they end.
 */
#include "tests/play/skirmish.h"

#include "engine/core/kzstatsmanager.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/networking/kzplayers.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/world/gamesession.h"
#include "game/core/world/gameworld.h"
#include "tests/play/planplayer.h"

#include <algorithm>

namespace {

using Kind = PlanAction::Kind;

constexpr u32 cFramesToSettle = 120;

// The role is a pointer to a bool member, so one loop serves entries and exits. On equal distances
// the earlier spawn wins. The world must have at least one block with the role.
KZString FindSpawnName(bool SpawnBlock::*role, const KZVector3& near) {
    const SpawnBlock* best = nullptr;
    for (const SpawnBlock* spawn : GetSessionWorld()->mSpawnBlocks) {
        if (spawn->*role &&
            (!best || (spawn->GetPosition() - near).Length() < (best->GetPosition() - near).Length()))
            best = spawn;
    }
    return best->GetName();
}

void SpawnMob(const char* name, const KZVector3& position, f32 healthScale) {
    KZMessageData_MobSpawn spawn;
    spawn.mMobName = name;
    spawn.mHealthScale = healthScale;
    spawn.mEntrySpawnName = FindSpawnName(&SpawnBlock::mIsEntry, position);
    spawn.mExitSpawnName = FindSpawnName(&SpawnBlock::mIsExit, position);
    spawn.mUseSpawnPos = true;
    spawn.mSpawnPos = position;
    KZPost<MessageType::MobSpawn>(cNoHandle, cSubscribers, spawn);
}

} // namespace

GameScript StartSkirmish(u32 playerId) {
    KZArray<KZSafePtr<PowerCoreHousingBlock>> housings;
    GetSessionWorld()->GetPowerCoreHousings(&housings);
    // Player ids count from 1 and housings from 0.
    const KZVector3 center = housings.at(playerId - 1)->GetPosition();
    KZArray<KZVector3> pads;
    for (const BuildableBlock* pad : GetSessionWorld()->mBuildableBlocks)
        pads.push_back(pad->GetBuildPosition());
    // From here on a pad's index is its rank: pad 0 is the nearest to the housing.
    std::ranges::sort(pads, {}, [&](const KZVector3& pad) { return (pad - center).Length(); });
    const auto act = [&](Kind kind, u32 pad, const char* name = "") {
        TryAction({.mKind = kind,
                   .mPlayerId = playerId,
                   .mPlace = {pads.at(pad).x, pads.at(pad).y},
                   .mName = name});
    };

    gpStatsManager->SetStatValue(playerId, KZStat::Resources, 10000.0f);
    u32 pad = 0;
    // The towers take pads 0 to 5, so the level needs six pads, and the sale below hits the second
    // gun.
    for (const char* tower : {"boost", "gun", "cannon", "inferno", "laser", "gun"})
        act(Kind::Build, pad++, tower);
    co_await Frames(cFramesToSettle);
    act(Kind::Build, 0, "gun");
    act(Kind::Upgrade, 1);
    act(Kind::Sell, 5);
    for (const char* mob : {"drifter", "warden", "brute", "mender"})
        SpawnMob(mob, center, 10.0f);
    // A hundredth of the usual health lets this one die early, while the others last.
    SpawnMob("skitter", center, 0.01f);
    co_await Frames(cFramesToSettle);
    act(Kind::BoostAura, 0, "Auras/lookout.aura");
    act(Kind::MasterKey, 0);
    co_await Frames(10);
}

GameScript FinishSkirmish(u32 playerId) {
    auto* shot = KZCreate<KZMessageData_FireSpecialWeapon>();
    shot->mPlayerId = playerId;
    shot->mSpecialName = "SpecialWeapon";
    KZPost<MessageType::RequestFireSpecialWeapon>(cNoHandle, cSubscribers, shot);
    // The loop runs over a copy of the list, because handling a message may change the original. A
    // mob that is gone by its turn reads as null.
    for (const Mob* mob : KZArray<KZSafePtr<Mob>>(gMobSystem->GetMobs())) {
        if (!mob || !IsAuthority())
            continue;
        auto* hit = KZCreate<KZMessageData_MobDamaged>();
        hit->mHandle = mob->GetHandle();
        hit->mDamage = 1e6f;
        hit->mPlayerId = playerId;
        KZPost<MessageType::ApplyDamage>(cNoHandle, mob->GetHandle(), hit);
    }
    co_await Frames(cFramesToSettle);
}
