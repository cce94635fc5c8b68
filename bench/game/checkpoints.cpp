// A checkpoint's cost must grow no faster than the battle that it holds.

#include "bench/ratio.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kzpost.h"
#include "game/gameplaymode/gameplaymode.h"
#include "tests/play/gamedriver.h"
#include "tests/playerfolder.h"

namespace {

// Fills a mission with mobs, then saves and loads a checkpoint of that battle five times and keeps
// the best time of each. The script runs with 1,500 mobs and then, in the same game, with 6,000
// after starting the mission again. What is reported is the ratio between the two runs, so the
// speed of the machine largely cancels out.
constexpr u32 cSmallBattle = 1500; // mobs

struct Cost {
    double mSave = 1e30, mLoad = 1e30;
};

GameScript Measure(u32 numMobs, Cost* cost) {
    const MissionChoice landfall = {"Beta/Landfall.mission"};
    co_await StartMission(landfall);
    KZMessageData_MobSpawn spawn;
    spawn.mMobName = "warden";
    spawn.mHealthScale = 1.0f;
    spawn.mEntrySpawnName = "entry";
    spawn.mExitSpawnName = "exit";
    for (u32 i = 1; i <= numMobs; ++i) {
        KZPost<MessageType::MobSpawn>(cNoHandle, cSubscribers, spawn);
        // Waits a frame after every hundredth mob, so 1,500 spawns are spread over 15 frames.
        co_await Frames(i % 100 == 0);
    }

    GameplayMode& mode = GetGameplayMode();
    for (u32 turn = 0; turn < 5; ++turn) {
        cost->mSave = std::min(cost->mSave, bench::Seconds([&] { mode.SaveCheckpoint(); }));
        // Going back clears the old objects, and reads the checkpoint once they are gone. This times the reading.
        mode.GoBackCheckpoints(1, false);
        // Takes back a load that is already posted, so that the one posted inside the timer below
        // does the reading.
        gpMessageManager->CancelMessages(MessageType::CheckpointLoad, cNoHandle);
        co_await Frames(2);
        const i32 latest = static_cast<i32>(mode.GetCheckpoints().GetCount()) - 1;
        cost->mLoad =
            std::min(cost->mLoad, bench::Seconds([&] {
                         KZPost<MessageType::CheckpointLoad>(cNoHandle, cSubscribers, latest, false);
                     }));
        // The next turn may save only once the loaded battle is playing again.
        co_await Until(&IsPlaying);
    }
    const CheckpointStore& store = mode.GetCheckpoints();
    std::printf("%u mobs: %zu bytes, saved in %.2f ms, loaded in %.2f ms\n", numMobs,
                store.Get(store.GetCount() - 1).size(), cost->mSave * 1e3, cost->mLoad * 1e3);
}

} // namespace

int main() {
    const TemporaryPlayerFolder folder;
    return RunGame({}, []() -> GameScript {
        Cost small, large;
        co_await Measure(cSmallBattle, &small);
        co_await Measure(4 * cSmallBattle, &large);
        // A cost in proportion to the mobs gives 4, so 5.0 leaves a quarter on top.
        bench::Report("saving a checkpoint of 4 times the size", large.mSave / small.mSave, 5.0);
        bench::Report("loading a checkpoint of 4 times the size", large.mLoad / small.mLoad, 5.0);
    });
}
