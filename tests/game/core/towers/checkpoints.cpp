/*
 * Saves a running fight into a stream in memory, lets it run on, then loads the stream and
 * compares what follows with what followed the save. The fixture keeps the stream between the two
 * steps, so a test has to call Save before Load. Loading clears the towers and mobs before it
 * reads, and tests fetch their towers anew afterwards. Two further tests look at the bytes of a
 * tower's record and at the maxima that the tower system derives from its descriptions.
 */
#include "tests/game/core/towers/towertest.h"

#include "engine/fileio/kzserialize.h"
#include "game/core/weapons/specialweapon.h"

namespace {

class TowerCheckpoints : public TowerTest {
protected:
    // One chain serves both directions, so reading meets the version, world, towers and mobs in
    // the order in which they were written. The && stops at the first failure, and PostSerialize
    // runs only when everything before it has succeeded.
    bool Serialize(KZStream* stream, bool isWriting) {
        KZSerializeContext context;
        return KZSerializeContext::SerializeVersion(&context, stream, isWriting) &&
               GetWorld()->SerializeCheckpoint(&context, stream, isWriting) &&
               gTowerSystem->Serialize(&context, stream, isWriting) &&
               gMobSystem->Serialize(&context, stream, isWriting) && context.PostSerialize(isWriting);
    }
    void Save() {
        mSaved = std::make_unique<KZStream>();
        mSaved->OpenGrowingBuffer();
        ASSERT_TRUE(Serialize(mSaved.get(), true));
    }
    void Load() {
        // The field is emptied before reading, so that what stands there afterwards comes from the
        // record. If reading fails, the assertion leaves before the paths are rebuilt.
        gTowerSystem->DestroyAllObjects();
        gMobSystem->DespawnAllMobs();
        RunFrames(2);
        KZStream stream;
        stream.AttachBuffer(mSaved->GetBuffer(), mSaved->GetSize());
        ASSERT_TRUE(Serialize(&stream, false));
        RebuildPaths();
    }
    static f32 GetDamage() {
        f32 damage = 0;
        // The list can hold null entries, which count as no damage.
        for (const Mob* mob : gMobSystem->GetMobs())
            damage += mob ? DamageTo(mob) : 0;
        return damage;
    }

