/*
 * Plays the same fight with one job thread and then with eight, and demands exactly the same
 * health values from both. Fight builds its own Simulation from the options, so the two runs
 * differ only in the thread count.
 */
#include "tests/game/core/towers/towertest.h"

namespace {

// Enough towers for three parallel slices line a long road. Returns the health of every mob after each second.
std::vector<f32> Fight(const char* options) {
    Simulation simulation(options);
    const std::string pads = "  " + std::string(36, 'P');
    simulation.BuildLevel(
        {pads, pads + " ....", "G" + std::string(39, '.') + "HH.", pads + " .HH.", pads + " ...."});
    // Four rows of 36 pads take 144 towers, 16 of each of the nine types.
    for (u32 i = 0; i < 144; ++i)
        gTowerSystem->PlaceTowerOnBlock(cTowerTypes[i % 9], static_cast<u16>(i % 2), 1, simulation.GetPad(i));

    std::vector<f32> healths;
    for (u32 second = 0; second < 15; ++second) {
        for (u32 i = 0; i < 4; ++i)
            Simulation::SpawnMobAt(i % 2 ? "warden" : "strider", Simulation::GetTileCenter(1 + 9 * i, 2), 12);
        simulation.RunFor(1);
        for (const Mob* mob : gMobSystem->GetMobs())
            healths.push_back(mob ? mob->GetBaseHealth() : 0);
    }
    EXPECT_THAT(simulation.mComplaints, testing::IsEmpty());
    return healths;
}

TEST(TowerThreads, TheFightIsTheSameOnAnyNumberOfThreads) {
    const std::vector<f32> alone = Fight("-numjobthreads 1");
    // Two fights without damage would be equal as well, so the healths must vary widely.
    EXPECT_GT(std::set(alone.begin(), alone.end()).size(), 100u);
    EXPECT_EQ(Fight("-numjobthreads 8"), alone);
}

} // namespace
