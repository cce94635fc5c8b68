/*
 * Takes the online features through whole runs of the game: statistics with achievements, items,
 * and leaderboards. A test starts the online world, awaits a condition, and acts inside Run, while
 * listeners gather the resulting messages as text or counts. What has been stored outlasts a Stop,
 * so a later run in the same test builds on the earlier ones.
 */
#include "engine/online/kzachievementdescription.h"
#include "engine/online/kzachievements.h"
#include "engine/online/kzitems.h"
#include "engine/online/kzonlinestats.h"
#include "host/online/client.h"
#include "tests/engine/online/onlineworld.h"

using testing::ElementsAre;
using OnlineFeatures = OnlineWorld;

TEST_F(OnlineFeatures, StatisticsAndAchievementsSurviveUntilTheyAreReset) {
    // An achievement without tasks is accomplished at the first evaluation. The one without an ID
    // and the one with a blank task must never be reported, so "free" is the only name that
    // appears in the results.
    AddRecord<KZAchievementDescription>("free.achievement", [](auto& free) { free.mAchievementID = "free"; });
    AddRecord<KZAchievementDescription>("nameless.achievement", [](auto&) {});
    AddRecord<KZAchievementDescription>("never.achievement", [](auto& never) {
        never.mAchievementID = "never";
        never.mTaskDescriptions.push_back(KZCreate<KZAchievementTask>());
    });

    // Each run downloads, plays a mission in which a tower is sold, and reports what happened.
    const auto play = [&](const char* options, f32 storedVersion = 1.0f) {
        std::string events;
        Start(options);
        Await([] { return gpOnlineManager->GetAchievements()->IsLoaded(); });
        Run([&] {
            // With the default of 1.0 the stored profile is left as the previous run saved it.
            if (storedVersion != 1.0f)
                KZGetOnlineClient()->GetProfile().SetStats({{"Dev_OnlineStatVersion", storedVersion}});
            Listen({MessageType::OnlineStatsReceived, MessageType::StatsResetOccurred,
                    MessageType::AchievementAccomplished},
                   [&](KZMessage* message) {
                       // The read gives null for a message of another type, so a non-null result
                       // identifies an achievement and the type tells the other two apart.
                       const KZString* id = KZRead<MessageType::AchievementAccomplished>(message);
                       events += id                                                  ? std::string(*id) + " "
                                 : message->mType == MessageType::StatsResetOccurred ? "reset "
                                                                                     : "received ";
                   });
            // The local value is cleared first, so that a later total above 1 can only come from
            // the download. In the second run the stored 1 replaces this 0, and the sale makes it
            // 2.
            gpStatsManager->SetStatValue(1, KZStat::TotalTowersSoldSP, 0.0f);
            gpOnlineManager->GetStats()->RequestStats();
            // The answer must not arrive within the request itself. The frames that follow deliver
            // it, before the sale is counted on top.
            EXPECT_EQ(events, "");
            for (int frame = 0; frame < 3; ++frame)
                gpOnlineManager->Update(0.0f);
            gpStatsManager->IncrementStatValue(1, KZStat::TotalTowersSoldSP, 1.0f);
            gpOnlineManager->GetAchievements()->Evaluate();
            // Evaluating twice shows that an accomplished achievement is reported just once.
            gpOnlineManager->GetAchievements()->Evaluate();
            events += std::to_string(int(gpStatsManager->GetStatValue(1, KZStat::TotalTowersSoldSP)));
        });
        Stop();
        return events;
    };
    EXPECT_EQ(play(""), "received free 1");
    EXPECT_EQ(play(""), "received 2");
    EXPECT_EQ(play("-reset_achievements"), "received free 3");
    // Resetting the statistics leaves achievements alone: the count starts again at 1, but "free"
    // is not reported anew.
    EXPECT_EQ(play("-reset_stats"), "received reset 1");
    // A stored version of 1.4 is accepted and 1.6 is not, which fits rounding to the nearest whole
    // number, 1 and 2. A version that does not match resets the achievements as well, so "free"
    // comes back.
    EXPECT_EQ(play("", 1.4f), "received 2");
    EXPECT_EQ(play("", 1.6f), "received reset free 1");
}

