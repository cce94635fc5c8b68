#include "tests/game/core/towers/towertest.h"

namespace {

class Projectiles : public TowerTest {
protected:
    // As in the game, fast forward takes several parts in each step.
    void FixedUpdate(f32 deltaTime) override {
        for (f32 part = 0; part < gTimeScale; ++part)
            TowerTest::FixedUpdate(deltaTime / gTimeScale);
    }
    Projectile* RunUntilLaunch() {
        EXPECT_TRUE(RunUntil([] { return CountInFlight() > 0; }, 20));
        return *std::ranges::find_if(gTowerSystem->GetProjectiles(),
                                     [](const Projectile* shot) { return shot && shot->IsInFlight(); });
    }
};

TEST_F(Projectiles, EachFlightEndsCloseToAWalkingTarget) {
    const struct {
        const char* mType;
        f32 mMinTime, mMaxTime, mMinApex, mMaxMiss;
    } cases[] = {
        {"cannon", 0.3f, 0.5f, 35, 20}, {"meteor", 0.9f, 1.35f, 150, 45}, {"missile", 0.3f, 1.5f, 60, 25}};
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.mType);
        const Mob* mob = SpawnMob("parasol", 1000);
        Deploy(expected.mType);
        Projectile* shot = RunUntilLaunch();
        const f32 start = GetMissionTime();
        f32 apex = 0;
        RunUntil([&] {
            apex = std::max(apex, GetPosition(shot).z);
            const KZVector3 nose = -shot->GetWorldPlacement().mForward;
            EXPECT_GT(nose.Dot(shot->GetVelocity().GetNormalized()), 0.99f);
            EXPECT_EQ(DamageTo(mob) > 0, shot->HasDetonated());
            return shot->HasDetonated();
        });
        EXPECT_THAT(GetMissionTime() - start,
                    testing::AllOf(testing::Gt(expected.mMinTime), testing::Lt(expected.mMaxTime)));
        EXPECT_GT(apex, expected.mMinApex);
        EXPECT_LT(std::sqrt(GetSquaredDistance(shot, mob)), expected.mMaxMiss);
        Clear();
    }
}

TEST_F(Projectiles, ShotsAreSeenToFlyEvenly) {
    mFrameTime = 1 / 60.0f;
    for (const char* type : {"cannon", "meteor", "missile"}) {
        for (const f32 timeScale : {1.0f, 3.0f}) {
            SCOPED_TRACE(testing::Message() << type << " at speed " << timeScale);
            gTimeScale = timeScale;
            Deploy(type);
            DummyFor(type);
            Projectile* shot = RunUntilLaunch();
            KZVector3 last = GetSeenPlacement(shot).mPosition;
            f32 lastWay = 0;
            u32 numFrames = 0;
            RunUntil([&] {
                const KZVector3 position = GetSeenPlacement(shot).mPosition;
                const f32 way = (std::exchange(last, position) - position).Length();
                if (++numFrames > 3 && shot->IsInFlight()) {
                    EXPECT_NEAR(way / lastWay, 1, 0.3f) << numFrames;
                }
                lastWay = way;
                return !shot->IsInFlight();
            });
            EXPECT_GT(numFrames, 4u);
            Clear();
        }
    }
    gTimeScale = 1;
}

TEST_F(Projectiles, AShotThatIsFiredAgainIsSeenToStartAtItsTower) {
    gTimeScale = 3;
    mFrameTime = 1 / 144.0f;
    WeaponOf<ConcussionControllerDescription>("concussion").mProjectileFirePeriod = 0.03f;
    const Tower* tower = Deploy("concussion");
    Dummy(0, 80);
    std::set<Projectile*> inFlight;
    u32 numLaunches = 0;
    const auto watch = [&] {
        for (Projectile* shot : gTowerSystem->GetProjectiles()) {
            if (!shot || !shot->IsInFlight()) {
                inFlight.erase(shot);
            } else if (inFlight.insert(shot).second) {
                ++numLaunches;
                EXPECT_LT((GetSeenPlacement(shot).mPosition - tower->GetFirePointPosition()).Length(), 20);
            }
        }
        return false;
    };
    RunUntil(watch, 4);
    EXPECT_GT(numLaunches, 100u);
    gTimeScale = 1;
}

// A modder may change the range while the game runs.
TEST_F(Projectiles, AShotThatIsFiredAgainFliesByTheNewRange) {
    ProjectileDescription& shell = *gTowerSystem->GetProjectileDescription("shell");
    shell.mMinFlightTime = 0.1f;
    shell.mMaxFlightTime = 2;
    TowerControllerDescription& weapon = WeaponOf("cannon");
    weapon.mWeaponFirePeriod = 4; // Each shot lands before the next.
    weapon.mMinimumRange = 0;
    Dummy(0, 100);
    Deploy("cannon");
    const auto measureFlight = [&](f32 range) {
        weapon.mMaximumRange = range;
        const Projectile* shot = RunUntilLaunch();
        const f32 start = GetMissionTime();
        RunUntil([&] { return !shot->IsInFlight(); });
        return GetMissionTime() - start;
    };
    const f32 before = measureFlight(100);
    EXPECT_LT(measureFlight(1000), 0.5f * before);
    EXPECT_EQ(gTowerSystem->GetProjectiles().size(), 1u);
}

