/*
 * Places, upgrades and sells towers at many moments and checks that they come, fight and leave as
 * ordered. An upgrade retracts the old tower and then deploys its successor on the same pad, while
 * a sale retracts the tower and frees the pad. Both take many frames, so the tests run until a
 * safe pointer is empty or the pad has changed its state. What a tower leaves behind is found by
 * comparing the number of live objects with a count taken before it was placed, and by looking for
 * sounds that still loop.
 */
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "tests/game/core/towers/towertest.h"

namespace {

using Lifecycle = TowerTest;
using testing::ElementsAre;
using testing::HasSubstr;

TEST_F(Lifecycle, BuildsUpgradesAndSells) {
    using enum MessageType;
    std::vector<MessageType> seen;
    // A list builds each spy in place and never moves it, as a growing vector might.
    std::list<MessageSpy> spies;
    for (const MessageType type : {TowerCreated, TowerDeployBegin, TowerDeployComplete, TowerUpgraded,
                                   TowerSold, TowerRetractBegin, TowerRetractComplete})
        spies.emplace_back(type, [&](KZMessage* message) { seen.push_back(message->mType); });

    BuildableBlock* pad = GetHomePad();
    // The safe pointer becomes empty when the tower is destroyed, which is how the wait below
    // notices that the upgrade has replaced it.
    const KZSafePtr<Tower> first = Deploy("gun");
    EXPECT_LT((GetPosition(first) - pad->GetBuildPosition()).Length(), 0.01f);
    // There is no level 7, so the request must fail and leave the tower free for the upgrade that
    // follows.
    EXPECT_FALSE(gTowerSystem->UpgradeTower("gun", 7, pad));
    EXPECT_TRUE(gTowerSystem->UpgradeTower("gun", 1, pad));
    EXPECT_FALSE(gTowerSystem->SellTower(pad, false)) << "It would be refunded and still be upgraded.";
    EXPECT_FALSE(gTowerSystem->UpgradeTower("gun", 2, pad));

    // Either condition alone would hold too early or say too little: the pad is occupied by the
    // old tower at first, and for a while after it has gone there is no new one.
    ASSERT_TRUE(RunUntil([&] { return !first && pad->GetBuildState() == BuildState::Occupied; }, 10));
    EXPECT_EQ(pad->GetOccupantTower()->GetTowerDescription(), &Describe("gun", 1));
    // The successor belongs to the same player as the tower it replaces.
    EXPECT_EQ(pad->GetOccupantTower()->mPlayerId, 1u);
    EXPECT_TRUE(gTowerSystem->SellTower(pad, false));
    EXPECT_TRUE(RunUntilFree(pad));
    EXPECT_FALSE(gTowerSystem->SellTower(pad, false));
    // TowerUpgraded and TowerSold are posted when the order is given, before the retraction. The
    // successor is created only after the old tower has retracted completely.
    EXPECT_THAT(seen, ElementsAre(TowerCreated, TowerDeployBegin, TowerDeployComplete, TowerUpgraded,
                                  TowerRetractBegin, TowerRetractComplete, TowerCreated, TowerDeployBegin,
                                  TowerDeployComplete, TowerSold, TowerRetractBegin, TowerRetractComplete));
}

// The moments are: while the pad opens, while the tower deploys, and several in the fight.
TEST_F(Lifecycle, NothingRemainsOfATowerThatIsSoldOrUpgradedAtAnyMoment) {
    for (const char* type : cTowerTypes) {
        const Mob* dummy = DummyFor(type);
        Stack(dummy, "Auras/shield.aura", 1e6f);
        // The dummy and its shield get 3 s before the objects are counted, so that the count
        // describes a field at rest without a tower.
        RunFor(3);
        const u32 objects = gpObjectManager->GetNumLiveObjects();
        bool isUpgrade = false;
        for (const f32 moment : {0.1f, 1.2f, 2.6f, 3.1f, 3.9f, 4.6f, 6.0f}) {
            SCOPED_TRACE(testing::Message() << type << " after " << moment << " s");
            // Place does not wait for the tower as Deploy does, so the moments can fall into the
            // opening of the pad and the deployment.
            const KZSafePtr<Tower> tower = Place(type);
            RunFor(moment);
            // The flag flips before it is tested, so the first moment upgrades, the second does
            // not, and so on: 0.1, 2.6, 3.9 and 6.0 upgrade before the sale, while 1.2, 3.1 and
            // 4.6 sell the first tower itself.
            if ((isUpgrade = !isUpgrade)) {
                ASSERT_TRUE(gTowerSystem->UpgradeTower(type, 1, GetHomePad()));
                // The new tower is sold as soon as it is on the pad, so it also goes through a
                // sale at an early moment.
                ASSERT_TRUE(RunUntil([&] { return !tower && GetHomePad()->GetOccupantTower(); }, 15));
            }
            ASSERT_TRUE(gTowerSystem->SellTower(GetHomePad(), false));
            ASSERT_TRUE(RunUntilFree(GetHomePad()));
            EXPECT_TRUE(RunUntil([&] { return gpObjectManager->GetNumLiveObjects() <= objects; }, 15));
            EXPECT_THAT(mSounds.mLoops, testing::IsEmpty());
        }
        // A hit lowers either the shield or the health, so any hit brings this difference below
        // the million it starts with. Without one, the test would have tried no tower in a fight.
        EXPECT_LT(dummy->GetShieldTotal() - DamageTo(dummy), 1e6f) << type << " never fired.";
        Clear();
    }
}

TEST_F(Lifecycle, ATowerWithoutAnimationsOrTurnRatesStillComesAndGoes) {
    TowerDescription& gun = Describe("gun");
    // The model has no animation of this name, so the tower cannot rely on one ending to reach its
    // next state.
    gun.mAnimate_Deploy = gun.mAnimate_Retract = gun.mAnimate_FireWeapon = "missing";
    const MessageSpy deployBegins(MessageType::TowerDeployBegin),
        retractions(MessageType::TowerRetractComplete);
    const Mob* dummy = Dummy(70, 40);
    Deploy("gun");
    RunFor(2);
    EXPECT_GT(DamageTo(dummy), 0);

    // From here on the turret cannot turn, so the retraction must not depend on its reaching a
    // direction of rest.
    gun.mYawRatePerSecond = gun.mPitchRatePerSecond = 0;
    Clear();
    // Without an animation the deployment posts no beginning, but the end of the retraction is
    // still announced, once.
    EXPECT_EQ(deployBegins.GetCount(), 0u);
    EXPECT_EQ(retractions.GetCount(), 1u);
}

TEST_F(Lifecycle, ATowerWithAContinuousWeaponAndOneThatFiresInVolleysCanBeSold) {
    for (const char* type : {"gun", "inferno", "laser", "cannon", "missile", "meteor"}) {
        auto& weapons = Describe(type).mControllerDescriptions;
        // The array holds plain pointers, and clearing it would not destroy the weapons, so they
        // are destroyed first.
        for (TowerControllerDescription* weapon : weapons)
            DestroySerializableObject(weapon);
        weapons.clear();
        // Each tower gets two weapons, one that fires without pause and one with volleys of 2,
        // which start and stop at different times on the same turret.
        for (const u32 volleySize : {0u, 2u}) {
            auto* weapon = KZCreate<SingleTargetControllerDescription>();
            weapon->mMaximumRange = 150;
            weapon->mWeaponVolleySize = volleySize;
            weapon->mWeaponDamage = 1;
            weapon->mWeaponCoolDown = 0.5f;
            weapons.emplace_back(weapon);
        }
        // The periods lie on both sides of the cool-down of 0.5, so the two weapons meet in
        // different phases when the target dies and when the tower is sold.
        for (const f32 period : {0.1f, 0.25f, 0.6f, 1.3f}) {
            SCOPED_TRACE(testing::Message() << type << " that fires every " << period << " s");
            for (TowerControllerDescription* weapon : weapons)
                weapon->mWeaponFirePeriod = period;
            Deploy(type);
            const Mob* mob = Dummy(0, 80, 30);
            const KZSafePtr<const Mob> target = mob;
            // The first mob is shot until it dies or 20 s have passed. The second then stands in
            // another direction, so the tower has to turn and is sold in the middle of a new
            // fight.
            RunUntil([&] { return !target; }, 20);
            Dummy(40, 80);
            RunFor(3);
            ASSERT_TRUE(gTowerSystem->SellTower(GetHomePad(), false));
            EXPECT_TRUE(RunUntilFree(GetHomePad()));
            Clear();
        }
    }
}

TEST_F(Lifecycle, ATowerFightsOnWhenItsFileIsReloaded) {
    for (const char* type : cTowerTypes) {
        SCOPED_TRACE(type);
        TowerDescription& description = Describe(type);
        const Mob* mob = DummyFor(type);
        Deploy(type);
        // Compares with the damage at the time of the call, so each call needs a new hit within 10
        // s and earlier hits do not count.
        const auto isHurtAgain = [&] {
            const f32 before = DamageTo(mob);
            return RunUntil([&] { return DamageTo(mob) > before; }, 10);
        };
        EXPECT_TRUE(isHurtAgain());
        // Copying the description onto itself replaces its contents while the tower is using them,
        // but leaves the values as they were. The tower must therefore go on hitting.
        ASSERT_TRUE(KZCopySerializable(&description, &description));
        EXPECT_TRUE(isHurtAgain());

        TowerDescription unarmed;
        // The first argument is the source. A fresh description has no weapons, so the standing
        // tower loses its own.
        ASSERT_TRUE(KZCopySerializable(&unarmed, &description));
        RunFor(6); // for the shots that are flying, and for what burns
        EXPECT_FALSE(isHurtAgain());
        Clear();
    }
}

TEST_F(Lifecycle, TowersAreSortedAgainWhenAFileIsReloaded) {
    const TowerDescription* gun = &Describe("gun");
    // The new value alone does not move the gun. The message about the reloaded file makes the
    // system sort again, and 99 puts the gun last.
    Describe("gun").mSortValue = 99;
    const KZString file = "Towers/gun_0.tower";
    KZPost<MessageType::AssetReloaded>(cNoHandle, cSubscribers, file, gpAssetManager->FindAssetId(file));
    EXPECT_EQ(gTowerSystem->GetTowerDescriptions().back(), gun);
}

TEST_F(Lifecycle, BadDescriptionsCreateNothing) {
    // The levels are 0 to 2. This request is refused without a complaint, which is why the list
    // below has no entry for it.
    EXPECT_FALSE(gTowerSystem->PlaceTowerOnBlock("gun", 3, 1, GetHomePad()));
    EXPECT_FALSE(gTowerSystem->AddDescription(&Describe("gun"), "again.tower"));
    // The name of a tower file stands where a model is expected, so loading the model fails, and
    // with it the creation of the tower.
    Describe("gun").mModelAssetName = "Towers/gun_0.tower";
    EXPECT_FALSE(gTowerSystem->PlaceTowerOnBlock("gun", 0, 1, GetHomePad()));
    RunFrames(2);
    EXPECT_TRUE(gTowerSystem->GetTowers().empty());
    EXPECT_TRUE(GetHomePad()->CanBuild());
    // The exchange takes the expected complaints out of the fixture and leaves it an empty list.
    // Their order is that of the calls above.
    EXPECT_THAT(std::exchange(mComplaints, {}), ElementsAre(HasSubstr("Duplicate tower found ( \"gun\", 0 )"),
                                                            HasSubstr("Failed to load MID asset"),
                                                            HasSubstr("CreateTower for ( gun, 0 ) failed.")));
}

TEST_F(Lifecycle, AnAuraShowsOnATowerThatItHasEnded) {
    Tower* gun = Deploy("gun");
    // The reference leads into the description of the aura itself, so the change affects whatever
    // uses the aura until the old value is put back at the end.
    KZAuraParticleEvent& event = GetAuraDescription("Auras/jammed.aura")->mParticleEffects.at(0).mEventType;
    event = KZAuraParticleEvent::LastStackDecayed;
    Stack(gun, "Auras/jammed.aura");
    RunFor(1);
    // After 1 s the aura still holds, and an effect tied to the decay of its last stack must not
    // show yet.
    EXPECT_FALSE(gun->HasAttachedEffects());
    EXPECT_TRUE(RunUntil([&] { return gun->HasAttachedEffects(); }, 5));
    event = KZAuraParticleEvent::Active;
}

TEST_F(Lifecycle, ABoostTowerLendsItsAuraThroughUpgradesAndIsSoldWithItsTower) {
    RunFor(1);
    const MessageSpy sales(MessageType::TowerSold);
    // Counted before the boost tower is placed, since both towers have to be gone at the end.
    const u32 objects = gpObjectManager->GetNumLiveObjects();
    const KZSafePtr<BoostTower> boost = DeployBoost(GetHomePad());
    BuildableBlock* top = boost->GetBoostBlock();
    const KZSafePtr<Tower> gun = Deploy("gun", 0, top);
    EXPECT_GT(GetPosition(gun).z, GetHomePad()->GetBuildPosition().z + 30);

    boost->ApplyBoostAura("Auras/haste.aura");
    EXPECT_TRUE(boost->GetBoostAuraName().IsEmpty()) << "The boost tower does not offer that one.";
    boost->ApplyBoostAura("Auras/farsight.aura");
    // The boosted range is read only after two frames, in which the aura can reach the gun.
    RunFrames(2);
    EXPECT_FLOAT_EQ(gun->GetController(0)->GetMaxRange(), 1.25f * WeaponOf("gun").mMaximumRange);

    ASSERT_TRUE(gTowerSystem->UpgradeTower("gun", 1, top));
    EXPECT_TRUE(RunUntil([&] {
        // The lower pad is tried in each step of the upgrade, also between the old gun and the new
        // one, when a boost tower that looked empty could be sold from under it.
        EXPECT_FALSE(gTowerSystem->SellTower(GetHomePad(), false)) << "The top pad is never empty.";
        return !gun && top->GetBuildState() == BuildState::Occupied;
    }));
    // The aura belongs to the boost tower, so the new gun gets the same factor of 1.25 without a
    // second call.
    EXPECT_FLOAT_EQ(top->GetOccupantTower()->GetController(0)->GetMaxRange(),
                    1.25f * WeaponOf("gun", 1).mMaximumRange);

    // With true as the second argument the boost tower below is sold as well, which gives two sale
    // messages for one call.
    ASSERT_TRUE(gTowerSystem->SellTower(top, true));
    EXPECT_EQ(sales.GetCount(), 2u);
    EXPECT_TRUE(RunUntilFree(GetHomePad()));
    EXPECT_FALSE(boost);
    RunFrames(3);
    // The count must match exactly here, as no mob was placed whose effects could change it.
    EXPECT_EQ(gpObjectManager->GetNumLiveObjects(), objects);
}

TEST_F(Lifecycle, TheSecondPlayersTowersWearOtherColours) {
    for (const u32 player : {1u, 2u}) {
        BoostTower* boost = nullptr;
        Tower* gun = nullptr;
        // The last argument receives a boost tower, and the one before it an ordinary tower.
        ASSERT_TRUE(gTowerSystem->PlaceTowerOnBlock("boost", 0, player, GetPad(player), nullptr, &boost));
        ASSERT_TRUE(gTowerSystem->PlaceTowerOnBlock("gun", 0, player, boost->GetBoostBlock(), &gun, nullptr));
        // Players count from 1 and materials from 0, so player 2 wears material 1.
        EXPECT_EQ(boost->GetBoostBlock()->GetMaterialIndex(), player - 1);
        EXPECT_EQ(gun->GetModelInstance()->GetMaterialIndex(), player - 1);
    }
}

TEST_F(Lifecycle, ABoostTowerCanBeSoldOnceAtAnyMoment) {
    for (const f32 moment : {0.1f, 1.0f, 3.0f}) {
        ASSERT_TRUE(PlaceBoost(GetHomePad()));
        RunFor(moment);
        EXPECT_TRUE(gTowerSystem->SellTower(GetHomePad(), false));
        EXPECT_TRUE(RunUntil(
            [&] {
                // The sale is tried before the pad is tested, so in each step until the pad is
                // free a second sale must be refused.
                EXPECT_FALSE(gTowerSystem->SellTower(GetHomePad(), false));
                return GetHomePad()->CanBuild();
            },
            10))
            << moment;
    }
}

TEST_F(Lifecycle, LoopingEffectsStartOnceAndEndWithTheFiringRun) {
    u32 hitLoops = 0;
    const MessageSpy events(MessageType::TriggerObjectEvent, [&](KZMessage* message) {
        hitLoops += std::get<0>(*KZRead<MessageType::TriggerObjectEvent>(message)) == "laser_hits";
    });
    const Tower* laser = Deploy("laser");
    // Counted with the laser deployed but idle, so the end of each run must lead back to exactly
    // this number.
    const u32 objects = gpObjectManager->GetNumLiveObjects();
    for (u32 run = 1; run <= 2; ++run) {
        Mob* dummy = Dummy(0, 90);
        RunFor(4);
        EXPECT_EQ(mSounds.mLoops.size(), 1u);
        // The laser has fired for seconds, yet the count has risen by only one in each run, so the
        // effect starts with the run and not with each hit.
        EXPECT_EQ(hitLoops, run);

        // The mob lives on out of range, so only the tower can end the effect on it.
        const u32 withEffects = gpObjectManager->GetNumLiveObjects();
        dummy->SetPosition(Near(0, 400));
        dummy->GetMovementController()->TakeOwnerPlacement();
        RunFor(3);
        EXPECT_FALSE(laser->GetTarget());
        EXPECT_THAT(mSounds.mLoops, testing::IsEmpty());
        // The mob is still alive, so the drop in the count must come from the effects that the
        // laser has ended.
        EXPECT_LT(gpObjectManager->GetNumLiveObjects(), withEffects);
        gMobSystem->DespawnAllMobs();
        EXPECT_TRUE(RunUntil([&] { return gpObjectManager->GetNumLiveObjects() == objects; }, 10));
    }

    Dummy(0, 90);
    RunFor(2);
    // Here the laser is destroyed while it fires, without a sale or a retraction, and its loop has
    // to stop all the same.
    gTowerSystem->DestroyAllObjects();
    RunFrames(2);
    EXPECT_THAT(mSounds.mLoops, testing::IsEmpty());
}

} // namespace
