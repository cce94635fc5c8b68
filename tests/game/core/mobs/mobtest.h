#pragma once

#include "engine/messages/kztowerpayloads.h"
#include "tests/game/simulation.h"

#include <gmock/gmock.h>

// A test fails when it leaves errors or warnings in the log. One that expects some takes them out.
class MobTest : public testing::Test, public Simulation {
protected:
    ~MobTest() override { EXPECT_THAT(mComplaints, testing::IsEmpty()); }

    static const KZVector3& GetPosition(const KZGameObject3D* object) {
        return object->GetWorldPlacement().mPosition;
    }
    static MobDescription& Describe(const char* mobName) { return *gMobSystem->GetMobDescription(mobName); }
    static void Stack(const Mob* mob, const char* aura, f32 stacks, RuntimeHandle source) {
        SendAuraStackMessage(mob->GetHandle(), aura, stacks, source, nullptr, cNoHandle, true);
    }
    static void Kill(const Mob* mob) { Damage(mob, 1e9f); }

    // Makes the routes avoid a tile as they would with a tower on it, or use it again.
    static void SetBlocked(const KZVector3& tileCenter, bool isBlocked) {
        KZMessageData_PathSystemTowerData tower;
        tower.mTowerPos = tileCenter;
        if (isBlocked)
            KZPost<MessageType::PathUpdateTowerBuilt>(cNoHandle, cSubscribers, tower);
        else
            KZPost<MessageType::PathUpdateTowerSold>(cNoHandle, cSubscribers, tower);
    }

    // Returns a mob that has just taken its first core from the housing.
    Mob* SpawnThief(const char* mobName = "drifter") {
        Mob* mob = SpawnMob(mobName);
        EXPECT_TRUE(RunUntil([&] { return !mob->GetCarriedCores().empty(); }));
        return mob;
    }
};