TEST_F(Projectiles, AFreeFlightFallsAroundTheTowerAndHurtsNobody) {
    WeaponOf("concussion").mWeaponDamage = 0;
    gTowerSystem->GetProjectileDescription("grenade")->mDamageRange = 500;
    const Tower* tower = Deploy("concussion");
    const Mob* dummy = Dummy(0, 80);
    std::set<std::pair<bool, bool>> quarters;
    const MessageSpy spy(MessageType::TriggerObjectEvent, [&](KZMessage* message) {
        if (std::get<0>(*KZRead<MessageType::TriggerObjectEvent>(message)) != "grenade_pops")
            return;
        const KZVector3 offset =
            GetPosition(dynamic_cast<Projectile*>(gpObjectManager->GetObjectByHandle(message->mSender))) -
            GetPosition(tower);
        EXPECT_LT(offset.Length(), 140);
        quarters.insert({offset.x > 0, offset.y > 0});
    });
    RunFor(10);
    EXPECT_EQ(quarters.size(), 4u);
    EXPECT_EQ(DamageTo(dummy), 0);
}

TEST_F(Projectiles, AMeteorBurstsOnceAndItsSplashCarriesOnlyTransferableAuras) {
    TowerControllerDescription& weapon = WeaponOf("meteor");
    weapon.mWeaponAuras.push_back(std::exchange(WeaponOf("temporal").mWeaponAuras, {})[0]);
    u32 bursts = 0;
    const MessageSpy spy(MessageType::TriggerObjectEvent, [&](KZMessage* message) {
        bursts += std::get<0>(*KZRead<MessageType::TriggerObjectEvent>(message)) == "meteor_splits";
    });
    Mob *target = Dummy(0, 300), *beside = Dummy(35, 295), *beyond = Dummy(-70, 300),
        *foreign = Dummy(-20, 295);
    foreign->mPlayerPermissions = 2;
    gTowerSystem->SetDesignatedTarget(target);
    Deploy("meteor");
    const Projectile* shot = RunUntilLaunch();
    ASSERT_TRUE(RunUntil([&] { return bursts > 0; }, 2));
    EXPECT_TRUE(shot->IsInFlight() && shot->HasAttachedEffects()) << "The streamers fly on with it.";
    ASSERT_TRUE(RunUntil([&] { return shot->HasDetonated(); }, 1));
    EXPECT_EQ(bursts, 1u);
    EXPECT_EQ(DamageTo(target), weapon.mWeaponDamage);
    EXPECT_EQ(DamageTo(beside), weapon.mWeaponDamage);
    EXPECT_EQ(DamageTo(beyond) + DamageTo(foreign), 0);

    RunFor(1);
    EXPECT_GT(DamageTo(beside), weapon.mWeaponDamage) << "It burns.";
    EXPECT_TRUE(beside->GetAuraPropertyBag().GetAurasAffectingProperty(KZAuraProperty::Speed).empty());
    EXPECT_EQ(beside->GetLastAttacker(), 1u);
}

TEST_F(Projectiles, EveryShotCarriesTheAurasOfItsProjectile) {
    auto& auras = gTowerSystem->GetProjectileDescription("shell")->mDefaultAuras;
    auras = std::exchange(WeaponOf("meteor").mWeaponAuras, {});
    auras[0]->mStacks = 2; // They burn out before the next shot.
    const f32 damage = WeaponOf("cannon").mWeaponDamage;
    const Mob* mob = DummyFor("cannon");
    Deploy("cannon");
    for (u32 shot = 0; shot < 2; ++shot) {
        const f32 before = DamageTo(mob);
        ASSERT_TRUE(RunUntil([&] { return DamageTo(mob) >= before + damage; }, 5));
        RunFor(1);
        EXPECT_GT(DamageTo(mob), before + damage);
    }
}

TEST_F(Projectiles, ADoomedMobIsSparedFurtherShotsUnlessItSurvives) {
    auto& weapon = WeaponOf<WeaponProjectileControllerDescription>("missile");
    weapon.mTargetingMode = TargetingMode::Weakest;
    weapon.mWeaponDamage = 40;
    weapon.mWeaponVolleySize = 4;
    weapon.mWeaponFirePeriod = 0.15f;
    weapon.mDoomedTargetAimTime = weapon.mMinTargetLockonTime = 0;
    Mob *weak = Dummy(0, 280, 100), *strong = Dummy(280, 0);
    const Tower* tower = Deploy("missile");
    ASSERT_TRUE(RunUntil([&] { return TargetOf(tower) == weak; }, 1));
    ASSERT_TRUE(RunUntil([&] { return TargetOf(tower) == strong; }, 1));
    EXPECT_EQ(DamageTo(weak), 0) << "The three missiles are still flying.";

    weak->ScaleHealth(5);
    RunFor(2);
    EXPECT_EQ(DamageTo(weak), 120);
    EXPECT_EQ(DamageTo(strong), 40);
    EXPECT_TRUE(RunUntil([&] { return TargetOf(tower) == weak; }, 5));
    RunFor(20);
    EXPECT_LE(gTowerSystem->GetProjectiles().size(), 8u) << "They are used again.";
}

TEST_F(Projectiles, ShotsLandAfterTheirTowerOrTheirTargetHasGone) {
    for (const char* type : {"meteor", "missile"}) {
        for (const bool isTowerGone : {true, false}) {
            SCOPED_TRACE(testing::Message() << type << (isTowerGone ? " without tower" : " without target"));
            const KZSafePtr<Mob> dummy = Dummy(0, 250);
            Deploy(type);
            const KZSafePtr<Projectile> shot = RunUntilLaunch();
            if (isTowerGone)
                gTowerSystem->DestroyTowers();
            else
                gMobSystem->DespawnAllMobs();
            ASSERT_TRUE(RunUntil([&] { return shot->HasDetonated(); }, 3));
            EXPECT_LT((GetPosition(shot) - Near(0, 250)).Length(), 35);
            if (isTowerGone) {
                EXPECT_GT(DamageTo(dummy), 0);
                EXPECT_TRUE(RunUntil([&] { return !shot; }, 10));
            }
            Clear();
        }
    }
}

} // namespace