    std::unique_ptr<KZStream> mSaved;
};

// The first moment finds the tower deploying, and the others fall into its first volley.
TEST_F(TowerCheckpoints, ARestoredFightGoesOnAsTheOriginalDid) {
    for (const char* type : cTowerTypes) {
        DummyFor(type);
        RunFor(2);
        // Counted with the dummy in place but before any tower, so it is the level to which the
        // count must return after each sale.
        const u32 objects = gpObjectManager->GetNumLiveObjects();
        Describe(type).mIdleSeekRotationRateScale = 0;
        Describe(type, 1).mIdleSeekRotationRateScale = 0;
        for (const f32 moment : {1.5f, 2.5f, 2.9f, 3.2f, 3.5f}) {
            SCOPED_TRACE(testing::Message() << type << " after " << moment << " s");
            Place(type, 1);
            RunFor(moment);
            Save();
            const u32 inFlight = CountInFlight();
            const f32 before = GetDamage();
            RunFor(8);
            // This is the damage of the 8 seconds after the save. The loaded fight gets the same 8
            // seconds and starts from the same total, so the two amounts can be compared.
            const f32 dealt = GetDamage() - before;

            Load();
            EXPECT_EQ(CountInFlight(), inFlight);
            EXPECT_EQ(GetDamage(), before);
            RunFor(8);
            EXPECT_GT(dealt, 0);
            // Weapons with volleys may differ by 2 percent and the others by 7: for 500 dealt,
            // that is 10 or 35.
            EXPECT_NEAR(GetDamage() - before, dealt,
                        WeaponOf(type, 1).mWeaponVolleySize ? 0.02f * dealt : 0.07f * dealt);

            ASSERT_TRUE(gTowerSystem->SellTower(GetHomePad(), false));
            ASSERT_TRUE(RunUntilFree(GetHomePad()));
            EXPECT_TRUE(RunUntil([&] { return gpObjectManager->GetNumLiveObjects() <= objects; }, 15));
            EXPECT_THAT(mSounds.mLoops, testing::IsEmpty());
        }
        Clear();
    }
}

TEST_F(TowerCheckpoints, ARestoredProjectileFollowsTheSamePath) {
    for (const char* type : {"cannon", "meteor", "missile", "concussion"}) {
        SCOPED_TRACE(type);
        DummyFor(type);
        Deploy(type);
        const auto trace = [&] {
            // The result of the search is dereferenced unchecked, so a projectile must be in
            // flight whenever trace is called. The wait before the save sees to that for the first
            // call, and the restored projectile for the second.
            const Projectile* shot =
                *std::ranges::find_if(gTowerSystem->GetProjectiles(),
                                      [](const Projectile* shot) { return shot && shot->IsInFlight(); });
            std::vector<KZVector3> path;
            // The position is stored before the flight is tested, so the path includes the point
            // where the flight ended.
            RunUntil([&] { return path.push_back(GetPosition(shot)), !shot->IsInFlight(); });
            return path;
        };
        ASSERT_TRUE(RunUntil([] { return CountInFlight() > 0; }));
        Save();
        const std::vector<KZVector3> original = trace();
        Load();
        const std::vector<KZVector3> restored = trace();
        // Equal sizes mean that both flights took the same number of steps, which lets the points
        // be compared by index.
        ASSERT_EQ(restored.size(), original.size());
        for (size_t i = 0; i < original.size(); ++i)
            EXPECT_LT((restored[i] - original[i]).Length(), 3) << i;
        Clear();
    }
}

TEST_F(TowerCheckpoints, BoostsUpgradesSalesAndCoolDownsSurvive) {
    GetWorld()->mWaterEnabled = true;
    BoostTower* boost = DeployBoost(GetHomePad());
    Deploy("gun", 0, boost->GetBoostBlock());
    boost->ApplyBoostAura("Auras/farsight.aura");
    Deploy("laser", 0, GetPad(0));
    DeployBoost(GetPad(2));
    SpecialWeapon* weapon = nullptr;
    gTowerSystem->CreateSpecialWeapon("sunlance", &weapon);
    WaitForAssets({weapon});
    weapon->SetState(SpecialWeaponState::Firing);
    Dummy(-120, 80);
    RunFor(1);
    gTowerSystem->UpgradeTower("laser", 1, GetPad(0));
    gTowerSystem->SellTower(GetPad(2), false);
    // Three frames after the orders, the laser's upgrade and the sale on the third boost pad are
    // still under way, so the record has to carry both to their end.
    RunFrames(3);
    Save();
    Load();

    RunFor(8);
    ASSERT_EQ(gTowerSystem->GetBoostTowers().size(), 1u);
    // Load has destroyed the tower to which the old pointer led.
    boost = gTowerSystem->GetBoostTowers()[0];
    EXPECT_EQ(boost->GetBoostAuraName(), "Auras/farsight.aura");
    EXPECT_EQ(boost->GetPadBlock(), GetHomePad());
    EXPECT_EQ(boost->GetBoostBlock()->GetBuildState(), BuildState::Occupied);
    EXPECT_FLOAT_EQ(boost->GetBoostBlock()->GetOccupantTower()->GetController(0)->GetMaxRange(),
                    1.25f * WeaponOf("gun").mMaximumRange);
    EXPECT_EQ(GetPad(0)->GetOccupantTower()->GetTowerDescription(), &Describe("laser", 1));
    EXPECT_TRUE(GetPad(2)->CanBuild());
    EXPECT_EQ(gTowerSystem->GetActiveSpecialWeapon()->GetState(), SpecialWeaponState::CoolingDown);
}

TEST_F(TowerCheckpoints, ATowersRecordBeginsWithItsKeyAndItsControllers) {
    Tower* tower = Deploy("gun", 1);
    KZStream stream;
    stream.OpenGrowingBuffer();
    KZSerializeContext context;
    ASSERT_TRUE(tower->Serialize(&context, &stream, true));
    const char expected[] =
        "\1\0\0\0\3\0\0\0gun\1\0"                  // version, type and level
        "\0\0\0\0\0\0\0\0\0\0\0\0\0\0"             // no upgrade, and no pad to free
        "\1\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0" // the weapon's two empty targets
        "\1\0\0\0\1";                              // its base record, in the state Acquire
    // Only the beginning of the record is compared. The explicit length is needed because the text
    // contains zeros, at which a plain C string would end, and the 1 leaves out the terminator
    // that the literal adds.
    EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(stream.GetBuffer()), sizeof expected - 1),
              std::string_view(expected, sizeof expected - 1));
}

// The fires that the weapons light count, so every occasion comes after the auras.
TEST_F(TowerCheckpoints, TheHighestValuesOfAllTowersFollowTheirDescriptions) {
    const std::function<void()> occasions[] = {
        [] { gTowerSystem->OnLoadComplete(); },
        [] { KZPost<MessageType::AuraSystemLoadingComplete>(cNoHandle, cSubscribers); },
        [&] {
            Save();
            Load();
        }};
    TowerControllerDescription& meteor = WeaponOf("meteor", 2);
    for (const auto& occur : occasions) {
        // The increases add up over the occasions, to 3000, 3 and 300 by the third. A maximum left
        // over from the round before would therefore be too small.
        meteor.mWeaponDamage += 1000;
        meteor.mWeaponCoolDown += 1;
        meteor.mMaximumRange += 100;
        occur();
        // The fire counts for the whole cool-down: with a cool-down of 10 and a burn of 5 per
        // second, it would add 50 to the damage of the hit.
        EXPECT_FLOAT_EQ(
            gTowerSystem->GetMaxDamagePerCycle(),
            meteor.mWeaponDamage +
                meteor.mWeaponCoolDown * GetAuraDescription("Auras/burn.aura")->GetDamagePerSecond());
        EXPECT_FLOAT_EQ(gTowerSystem->GetMaxFiringCycleTime(), meteor.mWeaponCoolDown);
        EXPECT_FLOAT_EQ(gTowerSystem->GetMaxRange(), meteor.mMaximumRange);
    }
}

} // namespace
