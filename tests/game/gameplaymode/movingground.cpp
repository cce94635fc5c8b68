// What becomes of drifters and cores when the ground moves under them. In Salt Gate the winch tows a bridge away.

#include "engine/threads/kzframeclock.h"
#include "game/core/mobs/mob.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/roads/roadblock.h"
#include "tests/game/gameplaymode/landfall.h"

namespace {

constexpr f32 cBridgeStart = 90.0f, cBridgeEnd = 330.0f; // along x
constexpr f32 cHome = 90.0f, cLanding = -90.0f;          // across it
constexpr f32 cReach = 45.0f;                            // how far from the middle of the road drifters walk

KZSafePtr<Mob> SpawnDrifter(f32 x) {
    KZMessageData_MobSpawn spawn;
    spawn.mMobName = "drifter";
    spawn.mHealthScale = 100.0f;
    spawn.mEntrySpawnName = spawn.mExitSpawnName = "gate";
    spawn.mUseSpawnPos = true;
    spawn.mSpawnPos = {x, cHome, 0.0f};
    KZPost<MessageType::MobSpawn>(cNoHandle, cSubscribers, spawn);
    return gMobSystem->GetMobs().back();
}

f32 GetBridge() {
    for (const RoadBlock* block : GetSessionWorld()->mRoadBlocks)
        if (block && !block->mTransforms.empty())
            return cHome + block->GetPosition().y - block->mTransforms[0].mTargetPosition.y;
    return cHome;
}

// Between the banks there is no other ground than the bridge.
void ExpectNobodyOnTheWater() {
    const auto check = [](const KZGameObject3D* object, const char* what) {
        const KZVector3 position = object ? object->GetWorldPlacement().mPosition : KZVector3();
        if (position.x < cBridgeStart + cReach || position.x > cBridgeEnd - cReach)
            return;
        EXPECT_NEAR(position.y, GetBridge(), cReach) << what << " at x = " << position.x;
    };
    for (const Mob* mob : gMobSystem->GetMobs())
        check(mob, "a drifter");
    for (const PowerCore* core : gPowerCoreSystem->GetCores())
        check(core, "a core");
}

Until GoBack(i32 count, bool isHome) {
    KZPost<MessageType::CheckpointBack>(cNoHandle, cSubscribers, count, false);
    return Within(5, "the checkpoint",
                  [=] { return IsPlaying() && (isHome ? GetBridge() == cHome : GetBridge() > 0.0f); });
}

Until UntilBridgeIsAt(f32 place) {
    return Within(10, "the bridge", [=] {
        ExpectNobodyOnTheWater();
        return GetBridge() <= place || testing::Test::HasFailure();
    });
}

TEST(MovingGround, CarriesDriftersAndCoresAndIsNotWalkedOnWhereItWas) {
    Play([]() -> GameScript {
        const MissionChoice saltGate = {.mAssetName = "Beta/SaltGate.mission"};
        co_await StartMission(saltGate);
        const f32 numCores = GetStat(KZStat::NumPowerCoresInHousing);
        KZSafePtr<Mob> thief = SpawnDrifter(200.0f);
        SpawnDrifter(120.0f);
        SpawnDrifter(20.0f);
        co_await Frames(20);
        auto* capture = KZCreate<KZMessageData_CoreCapture>();
        capture->mHandle = thief->GetHandle();
        capture->mCoreHandle = gPowerCoreSystem->GetCores()[0]->GetHandle();
        KZPost<MessageType::MobCapturedPowerCore>(thief->GetHandle(), cSubscribers, capture);
        KZPost<MessageType::TriggerBlockTransformationEvent>(cNoHandle, cSubscribers, KZString("tow_bridge"));
        co_await UntilBridgeIsAt(30.0f);
        GetGameplayMode().SaveCheckpoint();
        // In a long frame the routes are recalculated before the bridge lands.
        co_await UntilBridgeIsAt(0.0f);
        gTimeScale = 3.0f;
        gpGameManager->SetFixedFrameTime(1.0f);
        co_await Frames(1);
        gpGameManager->SetFixedFrameTime(cFrameTime);
        co_await Frames(1);
        gTimeScale = 1.0f;
        co_await UntilBridgeIsAt(cLanding);
        const KZSafePtr<Mob> last = SpawnDrifter(20.0f);
        co_await Within(20, "the new way", [&] {
            ExpectNobodyOnTheWater();
            return last->GetWorldPlacement().mPosition.x > cBridgeEnd || testing::Test::HasFailure();
        });

        // The same from the middle of the towing on. This time the thief dies on the bridge.
        co_await GoBack(1, false);
        EXPECT_EQ(gMobSystem->GetMobs().size(), 3u);
        co_await UntilBridgeIsAt(0.0f);
        for (const Mob* mob : gMobSystem->GetMobs()) {
            auto* died = KZCreate<KZMessageData_MobDied>();
            died->mHandle = mob->GetHandle();
            KZPost<MessageType::MobDied>(cNoHandle, cSubscribers, died);
        }
        co_await UntilBridgeIsAt(cLanding);
        co_await Within(60, "the core's return", [=] {
            ExpectNobodyOnTheWater();
            return GetStat(KZStat::NumPowerCoresInHousing) == numCores || testing::Test::HasFailure();
        });

        // Whoever goes back to the start during the towing finds the bridge at its place, and it can be walked on.
        co_await GoBack(1, false);
        co_await GoBack(-1, true);
        const KZSafePtr<Mob> first = SpawnDrifter(20.0f);
        co_await Within(8, "the short way", [&] {
            ExpectNobodyOnTheWater();
            return first->GetWorldPlacement().mPosition.x > cBridgeEnd || testing::Test::HasFailure();
        });
    });
}

} // namespace
