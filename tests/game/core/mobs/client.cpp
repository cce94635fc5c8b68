// Mobs and cores on a machine that only follows the host.

#include "tests/game/core/mobs/mobtest.h"

#include "engine/audio/kzaudiomanager.h"
#include "engine/fileio/kzstream.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kznetworkmanager.h"
#include "game/core/descriptions/missionevents.h"

namespace {

// While one exists, this machine is a client. It sends nothing and lets every message through, so whatever
// happens to a mob without a message from the test is the mob's own doing.
class ClientRole : public KZNetworkManager {
public:
    ClientRole() {
        mpNetworkGame = &mGame;
        gpNetworkManager = this;
    }
    // Tests that need both roles keep the client in a block, and whatever follows runs without a
    // network manager again.
    ~ClientRole() override { gpNetworkManager = nullptr; }

private:
    struct Game : KZNetworkGame {
        // The second member is what makes a rival. Without this role the sound test expects none.
        i32 GetNumLobbyMembers() const override { return 2; }
        void Propagate(KZMessage*) override {}
    } mGame;
};

class Client : public MobTest {
protected:
    // Runs before a test creates its ClientRole, so the level and its cores are set up by a
    // machine that still decides for itself.
    Client() { BuildLevel(); }

    // Plays both ends of the connection, writing the source's snapshot and having the target read
    // it from the same stream. A snapshot has to fit into the 1024 bytes.
    static void Send(KZNetworkObject& source, KZSnapshotKind kind, KZMessageTarget* target) {
        KZStream stream;
        stream.AllocateBuffer(1024);
        source.SerializeSnapshot(kind, &stream, true);
        target->GetNetworkObject()->SerializeSnapshot(kind, &stream, false);
    }

    // Returns the client's copy of a mob that the host spawns. The host's own mob stays out of the way.
    Mob* Replicate(const char* name, f32 healthScale) {
        mHostMob.mMobName = name;
        mHostMob.mHealthScale = healthScale;
        mHostMob.mTargetHousingName = cHousingName;
        mHostMob.mExitSpawnName = cSpawnName;
        mHostMob.mSpawnPos = GetTileCenter(0, 1);
        // The two ids differ so that a mix-up would show. The copy takes the first as its player
        // and the second as its permissions.
        mHostMob.mPlayerId = 2;
        mHostMob.mSpawnPlayerId = 3;
        auto* mob = KZCreate<Mob>();
        Send(mHostMob, KZSnapshotKind::Full, mob);
        return mob;
    }

