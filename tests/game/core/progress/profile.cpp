/*
 * Checks that stats, an item and a choice made in the menus survive in the player's profile.
 * SaveProgress writes a profile in one run of the game, Restart begins the next one, and Describe
 * puts the state into a line that tests compare. The fixture stands in for the menus, so that
 * their part of the profile is simply a string.
 */
#include "engine/online/kzitems.h"
#include "game/core/progress/userprofile.h"
#include "host/online/client.h"
#include "tests/game/core/missions/missionworld.h"
#include "tests/reports.h"

namespace {

class Profile : public MissionWorld, public GameMenus {
protected:
    Profile() { gpGameMenus = this; }
    ~Profile() override { gpGameMenus = nullptr; }

    // Serves both ways: a save writes mChoice and a load overwrites it.
    bool SerializeProfileData(KZSerializeContext* context, KZStream* stream, bool isWriting) override {
        return KZSerialize(context, stream, isWriting, &mChoice);
    }

    void SaveProgress() {
        Start();
        Run([&] {
            gpStatsManager->SetStatValue(1, KZStat::TotalGoldMedalsEarnedSP, 2.0f);
            // Not kept in the profile: after a restart the score is expected to be 0, while the
            // medals come back.
            gpStatsManager->SetStatValue(1, KZStat::Score, 99.0f);
            // A named stat goes into the profile only with this option.
            gpStatsManager->SetNamedStatSaveOptions("total:mcl:Test", cStatSaveOption_Profile);
            gpStatsManager->SetNamedStatValue(1, "total:mcl:Test", 6.0f);
            gpOnlineManager->GetItems()->AwardInternalItem(101);
            mChoice = "hard";
            EXPECT_TRUE(Create<UserProfile>()->SerializeProfile(0, true, false));
        });
    }

    // The fixture outlives the restart, so its choice is reset by hand. Otherwise the old value
    // would pass for a loaded one.
    void Restart(const char* options = "") {
        Start(options);
        mChoice = "default";
    }

    std::string Describe() const {
        return std::string(KZFormat("gold %g, score %g, best %g, item %d, %s",
                                    GetStat(1, KZStat::TotalGoldMedalsEarnedSP), GetStat(1, KZStat::Score),
                                    GetStat(1, "total:mcl:Test"), gpOnlineManager->GetItems()->HasItem(101),
                                    mChoice.GetUtf8Ptr()));
    }

    KZString mChoice;
};

} // namespace

TEST_F(Profile, ProgressSurvivesASaveBeforeAnyMissionIsPlayed) {
    SaveProgress();
    // The second round loads what the first one saved after loading, so anything lost on the way
    // through shows up there.
    for (int run = 0; run < 2; ++run) {
        Restart();
        Run([&] {
            auto* profile = Create<UserProfile>();
            EXPECT_TRUE(profile->SerializeProfile(0, false, false));
            EXPECT_EQ(Describe(), "gold 2, score 0, best 6, item 1, hard");
            EXPECT_TRUE(profile->SerializeProfile(0, true, false));
        });
    }
    // The option clears the stats, but not the item or the choice.
    Restart("-reset_stats");
    Run([&] {
        EXPECT_TRUE(Create<UserProfile>()->SerializeProfile(0, false, false));
        EXPECT_EQ(Describe(), "gold 0, score 0, best 0, item 1, hard");
    });
}

TEST_F(Profile, IsNotMissedAtTheFirstStart) {
    Restart();
    Run([&] {
        auto* profile = Create<UserProfile>();
        // Without a file the load succeeds and reports no failure.
        EXPECT_THAT(ReportsOf([&] { EXPECT_TRUE(profile->SerializeProfile(0, false, false)); }),
                    testing::Not(testing::HasSubstr("Failed")));
    });
}

TEST_F(Profile, ADamagedFileChangesNothingAndIsKept) {
    SaveProgress();
    Restart();
    Run([&] {
        // A load that fails must not announce a profile.
        Listen({MessageType::UserProfileLoaded}, [](KZMessage*) { ADD_FAILURE(); });
        host::online::Profile& store = KZGetOnlineClient()->GetProfile();
        const std::string intact = store.ReadFile(UserProfile::cFileName).value();
        // One file with a changed byte, one with bytes too many, and then files cut off after 1,
        // 4, 7 and so on bytes.
        std::vector<std::string> damaged = {std::string(intact).replace(4, 1, "\x03"), intact + "more"};
        for (size_t size = 1; size < intact.size(); size += 3)
            damaged.push_back(intact.substr(0, size));

        auto* profile = Create<UserProfile>();
        const auto getKeptName = [](size_t index) {
            return "profile\\user.profile.unreadable" + std::to_string(index + 1);
        };
        for (const std::string& bytes : damaged) {
            store.WriteFile(UserProfile::cFileName, bytes);
            EXPECT_THAT(ReportsOf([&] { EXPECT_FALSE(profile->SerializeProfile(0, false, false)); }),
                        testing::HasSubstr("User profile serialize failed."));
            // Checked after each file, as a load that stops halfway must not leave part of the
            // progress behind.
            ASSERT_EQ(Describe(), "gold 0, score 0, best 0, item 0, default") << bytes.size();
        }
        // Saving twice must not overwrite or remove the damaged files that were kept.
        for (int save = 0; save < 2; ++save)
            EXPECT_TRUE(profile->SerializeProfile(0, true, false));
        // Each damaged file is kept whole under a number of its own, counted from 1, and the
        // player is told its name.
        for (size_t i = 0; i < damaged.size(); ++i) {
            EXPECT_EQ(store.ReadFile(getKeptName(i)), damaged[i]);
            EXPECT_THAT(std::string(gpOnlineManager->GetToldTexts().at(i)),
                        testing::HasSubstr("online.db as \"" + getKeptName(i) + "\""));
        }
        // There is one copy for each damaged file and none for the saves.
        EXPECT_FALSE(store.ReadFile(getKeptName(damaged.size())));
    });
}

TEST_F(Profile, TowersBuiltAreCountedOnWithoutAFile) {
    Start();
    // The count goes straight into the online client's stats and no profile is saved, so after the
    // restart it can come only from there.
    Run([] { KZGetOnlineClient()->GetProfile().SetStats({{"total:tb:gun:0", 5.0f}}); });
    Restart();
    Run([&] { EXPECT_TRUE(Create<UserProfile>()->SerializeProfile(0, false, false)); });
    // Waits for the value, as it need not be there yet when the load returns.
    Await([] { return GetStat(1, "total:tb:gun:0") == 5.0f; });
}
