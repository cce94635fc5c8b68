/*
 * Tests how mobs come into a level: from timed groups, mirrored for a second player, or out of
 * carriers, and how long a teleport beam shows. The fixture builds the level and records each
 * MobSpawn request with its mission time, so a test can compare the requests with the mobs that
 * gMobSystem holds. Some tests step the mob system directly, others run the mission with RunFor or
 * RunFrames. The records pile up until a test clears them.
 */
#include "tests/game/core/mobs/mobtest.h"

#include "engine/graphics/kzvisualcomponent.h"
#include "game/core/descriptions/spawnevents.h"
#include "game/core/mobs/drawbeamcontainer.h"
#include "game/graphics/beamdrawable.h"

namespace {

using testing::ElementsAre;
using testing::FloatNear;

class Spawning : public MobTest {
protected:
    Spawning() { BuildLevel(); }

    static void AddGroup(u32 count, f32 interval, u32 waveId = 0, u32 bonus = 0) {
        SpawnGroundMobsEvent event;
        event.mMobName = "drifter";
        event.mEntrySpawnName = cSpawnName;
        event.mExitSpawnName = "";
        event.mHealthScale = 1;
        event.mCount = count;
        event.mSpawnInterval = interval;
        event.mWaveId = waveId;
        event.mWaveBonus = bonus;
        gMobSystem->AddGroundSpawnGroup(event);
    }

    static Mob* SpawnCarrier(const char* name, MobAbility ability) {
        KZMessageData_MobSpawn request = MakeSpawn(name);
        request.mAbility = ability;
        // The three lists differ in length. The last type has no count and brings no mob, and the
        // glider has no health scale and keeps its described health. That makes two skitters and
        // one glider.
        request.mSubMobTypes = {"skitter", "glider", "without a count"};
        request.mSubMobCounts = {2, 1};
        request.mSubMobHealthScales = {3};
        request.mSubSpawnDelay = 3;
        request.mSubSpawnInterval = 2;
        return SpawnMob(request);
    }