    // Keeps the values of the mob replicated last, so a test can change one and send it again.
    // Another call of Replicate overwrites them.
    MobNetworkObject mHostMob;
};

// A sound without a place seems to come from the player's own side.
TEST_F(Client, DoesNotHearTheRivalsSoundsAsItsOwn) {
    struct Sounds : KZAudioManagerNone {
        // Counts the cues instead of playing them, and returns an id that is new each time and
        // never zero.
        u64 PlayCue(const KZString&, RuntimeHandle) override { return ++mNumPlayed; }
        u64 mNumPlayed = 0;
    } sounds;
    KZAudioManager* const previous = std::exchange(gpAudioManager, &sounds);
    PowerCoreNetworkObject housed;
    housed.mHousingName = cHousingName;
    housed.mHousingSlot = static_cast<u16>(gPowerCoreSystem->GetCores()[0]->GetParentBoneIndex());
    housed.mCoreState = static_cast<i32>(PowerCoreState::Held);
    const auto isHeardFrom = [&](i32 players) {
        // Each call uses a fresh core and compares the count before and after, so sounds from
        // earlier calls do not matter.
        GetHousing()->mPlayerPermissions = players;
        auto* core = KZCreate<PowerCore>();
        Send(housed, KZSnapshotKind::Full, core);
        const u64 before = sounds.mNumPlayed;
        PlaySoundMissionEvent().Execute(core->GetHandle(), nullptr);
        return sounds.mNumPlayed > before;
    };
    EXPECT_TRUE(isHeardFrom(1)) << "there is no rival";
    {
        const ClientRole role;
        // On the client, a housing that belongs to player 1 alone is the rival's. With 2 or 3 this
        // machine's own player has a share in it, so the sound is heard.
        EXPECT_FALSE(isHeardFrom(1));
        EXPECT_TRUE(isHeardFrom(2));
        EXPECT_TRUE(isHeardFrom(3));
    }
    // The replacement lives on this function's stack, so the global must not keep pointing to it.
    gpAudioManager = previous;
}

TEST_F(Client, BuildsAMobFromItsSnapshotsAndScalesItsHealthOnce) {
    const ClientRole role;
    Mob* mob = Replicate("warden", 2);
    // The same snapshot arrives a second time. If the scale of 2 were applied to the health
    // already scaled, the mob would end up with four times the described health.
    Send(mHostMob, KZSnapshotKind::Full, mob);
    RunFrames(2);
    EXPECT_EQ(gMobSystem->GetMobs().size(), 1u);
    EXPECT_EQ(std::tuple(mob->mPlayerId, mob->mPlayerPermissions), std::tuple(2u, 3));
    EXPECT_EQ(mob->GetBaseHealth(), 2 * Describe("warden").mHealth);
    EXPECT_EQ(mob->GetShieldTotal(), 2 * Describe("warden").mDefaultAuras[0]->mStacks);

    mHostMob.mHealthScale = 3;
    Send(mHostMob, KZSnapshotKind::Full, mob);
    // A new scale also starts from the described health, which gives 3 times and not 2 times 3.
    EXPECT_EQ(mob->GetMaximumHealth(), 3 * Describe("warden").mHealth);
}

TEST_F(Client, DecidesNothingItself) {
    const ClientRole role;
    const KZSafePtr<Mob> pod = Replicate("pod", 1), walker = Replicate("glider", 1);
    // Has no effect here, because the death of a mob has to come from the host.
    Kill(walker);
    // Long enough for the walker to reach the housing and turn back. It heads for the exit but
    // takes no core and does not leave, so all six stay in play.
    RunFor(30);
    ASSERT_TRUE(pod && walker);
    EXPECT_FALSE(pod->IsDead() || walker->IsDead() || walker->IsDespawned());
    EXPECT_TRUE(walker->IsHeadingToExit());
    EXPECT_EQ(gPowerCoreSystem->CountCoresInPlay(1), 6);
}

TEST_F(Client, ACoreFollowsTheHostThereAndBack) {
    PowerCore* core = gPowerCoreSystem->GetCores()[0];
    PowerCoreNetworkObject housed;
    housed.mHousingName = cHousingName;
    housed.mHousingSlot = static_cast<u16>(core->GetParentBoneIndex());
    housed.mCoreState = static_cast<i32>(PowerCoreState::Held);
    housed.mCarrierHandle = 12345; // the housing has another handle on the host
    const u32 numFreeSlots = GetHousing()->GetNumFreeSlots();
    const MessageSpy returns(MessageType::PowerCoreReturnedToCoreHousing);

    const ClientRole role;
    Mob* mob = Replicate("drifter", 1);
    // The second round shows that the first left nothing behind that would block another capture
    // or return.
    for (u32 round = 1; round <= 2; ++round) {
        auto* capture = KZCreate<KZMessageData_CoreCapture>();
        capture->mHandle = mob->GetHandle();
        capture->mCoreHandle = core->GetHandle();
        // The client does not work out the capture itself. The core changes its parent because
        // this message says so.
        KZPost<MessageType::MobCapturedPowerCore>(cNoHandle, cSubscribers, capture);
        EXPECT_EQ(core->GetParent(), mob);
        auto* release = KZCreate<KZMessageData_PropagatedMessage>();
        release->mHandle = mob->GetHandle();
        KZPost<MessageType::MobReleasedPowerCores>(cNoHandle, cSubscribers, release);
        RunFor(1);
        EXPECT_TRUE(core->IsLoose());

        // The host's core is home before this one.
        Send(housed, KZSnapshotKind::Full, core);
        // A repeated snapshot must not report another return, so the count still equals the round.
        Send(housed, KZSnapshotKind::Full, core);
        EXPECT_TRUE(core->IsInHousing());
        EXPECT_EQ(core->GetParentBoneIndex(), housed.mHousingSlot);
        EXPECT_EQ(returns.GetCount(), round);
    }
    // A slot that was taken twice or not given back in either round would change this number.
    EXPECT_EQ(GetHousing()->GetNumFreeSlots(), numFreeSlots);
}

} // namespace