TEST_F(OnlineFeatures, ItemsComeFromPlayTimeAndFromTheItemList) {
    const auto getItems = [] {
        KZArray<u32> items;
        gpOnlineManager->GetItems()->GetItems(&items);
        return items;
    };
    const std::string list = GetPlayerFolder() / "items.json";
    // Written before the start, so that the first load meets an entry that is not an object.
    // Loading must still finish, with no items.
    WriteFile(list, R"({"items": ["of the wrong shape"]})");
    Start();
    Await([] { return !gpOnlineManager->GetItems()->IsWaitingForItems(); });
    Run([&] {
        gpOnlineManager->GetItems()->SetAwardTable({{5, 0.0f}, {9, 3.0f}});
        KZPost<MessageType::AwardPlaytimeCredit>(cNoHandle, cSubscribers, 1u, 999.0f);
        EXPECT_THAT(getItems(), ElementsAre());
        // The credit adds up to 5999 and gives one item. It then returns to 0 instead of keeping a
        // remainder, and the next 5000 are enough for another.
        KZPost<MessageType::AwardPlaytimeCredit>(cNoHandle, cSubscribers, 1u, 5000.0f);
        EXPECT_THAT(getItems(), ElementsAre(9));
        EXPECT_EQ(gpStatsManager->GetStatValue(1, KZStat::OnlineItemPlaytimeCredit), 0.0f);
        KZPost<MessageType::AwardPlaytimeCredit>(cNoHandle, cSubscribers, 1u, 5000.0f);
        EXPECT_THAT(getItems(), ElementsAre(9, 9));
        EXPECT_THAT(gpOnlineManager->GetItems()->TakeNewItems(), ElementsAre(9)) << "The second is not new.";
    });
    // The list is written under another name and then renamed, so a reader finds either the old
    // file or the complete new one. The entry without a defindex becomes 0xFFFFFFFF, and listed
    // items come after the awarded ones.
    WriteFile(list + ".new", R"({"items": [{"defindex": 7, "itemid": "1"}, {}]})");
    std::filesystem::rename(list + ".new", list);
    Await([&] { return getItems() == KZArray<u32>{9, 9, 7, 0xFFFFFFFF}; });
}

TEST_F(OnlineFeatures, LeaderboardRequestsAreAnsweredInOrderWithRanksFriendsAndDetails) {
    Start();
    // Two more copies of the game on this machine share the store. Only the second one is a friend.
    const auto stranger = OpenAnotherCopy();
    const auto ally = OpenAnotherCopy();
    int uploaded = 0;
    const auto count = [&](const auto&) { ++uploaded; };
    const host::online::Call calls[] = {
        stranger->Write(host::online::UploadScore{"map", 900, true, ""}, count),
        ally->Write(host::online::UploadScore{"map", -3, true, ""}, count)};
    Run([&] { KZGetOnlineClient()->GetProfile().AddFriend(ally->GetUser()); });
    // The two copies have no frames of their own here, so their callbacks have to be run by hand
    // until both uploads are answered. The friend list must also have arrived, because a later
    // request depends on it.
    Await([&] {
        stranger->RunCallbacks();
        ally->RunCallbacks();
        return uploaded == 2 && !gpOnlineManager->GetCurrentUser()->GetFriends().empty();
    });

    KZLeaderboards* boards = gpOnlineManager->GetLeaderboards();
    std::vector<std::string> pages;
    Run([&] {
        const RuntimeHandle requester = Listen({}, [&](KZMessage* message) {
            const auto& [name, id, status] = *KZRead<MessageType::LeaderboardDataReady>(message);
            const LeaderboardListener* board = boards->FindLeaderboard(name);
            KZString page = KZFormat("%u status %u of %d:", id, status, board->GetTotalEntryCount());
            // The entry past the last one is null, which ends the loop. An empty board therefore
            // still gives a page, with nothing after the colon.
            for (u32 i = 0; board->GetEntry(i); ++i)
                page += KZFormat(" %d=%s", board->GetEntry(i)->mGlobalRank,
                                 board->GetEntry(i)->mScoreText.GetUtf8Ptr());
            pages.emplace_back(page);
        });
        // The upload is queued while the listener is still looking for its leaderboard.
        EXPECT_FALSE(boards->QueueUpload("map", 1, {.mScore = 1}));
        boards->FindOrCreateListener("map", "MissionTemplate", false, cNoHandle);
        // Refused although the listener now exists, because of the 0 where the accepted upload has
        // 1. Had it counted, 1000 would lead the board in the pages below.
        EXPECT_FALSE(boards->QueueUpload("map", 0, {.mScore = 1000}));
        EXPECT_TRUE(boards->QueueUpload("map", 1,
                                        {.mScore = 50, .mDetails = {1, 2, 3, 4, 5}, .mDetailByteCount = 5}));
        boards->MarkRequestsPending();
        boards->RequestEntries("map", "MissionTemplate", 1, 1, requester);
        boards->RequestEntries("empty", "MissionTemplate", 0, 100, requester);
        boards->RequestEntriesAroundUser("map", "MissionTemplate", 0, 9, requester);
        boards->RequestUserEntries("map", "MissionTemplate", 0, 500, requester);
        // An unknown description gives the request number 0 and no answer, so four pages are
        // awaited for five requests.
        EXPECT_EQ(boards->RequestEntries("other", "no such description", 0, 1, requester), 0u);
    });
    Await([&] { return pages.size() == 4; });
    // The last two pages agree for different reasons. One starts at the player's own rank 2 and
    // runs to the end of the board, while the other leaves out the stranger with 900 because only
    // the ally is a friend. The 50 in the first page shows that the queued upload was stored
    // before the board was read.
    EXPECT_THAT(pages, ElementsAre("1 status 0 of 3: 1=900 2=50", "2 status 0 of 0:",
                                   "3 status 0 of 3: 2=50 3=-3", "4 status 0 of 3: 2=50 3=-3"));
    const KZLeaderboardEntry& own = boards->FindLeaderboard("map")->GetOwnEntry();
    // The size of the details is rounded up to whole groups of four bytes, so 5 becomes 8.
    EXPECT_EQ(own.mDetailByteCount, 8u);
    EXPECT_EQ(own.mDetails, (KZLeaderboardDetails{1, 2, 3, 4, 5}));
}
