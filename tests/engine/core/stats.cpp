/*
 * Checks the statistics of a player: counting within bounds, access by name, and saving by mask.
 * Write() and Read() turn a manager into a string of bytes and back, so a test can compare the
 * bytes, shorten them or make them up. The mask passed to them selects by the save options of each
 * statistic what takes part.
 */
#include "engine/core/kzstatsmanager.h"

#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"

#include <gtest/gtest.h>

namespace {

constexpr u32 cPlayer = 1;

std::string Write(KZStatsManager& stats, u32 saveMask) {
    KZStream stream;
    KZSerializeContext context;
    stream.AllocateBuffer(4096);
    EXPECT_TRUE(stats.SerializeStats(&context, &stream, true, saveMask));
    // Takes only the bytes written, not the whole buffer. The explicit length matters because the
    // data contain zero bytes.
    return {reinterpret_cast<const char*>(stream.GetBuffer()), stream.GetPosition()};
}

bool Read(KZStatsManager& stats, const std::string& bytes, u32 saveMask) {
    KZStream stream;
    KZSerializeContext context;
    stream.AttachBuffer(bytes.data(), bytes.size());
    return stats.SerializeStats(&context, &stream, false, saveMask);
}

TEST(Stats, CountWithinTheirBounds) {
    KZStatsManager stats;
    EXPECT_EQ(stats.GetStatValue(cPlayer, KZStat::Score), cMissingStat);
    // Lowering a missing value must not create it.
    stats.DecrementStatValue(cPlayer, KZStat::Resources, 5.0f);
    EXPECT_FALSE(stats.HasStat(cPlayer, KZStat::Resources));

    // The first increment may exceed the bound.
    stats.IncrementStatValue(cPlayer, KZStat::TowersBuilt, 9.0f, 5.0f);
    EXPECT_EQ(stats.GetStatValue(cPlayer, KZStat::TowersBuilt), 9.0f);
    stats.IncrementStatValue(cPlayer, KZStat::TowersBuilt, 5.0f, 10.0f);
    // 9 + 5 = 14 is cut down to the bound of 10.
    EXPECT_EQ(stats.GetStatValue(cPlayer, KZStat::TowersBuilt), 10.0f);
    stats.SetStatValue(cPlayer, KZStat::Resources, 30.0f);
    stats.DecrementStatValue(cPlayer, KZStat::Resources, 50.0f);
    // 30 - 50 stops at 0.
    EXPECT_EQ(stats.GetStatValue(cPlayer, KZStat::Resources), 0.0f);

    stats.SetNamedStatValue(cPlayer, "Built:gun", 3.0f);
    stats.SetNamedStatValue(cPlayer, "Builder", 4.0f);
    // The colon is part of the pattern, so "Builder" keeps its value.
    stats.SetNamedStatsMatching(cPlayer, "Built:*", 0.0f);
    EXPECT_EQ(stats.GetNamedStatValue(cPlayer, "Built:gun"), 0.0f);
    EXPECT_EQ(stats.GetNamedStatValue(cPlayer, "Builder"), 4.0f);

    KZStat id = KZStat::Score;
    EXPECT_TRUE(KZStatsManager::GetStatIdByName("MaxCoreRecaptureFrenzyCount", &id));
    EXPECT_EQ(static_cast<i32>(id), 5056);
    EXPECT_FALSE(KZStatsManager::GetStatIdByName("score", &id));
}

TEST(Stats, SaveWhatTheMaskSelects) {
    KZStatsManager stats;
    // The version 2 comes first, as four bytes with the lowest in front. The lengths are given
    // because a plain literal would end at its first zero byte.
    EXPECT_EQ(Write(stats, 0xFFFFFFFF), std::string("\2\0\0\0\1", 5) + std::string(16, '\0'));

    stats.SetStatValue(cPlayer, KZStat::Score, 7.0f);              // options 1
    stats.SetStatValue(cPlayer, KZStat::TotalTowersBuiltSP, 2.0f); // 2
    stats.SetStatValue(cPlayer, KZStat::TotalTowersSoldSP, 3.0f);  // 10
    stats.SetNamedStatSaveOptions("Medals", cStatSaveOption_Profile);
    stats.SetNamedStatValue(cPlayer, "Medals", 5.0f);
    stats.SetNamedStatArray(cPlayer, "Medals", {1.0f, 2.0f});
    stats.SetStatArray(cPlayer, KZStat::ScoreOverTime, {4.0f});
    const std::string saved = Write(stats, cStatSaveOption_Profile);
    // Behind the first five bytes stand one player, the handle 1 and two values. Score was set as
    // well, but its options do not match the mask, so it is not counted.
    EXPECT_EQ(saved.substr(5, 12), std::string("\1\0\0\0\1\0\0\0\2\0\0\0", 12));

    KZStatsManager loaded;
    // An array that the saved bytes lack, though the mask selects it. Reading clears such arrays
    // before it fills in the new ones.
    loaded.SetNamedStatSaveOptions("Old", cStatSaveOption_Profile);
    loaded.SetNamedStatArray(cPlayer, "Old", {9.0f});
    loaded.SetStatArray(cPlayer, KZStat::ScoreOverTime, {8.0f});
    ASSERT_TRUE(Read(loaded, saved, cStatSaveOption_Profile));
    EXPECT_FALSE(loaded.HasStat(cPlayer, KZStat::Score));
    EXPECT_EQ(loaded.GetStatValue(cPlayer, KZStat::TotalTowersSoldSP), 3.0f);
    // Arrives although this manager was never told the save options of "Medals".
    EXPECT_EQ(loaded.GetNamedStatValue(cPlayer, "Medals"), 5.0f);
    EXPECT_EQ(loaded.GetNamedStatArray(cPlayer, "Medals"), (KZArray<f32>{1.0f, 2.0f}));
    EXPECT_EQ(loaded.GetNamedStatArraySize(cPlayer, "Old"), 0);
    // Not selected by the mask, so the 4 was never saved and the 8 is not cleared.
    EXPECT_EQ(loaded.GetStatArray(cPlayer, KZStat::ScoreOverTime), KZArray<f32>{8.0f});
}

TEST(Stats, DamagedBlocksChangeNothing) {
    KZStatsManager stats;
    stats.SetNamedStatSaveOptions("Medals", cStatSaveOption_Profile);
    stats.SetStatValue(cPlayer, KZStat::TotalTowersBuiltSP, 2.0f);
    stats.SetNamedStatArray(cPlayer, "Medals", {1.0f, 2.0f});
    const std::string saved = Write(stats, cStatSaveOption_Profile);

    // Differs from the saved 2, so a block that was applied in part would show.
    stats.SetStatValue(cPlayer, KZStat::TotalTowersBuiltSP, 6.0f);
    // Tries each shorter length, from no bytes at all to all but the last, so the cut falls once
    // into every field.
    for (size_t size = 0; size < saved.size(); ++size)
        EXPECT_FALSE(Read(stats, saved.substr(0, size), cStatSaveOption_Profile)) << size;
    EXPECT_EQ(stats.GetStatValue(cPlayer, KZStat::TotalTowersBuiltSP), 6.0f);
    EXPECT_EQ(stats.GetNamedStatArraySize(cPlayer, "Medals"), 2);

    // Nothing can be read from an unknown version, but it clears the saved arrays all the same.
    EXPECT_TRUE(Read(stats, std::string("\3\0\0\0", 4), cStatSaveOption_Profile));
    EXPECT_EQ(stats.GetNamedStatArraySize(cPlayer, "Medals"), 0);
}

} // namespace
