#include "tests/game/core/towers/towertest.h"

#include "engine/terrainwrapper/terrainobject.h"
#include "game/core/controllers/targetranking.h"

namespace {

using Targeting = TowerTest;

TEST_F(Targeting, EachModeHasItsOwnOrder) {
    // Two thieves are on their way out, and two mobs on their way in.
    u32 nextCore = 0;
    const auto spawn = [&](const char* name, u32 column, f32 speed, f32 health, u32 cores) {
        gMobSystem->GetMobDescription(name)->mSpeed = speed;
        Mob* mob = SpawnMobAt(name, GetTileCenter(column, 1));
        mob->ScaleHealth(health / mob->GetBaseHealth());
        while (cores-- > 0)
            DropCore(nextCore++, GetPosition(mob));
        return mob;
    };
    Mob* oneCore = spawn("warden", 3, 40, 200, 1);
    Mob* twoCores = spawn("brute", 8, 25, 900, 2);
    Mob* ahead = spawn("glider", 5, 90, 300, 0);
    Mob* behind = spawn("colossus", 0, 20, 100, 0);
    RunFor(1.8f);
    ASSERT_EQ(oneCore->GetCarriedCores().size() + twoCores->GetCarriedCores().size(), 3u);
    const KZArray<KZGameObject3D*> candidates = {behind, twoCores, ahead, oneCore};

    using enum TargetingMode;
    const std::pair<TargetingMode, std::vector<KZGameObject3D*>> cases[] = {
        {Default, {oneCore, twoCores, ahead, behind}},
        {CoreCarriers, {oneCore, twoCores, ahead, behind}},
        {MostCores, {twoCores, oneCore, ahead, behind}},
        {NearestToHousing, {ahead, behind, oneCore, twoCores}},
        {NearestToExit, {oneCore, ahead, twoCores, behind}},
        {Slowest, {behind, twoCores, oneCore, ahead}},
        {Fastest, {ahead, oneCore, twoCores, behind}},
        {Weakest, {behind, oneCore, ahead, twoCores}},
        {Strongest, {twoCores, ahead, oneCore, behind}},
    };
    for (const auto& [mode, expected] : cases) {
        std::vector<KZGameObject3D*> order;
        TargetRanking ranking(candidates, {}, mode);
        while (KZGameObject3D* best = ranking.TakeBest())
            order.push_back(best);
        EXPECT_EQ(order, expected) << "mode " << static_cast<u32>(mode);
    }
}

TEST_F(Targeting, OnlyValidMobsAreTargets) {
    WeaponOf("gun").mMinimumRange = 40;
    Describe("gun").mAutoDetectionRange = 70;
    const Tower* gun = Deploy("gun");
    const auto hide = [](Mob* mob) { Stack(mob, "Auras/stealth.aura"); };
    const struct {
        const char* mName;
        f32 mDistance;
        std::function<void(Mob*)> mPrepare;
        bool mIsTarget;
    } cases[] = {
        {"just in range", 149, [](Mob*) {}, true},
        {"just out of range", 151, [](Mob*) {}, false},
        {"too close", 39, [](Mob*) {}, false},
        {"of the other player", 100, [](Mob* mob) { mob->mPlayerPermissions = 2; }, false},
        {"hidden", 71, hide, false},
        {"hidden but close", 69, hide, true},
        {"hidden but revealed", 100, [&](Mob* mob) { hide(mob), Stack(mob, "Auras/revealed.aura"); }, true},
        {"landing", 60,
         [](Mob* mob) { mob->GetAuraPropertyBag().SetBaseValue(KZAuraProperty::Detection, 1); }, false},
    };
    for (const auto& test : cases) {
        Mob* dummy = Dummy(0, test.mDistance);
        test.mPrepare(dummy);
        RunFor(0.7f);
        EXPECT_EQ(TargetOf(gun) == dummy, test.mIsTarget) << test.mName;
        gMobSystem->DespawnAllMobs();
        RunFor(0.7f);
    }
}

TEST_F(Targeting, ATargetIsHeldUntilTheReviewUnlessItIsLost) {
    TowerControllerDescription& weapon = WeaponOf("gun");
    weapon.mTargetingMode = TargetingMode::Weakest;
    weapon.mHighValueTargetReviewPeriod = 3;
    const Tower* gun = Deploy("gun");
    Mob* strong = Dummy(0, 100, 9000);
    ASSERT_TRUE(RunUntil([&] { return TargetOf(gun) == strong; }, 1));
    const f32 start = GetMissionTime();
    RunFor(1);

    Mob* weak = Dummy(80, 60, 5000);
    ASSERT_TRUE(RunUntil([&] { return TargetOf(gun) == weak; }, 5));
    EXPECT_NEAR(GetMissionTime() - start, 3, 0.1f);

    gTowerSystem->SetDesignatedTarget(strong);
    EXPECT_TRUE(RunUntil([&] { return TargetOf(gun) == strong; }, 4));
    RunFor(1);
    Damage(strong, 1e9f);
    EXPECT_TRUE(RunUntil([&] { return TargetOf(gun) == weak; }, 0.2f));
}

TEST_F(Targeting, ALooseCoreComesBeforeEveryMob) {
    Tower* laser = Deploy("laser");
    Mob* dummy = Dummy(0, -100);
    PowerCore* core = DropCore(0, Near(-60, 60));
    RunFor(0.5f);
    EXPECT_EQ(TargetOf(laser), dummy);

    laser->AddTargetFlags(TargetTypeFlags::PowerCores);
    EXPECT_TRUE(RunUntil([&] { return TargetOf(laser) == core; }, 3));
    EXPECT_TRUE(core->TeleportToHousing());
    EXPECT_TRUE(RunUntil([&] { return TargetOf(laser) == dummy; }, 1));
}

TEST_F(Targeting, TheTurretTurnsAtItsRateWhateverTheGameSpeed) {
    Describe("gun").mYawRatePerSecond = 90;
    Describe("gun").mIdleSeekRotationRateScale = 0;
    for (const f32 speed : {1.0f, 2.0f}) {
        gTimeScale = speed;
        const Tower* gun = Deploy("gun");
        const Mob* dummy = Dummy(-70, -70);
        const f32 start = GetMissionTime();
        ASSERT_TRUE(RunUntil([&] { return DamageTo(dummy) > 0; }, 5));
        EXPECT_NEAR((GetMissionTime() - start) * speed, 1.65f, 0.2f);
        EXPECT_NEAR(gun->GetHeading() / cDegreesToRadians, -135, 0.5f);
        Clear();
    }
}

TEST_F(Targeting, TheTurretMeetsAnApproachingMobAndLeadsIt) {
    WeaponOf("cannon").mMaximumRange = 150;
    Tower* cannon = Deploy("cannon");
    Mob* mob = SpawnMob("warden", 1000);
    ASSERT_TRUE(RunUntil([&] { return cannon->GetTarget() == mob; }));
    EXPECT_FALSE(TargetOf(cannon));
    EXPECT_NEAR(std::sqrt(GetSquaredDistance(mob, cannon)), 180, 4);

    ASSERT_TRUE(RunUntil([&] { return TargetOf(cannon) == mob && cannon->IsAimedAt(mob); }));
    RunFor(0.5f);
    const f32 leadTime = WeaponOf<WeaponProjectileControllerDescription>("cannon").mTargetAimLeadTime;
    const KZVector3 ahead =
        GetPosition(mob) + GetTargetDirection(mob) * (GetTargetSpeed(mob) * leadTime) - GetPosition(cannon);
    EXPECT_NEAR(std::remainder(cannon->GetHeading() - std::atan2(ahead.x, ahead.y), 6.2831853f), 0, 0.015f);
}

TEST_F(Targeting, SightIsBlockedByTowersBoostTowersAndBlocks) {
    const Tower* tower = Deploy("gun");
    const KZVector3 boost = GetPosition(DeployBoost(GetPad(2))) - GetPosition(tower);
    AddBlock("Blocks/floor_2.block", Near(-15, -285) + KZVector3(0, 0, 45));
    GetWorld()->UpdateWorldBounds();
    RunFrames(1);

    const struct {
        const char* mName;
        KZVector3 mFrom, mTo; // relative to the tower
        bool mIsLineFree, mIsArcFree;
    } cases[] = {
        {"through the tower", {0, -100, 30}, {0, 100, 10}, false, true},
        {"just beside it", {26, -100, 30}, {26, 100, 10}, true, true},
        {"grazing it", {24, -100, 30}, {24, 100, 10}, false, true},
        {"over it", {0, -100, 42}, {0, 100, 42}, true, true},
        {"away from it", {0, 10, 30}, {0, 100, 10}, true, true},
        {"through the boost tower", boost + KZVector3(28, -100, 44), boost + KZVector3(28, 100, 44), false,
         true},
        {"over the boost tower", boost + KZVector3(0, -100, 46), boost + KZVector3(0, 100, 46), true, true},
        {"up into a block", {0, -300, 5}, {0, -300, 90}, false, false},
        {"under the block, which is in the way of an arc", {0, -310, 5}, {0, -100, 5}, true, false},
        {"into the floor", {-100, 60, 30}, {-50, 60, -20}, false, false},
    };
    for (const auto& test : cases) {
        const KZVector3 from = GetPosition(tower) + test.mFrom, to = GetPosition(tower) + test.mTo;
        EXPECT_EQ(Tower::IsPosInLOS(&Describe("gun"), from, 40, to), test.mIsLineFree) << test.mName;
        EXPECT_EQ(Tower::IsPosInLOS(&Describe("meteor"), from, 40, to), test.mIsArcFree) << test.mName;
    }
    EXPECT_TRUE(Tower::IsPosInLOS(&Describe("gun"), Near(0, -100) + KZVector3(0, 0, 30), 40,
                                  Near(0, 100) + KZVector3(0, 0, 10), tower))
        << "A tower is not in its own way.";
}

TEST_F(Targeting, AGunHoldsItsFireBehindAnotherTowerButShootsOverItFromABoostTower) {
    WeaponOf("gun").mMaximumRange = 400;
    WeaponOf("temporal").mMaximumRange = 0;
    Deploy("temporal", 0, GetPad(0));
    const Mob* dummy = Dummy(-330, 0);
    Deploy("gun");
    RunFor(2);
    EXPECT_EQ(DamageTo(dummy), 0);

    gTowerSystem->SellTower(GetHomePad(), false);
    ASSERT_TRUE(RunUntilFree(GetHomePad()));
    Deploy("gun", 0, DeployBoost(GetHomePad())->GetBoostBlock());
    RunFor(2);
    EXPECT_GT(DamageTo(dummy), 0);
}

TEST_F(Targeting, ATowerOnABoostTowerHitsWhatStandsAtItsFoot) {
    BuildableBlock* topPad = DeployBoost(GetHomePad())->GetBoostBlock();
    const KZVector3 muzzle = Near(0, 18) + KZVector3(0, 0, 46), target = Near(0, 40) + KZVector3(0, 0, 13);
    EXPECT_FALSE(Tower::IsPosInLOS(&Describe("gun"), muzzle, 39, target));
    EXPECT_TRUE(Tower::IsPosInLOS(&Describe("gun"), muzzle, 39, target, topPad)) << "in a preview";

    const Mob* dummy = Dummy(0, 40);
    Deploy("gun", 0, topPad);
    RunFor(2);
    EXPECT_GT(DamageTo(dummy), 0);
}

TEST_F(Targeting, DriftersAreInSightBetweenTheCornersOfGatesAndCraters) {
    for (const char* name : {"Blocks/gate.block", "Blocks/crater.block"}) {
        const KZVector3 middle = Near(0, -300);
        Block* block = AddBlock(name, middle + KZVector3(-15, 15, 15));
        GetWorld()->UpdateWorldBounds();
        EXPECT_TRUE(Tower::IsPosInLOS(&Describe("gun"), middle + KZVector3(0, -120, 40), 40,
                                      middle + KZVector3(0, 0, 11)))
            << name;
        GetWorld()->RemoveBlock(block);
        gpObjectManager->AddToDeleteList(block);
    }
}

TEST_F(Targeting, SightIsBlockedByTerrain) {
    GetWorld()->SetBiomeDescriptionName("Terrain/landfall.biome");
    WaitForAssets({GetWorld()->GetTerrain()});
    RunFrames(2);
    const TerrainObject* terrain = GetWorld()->GetTerrain();
    ASSERT_TRUE(terrain->IsReady());
    KZVector3 ground(-400, -400, 0);
    ground.z = terrain->GetHeightAtWorldXY(ground);
    const KZVector3 from = ground + KZVector3(-80, 0, 40);
    EXPECT_TRUE(Tower::IsPosInLOS(&Describe("gun"), from, 40, ground + KZVector3(0, 0, 5)));
    EXPECT_FALSE(Tower::IsPosInLOS(&Describe("gun"), from, 40, ground + KZVector3(0, 0, -5)));
}

} // namespace
