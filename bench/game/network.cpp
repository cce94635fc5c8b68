// What the host of a match sends: in the busiest wave of Rivals, and for mobs that merely walk.

#include "bench/ratio.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kzplayers.h"
#include "tests/play/networkplay.h"

namespace {

// Measures the traffic between two machines in two matches. In the first, both machines run the
// same script while a relay counts the bytes, and the authority compares 10 walking mobs with 500.
// The second plays a plan of towers for both players and takes its peak rate. The second match is
// played only if the first succeeds.
constexpr u32 cMeasuredSteps = 200;
constexpr f64 cBytesPerSecondBudget = 64 << 10; // half a megabit a second

GameScript WatchMobsWalk(Machines& machines) {
    co_await UntilInRealTime(120.0f, &IsPlaying);
    u32 step = 0;
    const auto steps = [&](u32 count) {
        // The end is fixed when the wait is made, while the count runs on in the shared variable.
        // From step 0 with a count of 80, the 81st check ends the wait.
        return Until([&machines, &step, end = step + count] {
            machines.KeepPace(step);
            return ++step > end;
        });
    };
    f64 bytesPerSecond[2];
    for (const u32 round : {0, 1}) {
        KZMessageData_MobSpawn spawn;
        spawn.mMobName = "drifter";
        spawn.mHealthScale = 1.0f;
        spawn.mEntrySpawnName = "entry";
        spawn.mExitSpawnName = "exit";
        // Only the authority spawns, but both machines go through the same waits. The second round
        // adds 490 mobs to the ten of the first.
        for (u32 i = 0; IsAuthority() && i < (round == 0 ? 10 : 490); ++i)
            KZPost<MessageType::MobSpawn>(cNoHandle, cSubscribers, spawn);
        co_await steps(80);
        // Read only now, so that the bytes of the spawns and of the 80 steps after them are
        // subtracted.
        const u64 before = machines.GetRelayedBytes();
        co_await steps(cMeasuredSteps);
        bytesPerSecond[round] =
            static_cast<f64>(machines.GetRelayedBytes() - before) / (cMeasuredSteps * cFrameTime);
    }
    if (IsAuthority()) {
        std::printf("10 walking mobs: %.0f bytes a second; 500: %.0f\n", bytesPerSecond[0],
                    bytesPerSecond[1]);
        bench::Report("network: bytes for 500 walking mobs against 10", bytesPerSecond[1] / bytesPerSecond[0],
                      1.5);
    }
    co_await machines.Meet();
}

bool MeasureWalking() {
    Machines machines;
    const u16 port = Machines::FindFreePort();
    // The second machine connects to this port instead of the first one's, which puts the relay
    // between them.
    const u16 relayPort = machines.StartRelay(port, false);
    for (const u32 index : {0u, 1u}) {
        machines.Start(index, [&] {
            return RunGame(GetDirectOptions({}, index, index == 0 ? port : relayPort),
                           [&] { return WatchMobsWalk(machines); }) == 0;
        });
    }
    return machines.Wait(0) && machines.Wait(1);
}

// Both players fill the middle of their side with towers, so the match is long and has many hits.
bool MeasureBusiestWave() {
    Plan plan = {.mMission = {.mAssetName = "Beta/Rivals.mission"}, .mIsForTwoMachines = true};
    const std::pair<const char*, KZVector2> towers[] = {
        {"gun", {-35, 3}},     {"inferno", {-35, -4}}, {"laser", {-32, 3}},    {"gun", {-32, -1}},
        {"cannon", {-35, -1}}, {"tesla", {-32, -4}},   {"inferno", {-26, -4}}, {"laser", {-26, 0}}};
    // Player 2's towers stand 58 voxels further along x: the first gun is at -1050 for player 1
    // and at 690 for player 2.
    for (const u32 playerId : {1u, 2u}) {
        for (const auto& [name, voxel] : towers)
            plan.mActions.push_back(
                {.mPlayerId = playerId,
                 .mPlace = {30.0f * (voxel.x + (playerId == 2 ? 58.0f : 0.0f)), 30.0f * voxel.y},
                 .mName = name});
    }
    const f64 bytesPerSecond = PlayOnTwoMachines(plan, {}, {}).mBusiestBytesPerSecond;
    std::printf("the busiest wave: %.0f bytes a second\n", bytesPerSecond);
    bench::Report("network: the busiest wave against 64 KiB a second", bytesPerSecond / cBytesPerSecondBudget,
                  1.0);
    // A match without any traffic counts as failed, and main then returns 1.
    return bytesPerSecond > 0.0;
}

} // namespace

int main() {
    return MeasureWalking() && MeasureBusiestWave() ? 0 : 1;
}
