/*
 * Checks that a fight goes on after a load as it would have without one, and that cut or older
 * data is dealt with. StartFight sets up a scene with timers under way, Serialize writes or reads
 * it, and Load empties the world before it reads. Summarize turns the live state into text, so
 * that two moments can be compared line by line. The later tests skip the full checkpoint and feed
 * records of older versions to single objects.
 */
#include "tests/game/core/mobs/mobtest.h"

#include "engine/fileio/kzserialize.h"
#include "game/core/descriptions/spawnevents.h"
#include "tests/game/core/world/maps.h"
#include "tests/reports.h"

namespace {

class Checkpoints : public MobTest {
protected:
    // One function serves both directions, so the sections are read in the order in which they
    // were written. The chain stops at the first section that fails, and PostSerialize runs only
    // after all of them have succeeded.
    bool Serialize(KZStream* stream, bool isWriting) {
        KZSerializeContext context;
        return KZSerializeContext::SerializeVersion(&context, stream, isWriting) &&
               GetWorld()->SerializeCheckpoint(&context, stream, isWriting) &&
               gMobSystem->Serialize(&context, stream, isWriting) &&
               gPowerCoreSystem->Serialize(&context, stream, isWriting) && context.PostSerialize(isWriting);
    }

    // Empties the systems first, so that the saved mobs, groups and cores do not join the present
    // ones. The size is passed separately so that a caller can offer only the beginning of the
    // saved bytes.
    bool Load(const KZStream& saved, u64 size) {
        gMobSystem->DespawnAllMobs();
        gMobSystem->ClearSpawnGroups();
        gPowerCoreSystem->DespawnAllCores();
        gPowerCoreSystem->ResetCoreCounters();
        // Gives the despawned objects time to go before the saved ones are created.
        RunFrames(2);
        KZStream stream;
        stream.AttachBuffer(saved.GetBuffer(), size);
        const bool ok = Serialize(&stream, false);
        // Runs after a failed read as well, since the caller may let the game go on in either
        // case.
        RebuildPaths();
        return ok;
    }

    // Everything that a player could notice, with positions in steps of that size.
    static std::vector<std::string> Summarize(f32 grain) {
        std::vector<std::string> lines;
        const auto add = [&](const KZString& text, const KZGameObject3D* object) {
            // The grain decides how much of the position counts. At 0.01 a coordinate of 12.34 is
            // written as 1234, while at 1e6 anything below half a million rounds to 0 or -0, which
            // leaves at most the sign.
            const KZVector3 place = GetPosition(object) / grain;
            lines.emplace_back((text + KZFormat(" at %.0f %.0f", place.x, place.y)).GetView());
        };
        for (Mob* mob : gMobSystem->GetMobs())
            if (mob && !mob->IsDead())
                add(KZFormat("%s of wave %u in state %u, speed %.0f, health %.0f of %.0f, shield %.0f, %zu "
                             "cores, load %.0f",
                             mob->GetDescription()->mMobName.GetUtf8Ptr(), mob->GetWaveId(),
                             static_cast<u32>(mob->GetState()),
                             mob->GetAuraPropertyValue(KZAuraProperty::Speed), mob->GetBaseHealth(),
                             mob->GetMaximumHealth(), mob->GetShieldTotal(), mob->GetCarriedCores().size(),
                             mob->GetRemainingPeriodicSubSpawnScore()),
                    mob);
        // The third number is 1 only if the core hangs on the very object that it names as its
        // holder, so a load that restored one without the other would show.
        for (const PowerCore* core : gPowerCoreSystem->GetCores())
            if (core)
                add(KZFormat("core housed %d, loose %d, held by its parent %d, on bone %d",
                             core->IsInHousing(), core->IsLoose(),
                             core->GetParent() && core->GetParent()->GetHandle() == core->GetHolder(),
                             core->GetParentBoneIndex()),
                    core);
        // Lost cores and waiting groups have no line of their own above, so they are compared as
        // totals.
        lines.push_back(KZFormat("%u cores, %u lost, %zu groups", gPowerCoreSystem->GetCoreCount(false),
                                 gPowerCoreSystem->GetNumCoresExited(1), gMobSystem->GetSpawnGroups().size())
                            .GetUtf8Ptr());
        return lines;
    }