    std::vector<KZMessageData_MobSpawn> mRequests;
    std::vector<f32> mTimes;
    // Declared after the two lists it fills, so it is destroyed before them. Both lists grow
    // together: entry i of each belongs to the same spawn.
    const MessageSpy mSpy{MessageType::MobSpawn, [this](KZMessage* message) {
                              mRequests.push_back(*KZRead<MessageType::MobSpawn>(message));
                              mTimes.push_back(GetMissionTime());
                          }};
};

TEST_F(Spawning, AGroupBringsAtMostOneMobAStep) {
    // Counts after each step of 0.5 seconds. With an interval of 2 the first mob comes at once,
    // the second in step 4 (2 seconds) and the third in step 8 (4 seconds). With an interval of 0
    // there is still only one mob a step.
    for (const auto& [interval, expected] : {std::pair(2.0f, std::vector{1, 1, 1, 2, 2, 2, 2, 3, 3}),
                                             std::pair(0.0f, std::vector{1, 2, 3, 3, 3, 3, 3, 3, 3})}) {
        mRequests.clear();
        AddGroup(3, interval);
        for (const size_t count : expected) {
            gMobSystem->FixedUpdate(0.5f);
            EXPECT_EQ(mRequests.size(), count);
            EXPECT_EQ(gMobSystem->HasPendingSpawns(), count < 3);
        }
        EXPECT_TRUE(gMobSystem->GetSpawnGroups().empty());
    }
    // The largest count a u32 holds. Adding 1 to it would wrap to 0, and the group must not look
    // finished because of that.
    AddGroup(~0u, 0);
    EXPECT_TRUE(gMobSystem->HasPendingSpawns());
}

TEST_F(Spawning, TheBonusComesOnceWhenTheWaveIsGone) {
    const MessageSpy bonuses(MessageType::AwardBonus, [](KZMessage* message) {
        EXPECT_EQ(*KZRead<MessageType::AwardBonus>(message), std::tuple(50u, ~0u));
    });
    // Two groups share wave 7 and only the first names the bonus. It must wait for the mobs of
    // both, but not for the mob of wave 8, which the test leaves alone.
    AddGroup(1, 0, 7, 50);
    AddGroup(1, 0, 7);
    AddGroup(1, 0, 8);
    RunFor(1);
    // A copy, so that indices 0 and 1 still mean the same mobs when a kill changes the system's
    // own list.
    const KZArray<KZSafePtr<Mob>> mobs = gMobSystem->GetMobs();
    Kill(mobs[1]);
    RunFor(2);
    EXPECT_EQ(bonuses.GetCount(), 0u);
    Kill(mobs[0]);
    RunFor(2);
    EXPECT_EQ(bonuses.GetCount(), 1u);
    EXPECT_TRUE(gMobSystem->GetSpawnGroups().empty());
}

TEST_F(Spawning, AMirroredLevelGetsEveryMobTwice) {
    AddBlock("Blocks/gate.block", {45, 135, 15})->SetName("p2_gate");
    gMobSystem->SetMirrorSpawns(true);
    AddGroup(1, 0);
    RunFrames(1);
    ASSERT_EQ(gMobSystem->GetMobs().size(), 2u);
    EXPECT_EQ(mRequests[1].mEntrySpawnName, "p2_gate");
    // The group names no exit, yet the mirrored request has the second player's gate at both ends.
    EXPECT_EQ(mRequests[1].mExitSpawnName, "p2_gate");
    EXPECT_EQ(gMobSystem->GetMobs()[1]->mPlayerId, 2u);
}

TEST_F(Spawning, AMobOfAnUnknownTypeLeavesNothingBehind) {
    RunFrames(1);
    const u32 numObjects = gpObjectManager->GetNumLiveObjects();
    EXPECT_FALSE(SpawnMob("unheard of"));
    // Gives objects that wait on the delete list time to go before they are counted.
    RunFrames(2);
    EXPECT_EQ(gpObjectManager->GetNumLiveObjects(), numObjects);
    // Takes the complaint out of the list as well, so that it holds only what the test did not
    // expect.
    EXPECT_THAT(std::exchange(mComplaints, {}), ElementsAre(testing::HasSubstr("unheard of")));
}

TEST_F(Spawning, ACarrierReleasesMobsAsHurtAsItself) {
    Mob* carrier = SpawnCarrier("brood", MobAbility::SpawnPeriodically);
    Damage(carrier, 0.6f * carrier->GetMaximumHealth());
    RunFor(6);
    // The carrier itself comes at 0, the first child after the delay of 3 and the second after the
    // interval of 2. The third, a glider, would be due at 7, after this run ends.
    EXPECT_THAT(mTimes, ElementsAre(FloatNear(0, 0.1f), FloatNear(3, 0.1f), FloatNear(5, 0.1f)));
    const Mob* child = gMobSystem->GetMobs().back();
    EXPECT_EQ(child->GetMaximumHealth(), 3 * Describe("skitter").mHealth);
    // Damage of 0.6 leaves the carrier 0.4 of its health. The child starts with the same share of
    // its own maximum, which is three times that of a plain skitter.
    EXPECT_NEAR(child->GetBaseHealth() / child->GetMaximumHealth(), 0.4f, 0.001f);
    EXPECT_EQ(child->GetMobNetworkObject().mEntrySpawnName, cSpawnName);

    // The one that will never appear is paid for with its carrier.
    const MessageSpy deaths(MessageType::MobDied, [](KZMessage* message) {
        EXPECT_EQ(KZRead<MessageType::MobDied>(message)->mRemainingPeriodicSubSpawnScore,
                  Describe("glider").mReward);
    });
    Kill(carrier);
    // Runs past second 7, when the glider would have come, to show that a dead carrier releases
    // nothing more.
    RunFor(3);
    EXPECT_EQ(deaths.GetCount(), 1u);
    EXPECT_EQ(mRequests.size(), 3u);
}

TEST_F(Spawning, ACarrierBurstsWhereItDiesIntoMobsThatStandApartOnItsRoad) {
    const MessageSpy exits(MessageType::MobReachedExit);
    Mob* carrier = SpawnCarrier("brood", MobAbility::SpawnOnDeath);
    RunFor(6);
    const KZVector3 middle = GetTileCenter(5, 1), edge = middle + KZVector3(0, 25, 0);
    carrier->SetPosition(edge);
    Kill(carrier);
    RunFrames(1);
    const auto& mobs = gMobSystem->GetMobs();
    // The dead carrier is still at index 0, followed by its three children.
    ASSERT_EQ(mobs.size(), 4u);
    for (u32 i = 1; i < 4; ++i) {
        // The carrier dies 25 units off the middle of the road. Its children must be near that
        // point and also within a voxel of the middle line. The 0.01 allows for rounding.
        EXPECT_LE((GetPosition(mobs[i]) - edge).Length(), 15.01f);
        EXPECT_LE(std::abs(GetPosition(mobs[i]).y - middle.y), cVoxelSize);
        // The index goes round the children, so the pairs are 1 and 2, 2 and 3, 3 and 1.
        EXPECT_GT((GetPosition(mobs[i]) - GetPosition(mobs[i % 3 + 1])).Length(), 10);
    }
    const Mob* last = mobs.back();
    EXPECT_EQ(last->GetBaseHealth(), Describe("glider").mHealth);
    EXPECT_TRUE(RunUntil([&] { return exits.GetCount() == 3; }));
}

TEST_F(Spawning, ADropPodCannotBeKilledAndDiesWhenItIsEmpty) {
    KZSafePtr<Mob> pod = SpawnCarrier("pod", MobAbility::SpawnPeriodically);
    const KZVector3 position = GetPosition(pod);
    const auto isHidden = [&] { return pod->GetAuraPropertyValue(KZAuraProperty::Detection) > 0; };
    EXPECT_TRUE(isHidden());
    // The releases are due at 3, 5 and 7 seconds. The checks fall at 2.5, before the first, at
    // 6.5, between the second and third, and at 8.5, after the last.
    RunFor(2.5f);
    EXPECT_FALSE(isHidden());
    Kill(pod);
    // A killing blow leaves the pod one percent of its health, so it lives on to release the rest.
    EXPECT_FLOAT_EQ(pod->GetBaseHealth(), 0.01f * pod->GetMaximumHealth());
    RunFor(4);
    EXPECT_TRUE(isHidden() && !pod->IsDead());
    EXPECT_EQ(GetPosition(pod), position);
    RunFor(2);
    EXPECT_FALSE(pod);
    EXPECT_EQ(mRequests.size(), 4u);
}

TEST_F(Spawning, ATeleportBeamShowsForAWhile) {
    auto* request = KZCreate<KZMessageData_SpawnMobTeleportBeamAtPos>();
    request->mSpawnPos = {10, 20, 30};
    KZPost<MessageType::SpawnMobTeleportBeamAtPos>(cNoHandle, cSubscribers, request);
    RunFor(1);
    KZSafePtr<KZGameObject> container;
    // Posting the message returns no object, so the container is searched for by its type.
    for (KZGameObject* object : gpObjectManager->GetGameObjects())
        if (object->IsA(DrawBeamContainer::cTypeHash))
            container = object;
    ASSERT_TRUE(container);
    const auto* beam =
        static_cast<BeamDrawable*>(container->GetComponent<KZDrawableVisualComponent>()->GetDrawable());
    // The beam starts 500 units above the requested position and ends on it.
    EXPECT_THAT(beam->GetPoints(), ElementsAre(KZVector3(10, 20, 530), KZVector3(10, 20, 30)));
    RunFor(1);
    EXPECT_FALSE(container);
}

} // namespace
