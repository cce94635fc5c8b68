/*
 * Follows cores as they are stolen, carried out, dropped, picked up again and returned to the
 * housing. The level is built before each test and holds six cores, all of them player 1's. Most
 * tests start with a thief that already carries a core, or with DropCore, which kills such a thief
 * on its way. They then run the game until something happens and check the counts kept by the core
 * system.
 */
#include "tests/game/core/mobs/mobtest.h"

namespace {

class Cores : public MobTest {
protected:
    Cores() { BuildLevel(); }

    // Returns a core that has just been dropped halfway to the exit.
    PowerCore* DropCore() {
        Mob* mob = SpawnThief();
        PowerCore* core = mob->GetCarriedCores()[0];
        // The way out leads towards smaller x, so the thief is past the middle once it is below
        // tile 4.
        EXPECT_TRUE(RunUntil([&] { return GetPosition(mob).x < GetTileCenter(4, 1).x; }));
        Kill(mob);
        // Lets the death take effect, so that the core is loose when the caller gets it.
        RunFrames(2);
        return core;
    }
};

TEST_F(Cores, AMobCarriesCoresOutOnItsBack) {
    const MessageSpy exits(MessageType::MobReachedExit);
    // Safe pointers, because both objects are destroyed at the exit and the test has to see them
    // turn null.
    KZSafePtr<Mob> mob = SpawnThief();
    const KZSafePtr<PowerCore> core = mob->GetCarriedCores()[0];
    RunFor(5);
    // A carried core is not in play, which leaves five of the six.
    EXPECT_EQ(gPowerCoreSystem->CountCoresInPlay(1), 5);
    EXPECT_EQ(gPowerCoreSystem->CountCoresInPlay(2), 0);
    // There is no way home to measure while a mob carries the core.
    EXPECT_EQ(core->GetTimeToHousing(), cNoPathTime);
    KZVector3 bone;
    ASSERT_TRUE(mob->GetBonePosition("l_core_01", &bone));
    EXPECT_LT((GetPosition(core) - bone).Length(), 1.0f);

    ASSERT_TRUE(RunUntil([&] { return !mob; }));
    EXPECT_FALSE(core);
    EXPECT_EQ(exits.GetCount(), 1u);
    EXPECT_EQ(gPowerCoreSystem->GetNumCoresExited(1), 1);
    EXPECT_EQ(gPowerCoreSystem->GetNumCoresExited(2), 0);
    // The total still includes the lost core, unlike the number in play.
    EXPECT_EQ(gPowerCoreSystem->GetCoreCount(false), 6);
}

TEST_F(Cores, ACheatProtectsCoresButMobsStillLeave) {
    gpCheatManager->ToggleCheat(KZCheat::UncapturableCores);
    const KZSafePtr<Mob> mob = SpawnMob("drifter");
    EXPECT_TRUE(RunUntil([&] { return !mob; }));
    EXPECT_EQ(gPowerCoreSystem->CountCoresInPlay(1), 6);
}

TEST_F(Cores, ADroppedCoreDriftsHome) {
    const MessageSpy returns(MessageType::PowerCoreReturnedToCoreHousing);
    PowerCore* core = DropCore();
    RunFor(3);
    ASSERT_TRUE(core->IsLoose());
    // Dropping the core puts it back in play, so the count is six again before it gets home.
    EXPECT_EQ(gPowerCoreSystem->CountCoresInPlay(1), 6);
    EXPECT_NEAR(GetPosition(core).z, core->GetDescription()->mPathVerticalOffset, 2.0f);
    const f32 expected = core->GetTimeToHousing();
    EXPECT_LT(expected, 60.0f);
    // The core's own estimate is the time limit, so the test also fails if the drift takes longer
    // than announced.
    EXPECT_TRUE(RunUntil([&] { return core->IsInHousing(); }, expected));
    EXPECT_EQ(gPowerCoreSystem->CountCoresInPlay(1), 6);
    EXPECT_EQ(returns.GetCount(), 1u);
}

TEST_F(Cores, APassingMobTakesAsManyLooseCoresAsItCanCarry) {
    const KZArray<KZSafePtr<PowerCore>> cores = gPowerCoreSystem->GetCores();
    for (u32 i = 0; i < 3; ++i) {
        cores[i]->ReleaseHousingSlot();
        cores[i]->Drop();
        cores[i]->SetPosition(GetTileCenter(2, 1));
    }
    Mob* mob = SpawnThief("brute");
    RunFrames(2);
    // Three cores lie on the tile and a brute carries two, so one stays loose.
    EXPECT_EQ(mob->GetCarriedCores().size(), 2u);
    EXPECT_TRUE(mob->IsHeadingToExit());
    EXPECT_EQ(std::ranges::count_if(cores, &PowerCore::IsLoose), 1);
}

TEST_F(Cores, FiveCapturesWithinTwentySecondsAreAFrenzy) {
    std::vector<u32> counts;
    const MessageSpy frenzies(MessageType::PowerCoreRecaptureFrenzy, [&](KZMessage* message) {
        counts.push_back(*KZRead<MessageType::PowerCoreRecaptureFrenzy>(message));
    });
    PowerCore* core = DropCore();
    // The core keeps a base speed of its own, so changing the description is not enough. With both
    // at zero it stays where it fell, and each new mob can appear right on it.
    gPowerCoreSystem->GetPowerCoreDescription("core")->mSpeed = 0;
    core->GetAuraPropertyBag().SetBaseValue(KZAuraProperty::Speed, 0);
    RunFor(21); // the theft from the housing no longer counts
    for (u32 i = 0; i < 6; ++i) {
        Mob* mob = SpawnMobAt("drifter", {GetPosition(core).x, GetPosition(core).y, 0});
        // With at most 2 seconds for each, six captures take about 12 and stay within the twenty.
        ASSERT_TRUE(RunUntil([&] { return !core->IsLoose(); }, 2));
        Kill(mob);
        RunFrames(2);
    }
    // The first four captures report nothing, and from the fifth on each one reports the current
    // count.
    EXPECT_THAT(counts, testing::ElementsAre(5, 6));
}

TEST_F(Cores, OnlyALooseCoreWithAFreeSlotCanBeTeleported) {
    PowerCore* core = DropCore();
    // Uses up the free slots without putting any cores in them.
    while (GetHousing()->TakeFreeSlot()) {
    }
    EXPECT_FALSE(core->TeleportToHousing());
    EXPECT_TRUE(core->IsLoose());
    // Taking the expected complaint out of the list leaves it empty for the rest of the test.
    EXPECT_THAT(std::exchange(mComplaints, {}),
                testing::ElementsAre(testing::HasSubstr("full core housing")));

    // Makes slots available again, so the same core can now be teleported.
    GetHousing()->InitializeCoreSlots();
    EXPECT_TRUE(core->TeleportToHousing());
    EXPECT_TRUE(core->IsInHousing());
    // Refused this time because the core is no longer loose.
    EXPECT_FALSE(core->TeleportToHousing());
}

// Arrivals are reported a frame late, and much can happen in a frame.
TEST_F(Cores, LateArrivalMessagesChangeNothing) {
    Mob* mob = SpawnThief();
    RunFrames(2);
    PowerCore* core = mob->GetCarriedCores()[0];
    const KZString housing = cHousingName;
    // Posted by hand to stand for arrivals that were overtaken by the theft. The thief must keep
    // its core, and must not leave just because it is said to have arrived at the housing.
    KZPost<MessageType::PathingArrivedAtCorePickup>(cNoHandle, core->GetHandle(), housing);
    KZPost<MessageType::PathingArrivedAtDestination>(cNoHandle, mob->GetHandle(), housing);
    EXPECT_EQ(core->GetHolder(), mob->GetHandle());
    EXPECT_FALSE(mob->IsDespawned());

    Kill(mob);
    RunFrames(1);
    // The same two messages for a mob that has died in the meantime. It must neither pick up a
    // core nor leave through the exit.
    KZPost<MessageType::PathingArrivedAtCorePickup>(cNoHandle, mob->GetHandle(), housing);
    KZPost<MessageType::PathingArrivedAtDestination>(cNoHandle, mob->GetHandle(), KZString(cSpawnName));
    EXPECT_TRUE(mob->GetCarriedCores().empty());
    EXPECT_FALSE(mob->IsDespawned());
}

} // namespace