    // One core is lost, one is loose and one is carried, and each kind of timer is running.
    void StartFight() {
        BuildLevel();
        const KZSafePtr<Mob> first = SpawnMob("glider");
        // The pointer turns null when the glider is gone. It has carried a core out by then, which
        // is the one lost core expected at the save.
        RunUntil([&] { return !first; });
        // Damage before the save makes a load that gave back full health or shields visible in the
        // summary.
        Damage(SpawnThief("warden"), 25);
        PowerCore* loose = gPowerCoreSystem->GetCores().back();
        // The slot is given up before the drop, so that the housing can offer it again.
        loose->ReleaseHousingSlot();
        loose->Drop();
        loose->SetPosition(GetTileCenter(5, 1));

        SpawnMob("strider"); // first, so that it stands in the middle of the gate and can charge straight on
        KZMessageData_MobSpawn request = MakeSpawn("pod", 2);
        request.mAbility = MobAbility::SpawnPeriodically;
        request.mSubMobTypes = {"skitter"};
        request.mSubMobCounts = {3};
        // The save comes about 2 seconds in, after the first batch at 1.7. The second batch is due
        // at 3.4, within the 1.8 seconds that run after the save, so a timer that restarted on
        // loading would change the number of mobs.
        request.mSubSpawnDelay = request.mSubSpawnInterval = 1.7f;
        SpawnMob(request);
        SpawnGroundMobsEvent event;
        event.mMobName = "colossus";
        event.mEntrySpawnName = event.mExitSpawnName = cSpawnName;
        event.mHealthScale = 0.5f;
        event.mCount = 2;
        // Longer than the 2 seconds before the save, so the group still has a mob to send and is
        // saved with its timer half run down.
        event.mSpawnInterval = 2.5f;
        event.mWaveId = event.mWaveBonus = 4;
        gMobSystem->AddGroundSpawnGroup(event);
        Damage(SpawnMob("brute"), 100);
        RunFor(2);
    }
};

TEST_F(Checkpoints, AFightGoesOnAsItWouldHave) {
    StartFight();
    KZStream saved;
    saved.OpenGrowingBuffer();
    ASSERT_TRUE(Serialize(&saved, true));
    const auto atSave = Summarize(0.01f);
    EXPECT_THAT(atSave, testing::IsSupersetOf({testing::HasSubstr("loose 1"), testing::HasSubstr("1 cores"),
                                               testing::HasSubstr("1 lost, 1 groups")}));
    // The fight first goes on without a load, which gives the result that each loaded fight has to
    // match.
    RunFor(1.8f);
    // The coarse grain drops the positions here, so small differences in movement do not matter,
    // while states, health and counts still have to agree.
    const auto later = Summarize(1e6f);

    // The second round shows that a load leaves no objects behind.
    u32 numObjects[2] = {};
    for (u32& count : numObjects) {
        ASSERT_TRUE(Load(saved, saved.GetSize()));
        EXPECT_EQ(Summarize(0.01f), atSave);
        RunFor(1.8f);
        EXPECT_EQ(Summarize(1e6f), later);
        // Taken at the same point in both rounds. The first round is the yardstick, because the
        // world before it was not itself the result of a load.
        count = gpObjectManager->GetNumLiveObjects();
    }
    EXPECT_EQ(numObjects[1], numObjects[0]);

    EXPECT_TRUE(
        RunUntil([] { return gMobSystem->GetMobs().empty() && gMobSystem->GetSpawnGroups().empty(); }));
    // All six cores are carried out in the end, including the one lost before the save, so every
    // slot of the housing is free.
    EXPECT_EQ(gPowerCoreSystem->GetNumCoresExited(1), 6);
    EXPECT_EQ(GetHousing()->GetNumFreeSlots(), GetHousing()->mMaxCores);
}

TEST_F(Checkpoints, TruncatedOnesAreRefused) {
    StartFight();
    KZStream saved;
    saved.OpenGrowingBuffer();
    ASSERT_TRUE(Serialize(&saved, true));
    const ExpectedAssertions expected;
    // Cuts off 1, 212, 423 and so on up to 8863 bytes. The step is not a multiple of four, so the
    // cuts fall on every offset within a four-byte field. The save has to be longer than the
    // largest cut, as the unsigned subtraction would wrap around.
    for (u64 missing = 1; missing < 9000; missing += 211) {
        EXPECT_FALSE(Load(saved, saved.GetSize() - missing)) << missing;
        // Lets the game update whatever the failed load left behind, which is when a half-read
        // object would do harm.
        RunFrames(4);
        // The game clears the mobs and cores through their systems, so none may be left outside the lists.
        for (KZGameObject* object : gpObjectManager->GetGameObjects())
            EXPECT_TRUE(!object->IsA(Mob::cTypeHash) ||
                        std::ranges::count(gMobSystem->GetMobs(), object, &KZSafePtr<Mob>::Get))
                << missing;
    }
    mComplaints.clear();
}

// Ends the record with the object's place, and reads it into a new object.
template <class Class>
Class* ReadAs(Bytes& bytes, Class* original) {
    // The qualified call writes only the part of the base class, not the whole record of a mob or
    // core. The caller must have added the fields of the class itself before.
    original->KZGameObject3D::Serialize(&bytes.mContext, &bytes.mStream, true);
    const std::string record = bytes.Get();
    KZStream stream;
    stream.AttachBuffer(record.data(), record.size());
    KZSerializeContext context;
    Class* copy = KZCreate<Class>();
    EXPECT_TRUE(copy->Serialize(&context, &stream, false));
    EXPECT_EQ(stream.GetBytesLeft(), 0u);
    // The place is read last, so it comes out right only if all the fields before it had the
    // expected sizes.
    EXPECT_EQ(copy->GetWorldPlacement().mPosition, original->GetWorldPlacement().mPosition);
    return copy;
}

TEST_F(Checkpoints, MobsAndCoresOfOlderVersionsAreRead) {
    BuildLevel();
    Mob* walker = SpawnMob("drifter");
    RunFor(3);
    const u32 state = static_cast<u32>(walker->GetState());
    for (const u32 version : {1u, 2u, 3u}) {
        SCOPED_TRACE(version);
        Bytes bytes;
        // The fields are written by hand in the order in which a mob reads them. Each value needs
        // the type of its field, hence the suffixes and the cast of the state.
        bytes.Add(version, KZString("drifter"), 0u, true, state, state, false, KZString(cHousingName), 1.0f);
        bytes.Add(false, false); // neither dead nor despawned
        // Only version 3 has the wave. A mob read from an older record has to end up with wave 0.
        if (version >= 3)
            bytes.Add(7u);
        bytes.Add(0u, 1.0f);
        if (version >= 2)
            bytes.Add(1.0f);
        bytes.Add(2u);
        // Versions 2 and 3 have this block and the extra number above, so a record of version 1
        // skips all three conditional parts.
        if (version >= 2)
            bytes.Add(false, 0u, 0u, 0u, 0.0f, 0.0f, 0.0f, 0.0f);
        // This part is written by today's code, into the same stream and context as the fields
        // around it.
        walker->GetNetworkObject()->Serialize(&bytes.mContext, &bytes.mStream, true);
        const Mob* mob = ReadAs(bytes, walker);
        EXPECT_EQ(mob->GetWaveId(), version >= 3 ? 7u : 0u);
        EXPECT_EQ(mob->GetLastAttacker(), 2u);
        EXPECT_EQ(mob->GetMaximumHealth(), walker->GetMaximumHealth());
        EXPECT_EQ(mob->GetState(), walker->GetState());
    }

    // The core is made loose first, so that the network object written below describes a loose
    // one.
    PowerCore* loose = gPowerCoreSystem->GetCores().back();
    loose->ReleaseHousingSlot();
    loose->Drop();
    loose->SetPosition(GetTileCenter(5, 1));
    Bytes bytes;
    bytes.Add(1u, loose->GetDescription()->mPowerCoreName, true, u64{0}, 0);
    loose->GetNetworkObject()->Serialize(&bytes.mContext, &bytes.mStream, true);
    EXPECT_TRUE(ReadAs(bytes, loose)->IsLoose());
}

TEST_F(Checkpoints, ASpawnGroupOfTheFirstVersionIsRead) {
    // The length is given because the data contains zero bytes, and the string would otherwise end
    // at the first of them.
    const std::string bytes(
        "\1\0\0\0"
        "\3\0\0\0bug\2\0\0\0in\3\0\0\0out"
        "\0\0\0\x40\5\0\0\0\0\0\0\x3F\0\0\x40\x40\0\0\x80\x3F",
        44);
    KZStream stream;
    stream.AttachBuffer(bytes.data(), bytes.size());
    KZSerializeContext context;
    SpawnGroup group;
    ASSERT_TRUE(group.Serialize(&context, &stream, false));
    EXPECT_EQ(stream.GetBytesLeft(), 0u);
    EXPECT_EQ(group.mExitSpawnName, "out");
    EXPECT_EQ(std::tuple(group.mSpawnInterval, group.mRemainingCount, group.mSpawnTimer, group.mHealthScale),
              std::tuple(2.0f, 5, 0.5f, 3.0f));
}

} // namespace
