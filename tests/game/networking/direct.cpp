// Games between a host and a client that have no lobby.

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kztowerpayloads.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/progress/scoresystem.h"
#include "game/core/towers/towersystem.h"
#include "game/gameplaymode/playerreticles.h"
#include "game/graphics/reticleobject.h"
#include "tests/engine/assets/assetworld.h"
#include "tests/engine/assets/packwriter.h"
#include "tests/game/networking/copies.h"

namespace {

using DirectGame = Copies;

// Sends the host a message whatever its delivery flags say.
template <MessageType Type, class Payload>
void Forge(Payload* payload, KZNetworkConnection* connection, RuntimeHandle target = cSubscribers) {
    // The target is either whoever subscribes to the type or a single object, such as the mob that
    // ApplyDamage is meant for. The connection decides which machine receives the message.
    payload->mMessageTarget = target;
    payload->mConnection = connection;
    payload->mIsReliable = true;
    // Only some payloads have this field, so its presence is checked when the template is
    // compiled. The same function can then send them all.
    if constexpr (requires { payload->mPropagated; })
        payload->mPropagated = true;
    KZPost<Type>(cNoHandle, cNetworkManagerHandle, payload);
}

// The pad is not the one at -1230 where BuildAndCompare has put the host's gun, so a tower that is
// wrongly accepted would add to the count of two instead of failing on an occupied pad.
KZMessageData_TowerSpawn* MakeTower(u32 playerId) {
    auto* tower = KZCreate<KZMessageData_TowerSpawn>();
    tower->mBuildPos = FindPad({-1050.0f, 210.0f})->GetBuildPosition(); // on the host's side
    tower->mPlayerId = playerId;
    tower->mTowerName = "gun";
    return tower;
}

// Takes the connection from the first PlayerState message that carries one, and then keeps it.
// Messages without a connection leave the pointer null and the wait goes on. The caller's pointer
// must live until this script has ended, because the listener writes through it.
GameScript FindConnection(KZNetworkConnection** connection) {
    const MessageListener listener({MessageType::PlayerState}, [&](const KZMessage* message) {
        *connection = *connection ? *connection : message->mData->GetNetworkData()->mConnection;
    });
    co_await Until([&] { return *connection != nullptr; });
}

// Runs on the client, which is player 2. It announces a tower as only a host may, asks for one in
// the name of player 1, asks for its own on the host's side, and declares the match over and the
// versions different. The test then expects two towers, no summary and a match that goes on.
GameScript ForgeTheHostsMessages() {
    KZNetworkConnection* connection = nullptr;
    co_await FindConnection(&connection);
    Forge<MessageType::TowerSpawn>(MakeTower(2), connection);
    Forge<MessageType::RequestTowerSpawn>(MakeTower(1), connection);
    Forge<MessageType::RequestTowerSpawn>(MakeTower(2), connection);
    Forge<MessageType::MissionEnded>(KZCreate<KZMessageData_MissionEnded>(), connection);
    Forge<MessageType::NetGameVersionMismatch>(KZCreate<KZMessageData_NetworkGameVersionMismatch>(),
                                               connection, cNetworkGameHandle);
}

// The tests spawn their mob with 40, and a mob counts here only with a health scale above that.
// This tells the one that has crossed from the ordinary mobs that use the same entry. The list may
// contain null entries.
bool HasMobFrom(const char* entry) {
    return std::ranges::any_of(gMobSystem->GetMobs(), [&](const Mob* mob) {
        return mob && mob->GetMobNetworkObject().mEntrySpawnName == entry &&
               mob->GetMobNetworkObject().mHealthScale > 40;
    });
}

// Machine 0 is the host, 1 its client and 2 a stranger who tries to join. The first two play, try
// forbidden things, finish, play again and part. The reports "playing" and "outside" fit the
// stranger's attempt into the first match, as it does not take part in the meetings.
TEST_F(DirectGame, KeepsBothMachinesInStepAndOthersOut) {
    const u16 port = Machines::FindFreePort();
    for (const u32 index : {0, 1}) {
        const auto script = [&]() -> GameScript {
            co_await BuildAndCompare();
            EXPECT_EQ(gpGraphicsManager->GetScreenSegmentCount(), 2u);
            EXPECT_NE(gTowerSystem->GetActiveSpecialWeapon(), nullptr);
            // Each player begins on their own bank of the channel.
            const PlayerReticles& reticles = *GetGameplayMode().GetReticles();
            // Get(2) is the other player on both machines, so the sign has to turn. The host looks
            // for the client's reticle beyond x = 300, the client for the host's below x = -300.
            co_await Soon("the other reticle", [&] {
                return reticles.Get(2)->GetPosition().x * (index == 0 ? 1.0f : -1.0f) > 300.0f;
            });
            mMachines.SetReport("playing");
            KZString& mode = GetSessionMissionSystem()->mGameType;
            // Only the host's mode changes, and the client exchanges its own for the same value.
            // The client therefore does not know that selling is forbidden, and it is the host
            // that has to refuse.
            const KZString usualMode = std::exchange(mode, index == 0 ? KZString("steadfast") : mode);
            const MessageListener sales({MessageType::TowerSell}, [](const KZMessage*) {
                ADD_FAILURE() << "The mode forbids selling.";
            });
            co_await mMachines.Meet();

            if (index == 1) {
                TryAction({.mKind = PlanAction::Kind::Sell, .mPlayerId = 2, .mPlace = {510.0f, 210.0f}});
                co_await ForgeTheHostsMessages();
                // The refresh replaces the cores, so the pointer to an old one becomes null.
                // Waiting for the 24 cores alone (12 for each player) would succeed at once,
                // before anything has arrived.
                const KZSafePtr<PowerCore> oldCore = gPowerCoreSystem->GetCores()[0];
                KZGetNetworkGame()->RequestRefresh();
                co_await Soon("the refresh",
                              [&] { return !oldCore && gPowerCoreSystem->CountCoresInPlay(~0u) == 24; });
            }
            co_await UntilText("CORES\n12 home"); // Each player sees only their own.
            co_await mMachines.Meet();
            // The reference leads into the running session, so the mode is put back before the
            // match is finished and another one begins.
            mode = usualMode;
            EXPECT_EQ(gTowerSystem->GetTowers().size(), 2u);
            EXPECT_EQ(gpGameUI->GetMissionSummary(), nullptr);

            if (index == 0) {
                SpawnMob("drifter", 40.0f);
                // The health is taken away without a hit by either player. The mob must still
                // appear at the other entry, but the count of destroyed mobs has to remain 0.
                gMobSystem->GetMobs().back()->SetBaseHealth(0.0f);
            }
            co_await Soon("the mob to cross", [] { return HasMobFrom("p2_entry"); });
            EXPECT_EQ(GetStat(KZStat::MobsNumDestroyed), 0.0f) << "Neither player has killed it.";
            // The match must last until the stranger has been turned away, or the host would no
            // longer be busy when it asks.
            co_await Soon("the third copy", [&] { return mMachines.GetReport(2) == "outside"; });
            co_await mMachines.Meet();
            co_await FinishMatch();

            // The client waits for the host's wish before it presses the same button, so the
            // request is seen to arrive. The next match begins after both have pressed.
            if (index == 1)
                co_await UntilText("Your rival wants to play again");
            gpGameUI->GetMissionSummary()->Invoke("OnPressedPlayAgain");
            co_await Soon("the next match", [] { return !gpGameUI->GetMissionSummary(); });
            co_await BuildAndCompare();
            if (index == 1)
                co_return; // which quits the game
            co_await ExpectLoss("The other keeper has left the match");
            co_await ExpectWorkingMenu();
        };
        Start(index, script, GetDirectOptions({}, index, port));
    }
    Start(2, [&]() -> GameScript {
        // Before this report the host might still be without its client, and the stranger could
        // take that place.
        co_await Soon("the match", [&] { return mMachines.GetReport(0) == "playing"; });
        KZGetNetworkGame()->StartClient("127.0.0.1", port);
        co_await ExpectLoss("already playing with somebody else");
        EXPECT_EQ(KZGetNetworkGame()->GetNumConnections(), 0u);
        mMachines.SetReport("outside");
    });
    for (const u32 index : {0, 1, 2})
        EXPECT_TRUE(mMachines.Wait(index)) << index;
}

TEST_F(DirectGame, ShowsTheSameMomentAgainAfterEitherMachineHasStoodStill) {
    const u16 port = Machines::FindFreePort();
    for (const u32 index : {0, 1}) {
        const auto script = [&]() -> GameScript {
            const auto getTime = [] { return GetSessionMissionSystem()->GetElapsedTime(); };
            // Compares the client's elapsed time with the latest that the host has reported, and
            // allows a difference of less than a second. The report must be a number by then,
            // which is why both set one before they meet.
            const auto isInStep = [&] {
                return std::abs(getTime() - std::stof(mMachines.GetReport(0))) < 1.0f;
            };
            co_await BuildAndCompare();
            for (const u32 sleeper : {0, 1}) {
                // This stops the whole process, not just the script, so the game draws no frames
                // and answers no messages for two seconds. The host sleeps in the first round and
                // the client in the second.
                if (index == sleeper)
                    sleep(2);
                co_await mMachines.Meet();
                // This also replaces the client's "in step" from the first round, which would
                // otherwise end the second round's wait immediately.
                mMachines.SetReport(std::to_string(getTime()));
                co_await mMachines.Meet();
                if (index == 1) {
                    const f32 start = getTime();
                    co_await Soon("the host's moment", isInStep);
                    EXPECT_LT(getTime() - start, 8.0f); // Chance brings it later.
                    mMachines.SetReport("in step");
                }
                co_await Soon("the client", [&] {
                    // The condition is checked again and again, so the host's report follows its
                    // clock while the client compares. A single report would soon be out of date.
                    if (index == 0)
                        mMachines.SetReport(std::to_string(getTime()));
                    return mMachines.GetReport(1) == "in step";
                });
                co_await mMachines.Meet();
            }
        };
        Start(index, script, GetDirectOptions({}, index, port));
    }
    for (const u32 index : {0, 1})
        EXPECT_TRUE(mMachines.Wait(index)) << index;
}

// Says what never happened, many times over.
GameScript LieToTheClient() {
    KZNetworkConnection* connection = nullptr;
    co_await FindConnection(&connection);
    SpawnMob("drifter", 40.0f);
    // The handle names the mob in the forged messages, and the frames that follow give it time to
    // appear on the client.
    const RuntimeHandle mob = gMobSystem->GetMobs().back()->GetHandle();
    co_await Frames(60);
    Forge<MessageType::MultiplayerStartToPlayAgain>(KZCreate<KZMessageData_PropagatedMessage>(), connection);
    // The hits add up to 2000 x 1e14 = 2e17 damage, and the same mob dies 2000 times. The client's
    // profile may show one destroyed mob and less than 1e8 damage.
    for (u32 i = 0; i < 2000; ++i) {
        auto* hit = KZCreate<KZMessageData_MobDamaged>();
        hit->mDamage = 1e14f;
        hit->mPlayerId = 2;
        Forge<MessageType::ApplyDamage>(hit, connection, mob);
        auto* died = KZCreate<KZMessageData_MobDied>();
        died->mHandle = mob;
        died->mPlayerId = 2;
        Forge<MessageType::MobDied>(died, connection);
    }
    for (u32 i = 0; i < 50; ++i) {
        auto* end = KZCreate<KZMessageData_MissionEnded>();
        // Names player 2, the client, as the winner, which is why the client waits for "Victory".
        // The 50 endings must count as one game, and the score of 1.9e9 must not get into the
        // statistics.
        end->mWinningPlayers = 2;
        end->mClientPlayerScore = 1.9e9f;
        Forge<MessageType::MissionEnded>(end, connection);
    }
}

TEST_F(DirectGame, LetsNoHostSpoilTheClientsProfile) {
    const u16 port = Machines::FindFreePort();
    for (const u32 index : {0, 1}) {
        const auto script = [&]() -> GameScript {
            co_await BuildAndCompare();
            if (index == 0) {
                co_await LieToTheClient();
            } else {
                co_await UntilText("Victory");
                EXPECT_EQ(GetStat(KZStat::TotalGamesPlayedMP), 1.0f);
                EXPECT_EQ(GetStat(KZStat::TotalMobsNumDestroyedMP), 1.0f);
                EXPECT_LT(GetStat(KZStat::TotalTowersDamageDoneMP), 1e8f);
                EXPECT_LT(GetStat(KZStat::Score), 1e6f);
            }
            // Keeps the host in the match until the client has looked at its statistics.
            co_await mMachines.Meet();
        };
        Start(index, script, GetDirectOptions({}, index, port));
    }
    for (const u32 index : {0, 1})
        EXPECT_TRUE(mMachines.Wait(index)) << index;
}

TEST_F(DirectGame, IsRefusedWhenTheHostNamesAMissionForOnePlayer) {
    const u16 port = Machines::FindFreePort();
    const auto host = []() -> GameScript {
        co_await Soon("the missions", [] { return gpGameUI && !gpGameUI->GetMissionDescriptions().empty(); });
        // Changes the descriptions in the host's memory only, so that the host itself accepts
        // Landfall for two. The client still has the real ones and must refuse.
        for (const MissionDescription* mission : gpGameUI->GetMissionDescriptions())
            const_cast<MissionDescription*>(mission)->mMultiplayerMode = MultiplayerMode::TwoPlayers;
        // The wait for one connection has to come first. There are none before the client arrives
        // either, so the wait for zero alone would prove nothing.
        co_await Soon("the client", [] { return KZGetNetworkGame()->GetNumConnections() == 1; });
        co_await Soon("it to leave", [] { return KZGetNetworkGame()->GetNumConnections() == 0; });
        co_await UntilText("Waiting for the other keeper");
        co_await Pick("MessageBox", "$CANCEL");
        co_await ExpectWorkingMenu();
    };
    const auto client = []() -> GameScript {
        co_await UntilText("this copy of the game lacks");
        co_await Pick("MessageBox", "$OK");
        co_await UntilGone("MessageBox");
        co_await ExpectWorkingMenu();
    };
    Start(0, host, GetDirectOptions({.mArguments = {"-mpmissionid", "Landfall"}}, 0, port));
    Start(1, client, GetDirectOptions({}, 1, port));
    for (const u32 index : {0, 1})
        EXPECT_TRUE(mMachines.Wait(index)) << index;
}

// Adds the game's mission for rivals under another name. Each version grants other resources.
void MountMod(const std::string& folder, u32 version, u64 packingTime) {
    // The game's own description is altered, stored and put back, so that only the pack contains
    // the new name and resources. The name and the count must both be restored, or the mission
    // called Rivals would be lost to the game.
    auto* mission = const_cast<MissionDescription*>(gpGameUI->FindMissionDescription("Rivals"));
    const KZString usualName = std::exchange(mission->mName, "Modded");
    mission->mStartingResourceCount += version;
    const std::string bytes = AssetWorld::Store(mission);
    mission->mStartingResourceCount -= version;
    mission->mName = usualName;
    std::filesystem::create_directories(folder);
    WritePack(folder + "data", {{"Beta/Modded.mission", bytes, static_cast<u32>(bytes.size()), packingTime,
                                 KZSerializedDataAsset::cTypeHash}});
    gpAssetManager->MountPackFiles(folder.c_str(), false);
}

TEST_F(DirectGame, NeedsTheSameVersionOfAModOnBothMachines) {
    for (const bool isSame : {true, false}) {
        const u16 port = Machines::FindFreePort();
        for (const u32 index : {0, 1}) {
            Start(index, [&]() -> GameScript {
                const size_t numMissions = gpGameUI->GetMissionDescriptions().size();
                // In the first round both packs have version 0 but the packing times 1 and 2, so
                // the time of packing must not count as a difference. In the second round the
                // versions are 0 and 1, and the contents differ.
                MountMod(mMachines.GetPlayerFolder(index) / "mod/", isSame ? 0 : index, 1 + index);
                co_await Soon("the mod",
                              [=] { return gpGameUI->GetMissionDescriptions().size() > numMissions; });
                co_await mMachines.Meet();
                // The options are set here and not at the start, because the mission they name
                // exists only after the mod is mounted. Both machines have met by then, so neither
                // asks for a mission that the other has yet to load.
                gpCommandLineArgs->SetValue(KZOption::MpMissionId, "Modded");
                gpCommandLineArgs->SetValue(KZOption::Port, KZFormat("%u", port));
                gpCommandLineArgs->SetSpecified(KZOption::Host, index == 0);
                if (index == 1)
                    gpCommandLineArgs->SetValue(KZOption::JoinHost, "127.0.0.1");
                KZGetNetworkGame()->SetStatus(KZNetworkGame::Status::InitConnection);
                if (isSame) {
                    co_await BuildAndCompare();
                    EXPECT_STREQ(GetSessionMissionSystem()->GetMissionDescription()->mName.GetUtf8Ptr(),
                                 "Modded");
                } else if (index == 1) {
                    co_await UntilText("has in another version");
                    // What another user shares has just been downloaded, so it needs no version.
                    KZGetNetworkGame()->mSettings.mStorageContext.mUserID = 7;
                    EXPECT_TRUE(KZGetNetworkGame()->GetListener().IsMissionPlayable(
                        gpGameUI->GetMissionAssetFileName("Modded")));
                }
                co_await mMachines.Meet();
            });
        }
        for (const u32 index : {0, 1})
            EXPECT_TRUE(mMachines.Wait(index)) << index;
        // The second round starts machines 0 and 1 again, so those of the first have to be cleared
        // away.
        mMachines.Reset();
    }
}

TEST_F(DirectGame, ShowsTheAnnouncedResultOnBothMachines) {
    const u16 port = Machines::FindFreePort();
    for (const u32 index : {0, 1}) {
        const auto script = [&]() -> GameScript {
            co_await BuildAndCompare();
            u32 numHeardLosses = 0;
            // Counts the lost cores on either machine. The host alone takes them, yet the client
            // must hear of all 24, which are 12 for each player.
            const MessageListener losses({MessageType::TriggerObjectEvent}, [&](const KZMessage* message) {
                const auto* event = KZRead<MessageType::TriggerObjectEvent>(message);
                numHeardLosses += event && std::get<KZString>(*event) == "CoreReachedExit";
            });
            co_await Press(Keyboard_ESC);
            co_await Pick("HudPause", "$PAUSE_EXIT_TO_MAIN_MENU");
            // Both leave this question open while the match ends behind it. The result must appear
            // all the same, and the box must vanish without a key.
            co_await UntilText("nobody wins it");
            co_await mMachines.Meet();
            if (index == 0)
                co_await LoseAllCores(3);
            co_await UntilText("A tie"); // Nobody has scored.
            EXPECT_EQ(numHeardLosses, 24u);
            co_await UntilGone("MessageBox");
            EXPECT_EQ(GetStat(KZStat::MissionWon), 0.0f);
            const std::string result = DescribeMatch();
            if (index == 1) { // Scores from before the end may arrive after it.
                ScoreSystem* score = gpGameSession->GetScoreSystem();
                const_cast<ScoreSystemNetworkObject&>(score->GetScoreNetworkObject()).mPlayer1Score =
                    12345.0f;
                score->SetUpOnce(~0u);
                EXPECT_EQ(DescribeMatch(), result);
            }
            co_await mMachines.Meet();
        };
        Start(index, script, GetDirectOptions({}, index, port));
    }
    for (const u32 index : {0, 1})
        EXPECT_TRUE(mMachines.Wait(index)) << index;
}

struct Quitter {
    u32 mMachine;
    u32 mLoser; // the player who loses all cores
    // If set, the quitter leaves after the match is decided and announced. Otherwise it is the
    // loser, and leaves as soon as its own 12 cores are gone.
    bool mWaitsForTheEnd;
};
class DirectGameWithQuitter : public Copies, public testing::WithParamInterface<Quitter> {};
INSTANTIATE_TEST_SUITE_P(HostOrClient, DirectGameWithQuitter,
                         testing::Values(Quitter{0, 2, true}, Quitter{1, 2, true}, Quitter{0, 1, false},
                                         Quitter{1, 2, false}));

TEST_P(DirectGameWithQuitter, TellsTheOtherWhoHasWon) {
    const auto& [quitter, loser, waitsForTheEnd] = GetParam();
    const u16 port = Machines::FindFreePort();
    for (const u32 index : {0, 1}) {
        const auto script = [&]() -> GameScript {
            co_await BuildAndCompare();
            bool hasEnded = false;
            const MessageListener listener({MessageType::MissionEnded},
                                           [&](const KZMessage*) { hasEnded = true; });
            if (index == 0)
                co_await LoseAllCores(loser);
            // 3 - loser is the other player: 1 for 2, and 2 for 1. Now both have lost their cores,
            // but the one who lost them first stays the loser.
            if (index == 0 && waitsForTheEnd) // What happens after the decision does not count.
                co_await LoseAllCores(3 - loser);
            if (index == quitter) {
                co_await Soon("the end", [&] {
                    return waitsForTheEnd ? hasEnded : GetStat(KZStat::NumPowerCoresLost) == 12.0f;
                });
                co_return;
            }
            // Machine 0 plays as player 1 and machine 1 as player 2. In the case {0, 2, true}
            // machine 1 remains and is the loser, so it expects "Defeat". In the other three the
            // one who remains has won.
            const bool hasWon = loser != index + 1;
            co_await UntilText(hasWon ? "Victory" : "Defeat");
            co_await UntilText("has left the match");
            EXPECT_EQ(GetShownTexts().find(hasWon ? "Defeat" : "Victory"), std::string::npos);
            EXPECT_NE(GetShownTexts().find("Other keeper"), std::string::npos);
            co_await Frames(400); // The host's announcement may still come.
            EXPECT_EQ(GetStat(KZStat::MissionWon), hasWon);
            // The quitter's departure and the host's announcement can both end the match, but it
            // must enter the statistics once.
            EXPECT_EQ(GetStat(KZStat::TotalGamesPlayedMP), 1.0f);
        };
        Start(index, script, GetDirectOptions({}, index, port));
    }
    for (const u32 index : {0, 1})
        EXPECT_TRUE(mMachines.Wait(index)) << index;
}

// The parameter is the machine on which the key is pressed.
class DirectGameWithDeveloper : public Copies, public testing::WithParamInterface<u32> {};
INSTANTIATE_TEST_SUITE_P(HostOrClient, DirectGameWithDeveloper, testing::Values(0u, 1u));

// The machine with the key goes on in another mode and is no longer online. To the other this must
// look like any player who leaves: a message, and then a menu that works.
TEST_P(DirectGameWithDeveloper, EndsWhenTheKeySwitchesToTheNextMode) {
    const u16 port = Machines::FindFreePort();
    for (const u32 index : {0, 1}) {
        const auto script = [&]() -> GameScript {
            co_await BuildAndCompare();
            if (index == GetParam()) {
                co_await Press(Keyboard_F14);
                co_await Soon(
                    "the match to end", [] { return !IsOnline(); }, 30.0f);
                EXPECT_EQ(gpGameManager->GetModeId(), KZApplicationModeId::Example);
            } else {
                co_await ExpectLoss("has left the match");
                co_await ExpectWorkingMenu();
            }
            co_await mMachines.Meet();
        };
        Start(index, script, GetDirectOptions({.mArguments = {"-dev", "1"}}, index, port));
    }
    for (const u32 index : {0, 1})
        EXPECT_TRUE(mMachines.Wait(index)) << index;
}

TEST_F(DirectGame, TellsWhyItCannotBegin) {
    SKIP_WITHOUT_OWN_NETWORK();
    // The socket keeps the port occupied for the first two cases, so it is closed only after all
    // copies have ended. The third case fails earlier, at a name that cannot exist, since .invalid
    // is reserved for that.
    const int other = BlockBroadcasts(); // by taking this port:
    const std::string port = "27410";
    const struct {
        std::vector<std::string> mArguments;
        const char* mText;
    } cases[] = {{{"-host", "-port", port}, "UDP port"},
                 {{"-joinhost", "-port", port}, "UDP port"},
                 {{"-joinhost", "nobody.invalid"}, "named after -joinhost was not found"}};
    for (u32 index = 0; index < std::size(cases); ++index) {
        const auto script = [&]() -> GameScript {
            co_await UntilText(cases[index].mText);
            co_await Pick("MessageBox", "$OK");
            co_await UntilGone("MessageBox");
            co_await ExpectWorkingMenu();
        };
        Start(index, script, {.mArguments = cases[index].mArguments});
    }
    for (u32 index = 0; index < std::size(cases); ++index)
        EXPECT_TRUE(mMachines.Wait(index)) << index;
    close(other);
}

TEST_F(DirectGame, IsFoundOnTheLocalNetworkByARepeatedSearch) {
    SKIP_WITHOUT_OWN_NETWORK();
    if (!SplitNetwork())
        GTEST_SKIP() << "The system does not allow a cable between two network namespaces.";
    // The client begins to search while there is no host, and reports this after a few frames. The
    // host starts only then, so the first question has gone unanswered and just a later one can
    // find it.
    const auto search = [&]() -> GameScript {
        co_await Soon("the search", [] {
            return KZGetNetworkGame()->GetStatus() == KZNetworkGame::Status::SearchingForLobby;
        });
        co_await Frames(5);
        mMachines.SetReport("asked");
        co_await BuildAndCompare();
        co_await Soon("the host to leave", [] { return !IsOnline(); });
        co_await ExpectLoss("has left the match");
        co_await ExpectWorkingMenu();
    };
    Start(1, search, {.mArguments = {"-joinhost"}});
    // Waits for the report outside of any game, for at most 30000 x 10 ms, which is five minutes.
    for (u32 i = 0; i < 30000 && mMachines.GetReport(1) != "asked"; ++i)
        usleep(10000);
    const auto host = [&]() -> GameScript {
        co_await BuildAndCompare();
        // Asks to go back to a checkpoint, which must have no effect in a match of two. Both
        // towers are still expected after the pause menu has opened.
        KZPost<MessageType::CheckpointBack>(cNoHandle, cSubscribers, -1, false);
        co_await Press(Keyboard_ESC);
        co_await Pick("HudPause", "$PAUSE_EXIT_TO_MAIN_MENU");
        EXPECT_EQ(gTowerSystem->GetTowers().size(), 2u);
        co_await UntilText("The match ends for your rival too");
        co_await CheckScreen("leave");
        co_await Pick("MessageBox", "$YES");
        co_await ExpectWorkingMenu();
    };
    Start(0, host, {.mArguments = {"-host"}});
    for (const u32 index : {0, 1})
        EXPECT_TRUE(mMachines.Wait(index)) << index;
}

} // namespace
