/*
 * Runs mission scripts and named events one update at a time and checks which messages they send,
 * and in what order. A mission test first sets the functions that fill its records, then calls
 * StartMission, and does the rest inside Run. Listeners collect the messages in a string or list,
 * which is compared with the expected sequence. Restore replaces the mission with one read from a
 * checkpoint, so the same checks show what survives saving. The tests of named events use
 * EventsSystem tables instead, whose files must have loaded before anything is triggered.
 */
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzgamepayloads.h"
#include "game/core/missions/eventssystem.h"
#include "tests/game/core/missions/missionworld.h"
#include "tests/reports.h"

using enum MessageType;
using testing::ElementsAre;
using Missions = MissionWorld;

TEST_F(Missions, TheScriptRunsUpToEachWaitAndGoesOnFromACheckpoint) {
    mMakeScript = []() -> std::vector<MissionScriptEvent*> {
        // The null entry stands for an event that is not there, and the script must pass over it.
        return {MakeTrigger("intro"),
                KZCreate<WaitForTowerBuildMissionEvent>(),
                KZCreate<WaveMissionEvent>(),
                MakeTrigger("spawn"),
                MakeWait(2.5f),
                nullptr,
                KZCreate<WaveMissionEvent>(),
                MakeTrigger("last")};
    };
    StartMission();
    Run([&] {
        std::string events;
        Listen({TriggerEvent, MobWave, WaitForTowerBuildState}, [&](KZMessage* message) {
            // KZRead gives null for a message of another type, so the chain of tests finds out
            // which of the three types has arrived.
            if (const KZString* name = KZRead<TriggerEvent>(message))
                events += std::string(*name) + " ";
            else if (const u32* wave = KZRead<MobWave>(message))
                events += "wave" + std::to_string(*wave) + " ";
            else
                events += *KZRead<WaitForTowerBuildState>(message) ? "waiting " : "built ";
        });
        const auto step = [&] {
            mMission->Update(1.0f);
            // The exchange also empties the string, so each step reports only its own events,
            // followed by the elapsed time in whole seconds.
            return std::exchange(events, "") + std::to_string(int(mMission->GetElapsedTime())) +
                   (mMission->IsScriptComplete() ? " complete" : "");
        };
        EXPECT_EQ(step(), "0"); // This step only starts the mission.
        EXPECT_EQ(step(), "intro waiting 1");
        // The time stays at 1 in this step. Waiting for a tower holds the clock, and the script
        // then runs on to its next wait.
        EXPECT_EQ(step(), "built wave1 spawn 1");
        EXPECT_EQ(step(), "2");
        // The restored mission must not wait for its assets, or the mobs would be ahead of the script.
        mMission = Restore(mMission.Get());
        EXPECT_EQ(mMission->GetLeaderboardName(), "Test_story_normal");
        EXPECT_EQ(step(), "3");
        // The wait of 2.5 seconds began at 1 and would end at 3.5. With steps of one second that
        // happens in the step to 4, across the restore.
        EXPECT_EQ(step(), "wave2 last 4 complete");
        EXPECT_EQ(step(), "5 complete");
    });
}

// Each letter stands for an event, W for the beginning of a wave, and the bar for the place where the script goes on.
TEST(ChangedScripts, KeepTheirPlace) {
    // In the second case, x was added before the place and y after it. The place moves from 6 to
    // 7, so y still runs and x does not. In the fourth, the first wave was removed and the place
    // moves from 6 to 3. In the last two, the events inside the waves were replaced, and the place
    // follows the number of waves: after two of them, it moves from 8 to 6.
    const std::pair<std::string, std::string> cases[] = {
        {"|Wat", "|xWat"},
        {"WatWbt|Wct", "WatxWbt|yWct"},
        {"WatWbt|Wct", "WxtWatWbt|Wct"},
        {"WatWbt|Wct", "Wbt|Wct"},
        {"WatbtWct|dt", "WatbtWyt|dt"},
        {"WatWbt|ct", "WatWbu|ct"},
        {"Wat|", "Wat|Wbt"},
        {"WatWbt|", "Wa|"},
        {"WsatWsbt|Wsct", "WxtWyt|WztWztWzt"},
        {"WsatWsbt|WsctWsdt", "WxtWyt|Wzt"},
    };
    const auto read = [](std::string text, u32* place) {
        *place = static_cast<u32>(text.find('|'));
        // The bar is only a mark. Once it is gone, its position is the index of the event that
        // comes next.
        text.erase(*place, 1);
        // Each W raises the wave number for itself and the events after it, so "WatWbt" gives 1,
        // 1, 1, 2, 2, 2. Events before the first W have wave 0.
        KZArray<ScriptStep> steps;
        for (const char event : text)
            steps.push_back(
                {static_cast<u64>(event), (steps.empty() ? 0 : steps.back().mWave) + (event == 'W')});
        return steps;
    };
    for (const auto& [before, after] : cases) {
        u32 oldPlace = 0, newPlace = 0;
        const KZArray<ScriptStep> oldScript = read(before, &oldPlace), newScript = read(after, &newPlace);
        EXPECT_EQ(FindPlaceInChangedScript(oldScript, newScript, oldPlace), newPlace)
            << before << " " << after;
    }
}

TEST_F(Missions, AChangedScriptGoesOnWhereItWas) {
    mMakeScript = []() -> std::vector<MissionScriptEvent*> {
        return {
            MakeTrigger("intro"), KZCreate<WaveMissionEvent>(), MakeTrigger("first"), MakeTrigger("removed"),
            MakeWait(1.5f),       KZCreate<WaveMissionEvent>(), MakeTrigger("last")};
    };
    // Compared with the first script, "edited" stands in place of two events that have already
    // run, and "new" follows the wait in which the mission will be stopped.
    AddRecord<MissionScriptDescription>("later.script", [](auto& script) {
        for (MissionScriptEvent* event : std::vector<MissionScriptEvent*>{
                 MakeTrigger("intro"), KZCreate<WaveMissionEvent>(), MakeTrigger("edited"), MakeWait(1.5f),
                 MakeTrigger("new"), KZCreate<WaveMissionEvent>(), MakeTrigger("last"),
                 KZCreate<WaveMissionEvent>(), MakeTrigger("later still")})
            script.mScriptEvents.push_back(event);
    });
    StartMission();
    std::string events;
    Run([&] {
        Listen({TriggerEvent, MobWave}, [&](KZMessage* message) {
            const KZString* name = KZRead<TriggerEvent>(message);
            events += (name ? std::string(*name) : std::to_string(*KZRead<MobWave>(message))) + ", ";
        });
        mMission->Update(1.0f); // This step only starts the mission.
        mMission->Update(1.0f);
    });
    EXPECT_EQ(std::exchange(events, ""), "intro, 1, first, removed, ");
    // The checkpoint is saved during the wait and before the reload, so it holds a place in the
    // old script.
    const std::string checkpoint = Save(mMission.Get());
    Reload("test.script", "later.script");
    // The first round continues the running mission, whose script was exchanged under it. The
    // second loads the old checkpoint into the changed script. Both must go on alike, without
    // "edited", which lies before the place.
    for (const bool isRestored : {false, true}) {
        Run([&] {
            if (isRestored)
                mMission = Restore(mMission.Get(), checkpoint);
            mMission->Update(1.0f);
            mMission->Update(1.0f);
        });
        EXPECT_EQ(std::exchange(events, ""), "new, 2, last, 3, later still, ") << isRestored;
    }
}

namespace {

// Notes for each flight whether the mission had finished loading when it began. The number of
// entries also shows how often a flight was started.
class MissionsWithAFlight : public MissionWorld {
protected:
    void StartFollowCurve(const FollowCurveEvent&) override {
        mWasLoadedAtFlights.push_back(!mMission->IsLoading());
    }

    std::vector<bool> mWasLoadedAtFlights;
};

} // namespace

TEST_F(MissionsWithAFlight, TheFlightWaitsForItsCurve) {
    AddRecord<ScoreSystemSettings>("CurveEditor/test.curve", [](auto&) {}); // Nothing reads it here.
    mMakeScript = []() -> std::vector<MissionScriptEvent*> {
        return {Make<FollowCurveEvent>(&FollowCurveEvent::mCurveName, "test")};
    };
    StartMission();
    Run([&] {
        mMission->Update(1.0f); // This step only starts the mission.
        // A restored mission has to load its assets again, so the update after this reaches the
        // flight while the curve is still missing.
        mMission = Restore(mMission.Get());
        mMission->Update(1.0f);
        EXPECT_FALSE(mMission->IsScriptComplete());
    });
    // The update is repeated until the curve has arrived. The script can complete only after that.
    Await([&] {
        mMission->Update(1.0f);
        return mMission->IsScriptComplete();
    });
    // One entry means that the repeated updates did not start the flight again.
    EXPECT_THAT(mWasLoadedAtFlights, ElementsAre(true));
}

TEST_F(Missions, AMasterKeyIsSoldOnceToAPlayerWhoCanPay) {
    mFillMasterKeys = [](MasterKeyDescription& keys) {
        // The prices cover a key that can be paid for, one that is too dear after it, one with a
        // negative price, and a cheap one.
        for (const f32 cost : {60.0f, 50.0f, -1.0f, 10.0f}) {
            keys.mMasterKeyEventDescriptions.push_back(
                Make<MasterKeyEventDescription>(&MasterKeyEventDescription::mCost, cost));
            keys.mMasterKeyEventDescriptions.back()->mEventName = KZFormat("key for %g", cost);
        }
    };
    StartMission();
    Run([&] {
        std::vector<std::string> triggered;
        Listen({TriggerObjectEvent}, [&](KZMessage* message) {
            triggered.emplace_back(std::get<0>(*KZRead<TriggerObjectEvent>(message)));
        });
        gpStatsManager->SetStatValue(1, KZStat::Resources, 100.0f);
        // From 100, key 0 takes 60 and leaves 40. Key 1 costs 50 and is refused, and so is key 2,
        // whose negative price would add money. Key 3 takes 10 and leaves 30, but cannot be bought
        // twice. Index 4 is past the end.
        for (const u32 index : {0, 1, 2, 3, 3, 4})
            mMission->RequestMasterKeyEventActivation(index, 1);
        EXPECT_THAT(triggered, ElementsAre("key for 60", "key for 10"));
        EXPECT_EQ(GetStat(1, KZStat::Resources), 30.0f);

        // Neither a checkpoint nor a peer who claims to be player 1 gets anything more.
        mMission = Restore(mMission.Get());
        gpStatsManager->SetStatValue(1, KZStat::Resources, 100.0f);
        // There is money enough, so only the restored record of bought keys can prevent a second
        // sale.
        mMission->RequestMasterKeyEventActivation(0, 1);
        auto* forged = Make<KZMessageData_MasterKeyEventActivation>(
            &KZMessageData_MasterKeyEventActivation::mPlayerId, 1);
        // Key 1 has not been bought and costs 50 of the 100, so nothing but the connection can be
        // the reason for a refusal.
        forged->mMasterKeyEventIndex = 1;
        // This pointer leads to no real connection. It only makes the message look as if it came
        // from a peer, and must not be followed.
        forged->mConnection = reinterpret_cast<KZNetworkConnection*>(this);
        KZPost<RequestMasterKeyEventActivation>(cNoHandle, cSubscribers, forged);
        EXPECT_EQ(GetStat(1, KZStat::Resources), 100.0f);
        EXPECT_THAT(mMission->GetActivatedMasterKeyEvents(), ElementsAre(0, 3));
    });
}

TEST_F(Missions, TheScriptOverridesTheListOfTowers) {
    mFillMission = [](MissionDescription& mission) {
        mission.mTowerTypes.push_back(Make<SelectableTowerType>(&SelectableTowerType::mTowerTypeName, "gun"));
    };
    StartMission();
    Run([&] {
        // Changes the meaning of the same list, which holds only the gun, and asks for a tower on
        // it and one that is not.
        const auto available = [&](TowerTypeArrayMeaning meaning) {
            mMission->GetMissionDescription()->mTowerTypeArrayMeaning = meaning;
            return std::pair(mMission->IsTowerAvailable("gun"), mMission->IsTowerAvailable("laser"));
        };
        EXPECT_EQ(available(TowerTypeArrayMeaning::NoRestriction), std::pair(true, true));
        EXPECT_EQ(available(TowerTypeArrayMeaning::Excluded), std::pair(false, true));
        EXPECT_EQ(available(TowerTypeArrayMeaning::Allowed), std::pair(true, false));
        // The script takes away the gun, which the list allows, and grants the laser, which it
        // does not. The gun is also sent with level 2 after -1, and must still be unavailable.
        for (const auto& [tower, level] : {std::pair("gun", -1), {"gun", 2}, {"laser", 0}})
            KZPost<ModifyTowerAvailability>(cNoHandle, cSubscribers, tower, level);
        // The list belongs to the description, but the changes belong to the mission, so they have
        // to be in its checkpoint.
        mMission = Restore(mMission.Get());
        EXPECT_EQ(available(TowerTypeArrayMeaning::Allowed), std::pair(false, true));
    });
}

namespace {

void AddEvent(EventsDescription& events, const char* name, std::vector<MissionScriptEvent*> steps) {
    events.mEvents.push_back(Make<Event>(&Event::mName, name));
    events.mEvents.back()->mScriptEvents.assign(steps.begin(), steps.end());
}

MissionScriptEvent* MakeAnimation(const char* name) {
    return Make<AnimationMissionEvent>(&AnimationMissionEvent::mAnimationEventName, name);
}

} // namespace

TEST_F(Missions, NamedEventsRunInEveryTableOnBehalfOfTheirSource) {
    AddRecord<EventsDescription>("first.events", [&](auto& events) {
        AddEvent(events, "Open", {MakeAnimation("first")});
        AddEvent(events, "Sparks", {KZCreate<SpawnParticlesMissionEvent>()});
        // This event triggers itself three times, so each round would be three times as large as
        // the one before if nothing limited it.
        AddEvent(events, "Loop", {MakeTrigger("Loop"), MakeTrigger("Loop"), MakeTrigger("Loop")});
        AddEvent(events, "Wait", {MakeWait(1.0f), MakeAnimation("after the wait")});
    });
    AddRecord<EventsDescription>("second.events",
                                 [&](auto& events) { AddEvent(events, "Open", {MakeAnimation("second")}); });
    Start();

    std::vector<std::string> received;
    RuntimeHandle blocks[2] = {};
    EventsSystem* tables[2] = {};
    Run([&] {
        for (int i = 0; i < 2; ++i) {
            // The handle of each listener becomes the owner of a table, so the number in the text
            // shows on whose behalf an event ran.
            blocks[i] = Listen({}, [&received, i](KZMessage* message) {
                const auto* particles = KZRead<SpawnParticleEffect>(message);
                // The blocks expect only two kinds of message. Whatever is not about particles is
                // read as an animation.
                received.emplace_back(particles
                                          ? KZFormat("%d: particles at %g", i, particles->mOffset.z)
                                          : KZFormat("%d: ", i) + KZRead<ExecuteAnimation>(message)->mName);
            });
            tables[i] = Create<EventsSystem>();
            tables[i]->mOwnerId = blocks[i];
        }
        // Both files define "Open". Table 0 loads both and must use the one from the first file,
        // while table 1 has only the second.
        tables[0]->LoadEventAsset("first.events");
        tables[0]->LoadEventAsset("second.events");
        tables[1]->LoadEventAsset("second.events");
    });
    // The files load in the background, so the tables are awaited outside Run before anything is
    // triggered.
    Await([&] { return tables[0]->IsLoaded() && tables[1]->IsLoaded(); });
    Run([&] {
        KZPost<TriggerEvent>(cNoHandle, cSubscribers, "Loop");
        // The message names block 1, but only table 0 knows "Sparks". The event must still run,
        // and its particles go to block 1 with the offset of 7 from the message.
        KZPost<TriggerObjectEvent>(blocks[1], cSubscribers, "Sparks", nullptr, KZVector3(0.0f, 0.0f, 7.0f));
        KZPost<TriggerEvent>(cNoHandle, cSubscribers, "Open");
        // Table 0 is asked for "Open" a second time here, yet its block must receive "first" only
        // once.
        tables[0]->TriggerPositionEvent(blocks[0], "Open", KZVector3());
        const ExpectedAssertions expected;
        KZPost<TriggerEvent>(cNoHandle, cSubscribers, "Wait");
    });
    // The event with the wait needs a second of game time, so its animation arrives in later
    // frames than the others were triggered in.
    Await([&] { return received.size() >= 4; });
    EXPECT_THAT(received, ElementsAre("0: first", "1: second", "0: after the wait", "1: particles at 7"));
}

TEST_F(Missions, AChangedEventsFileIsUsedAsItIsNow) {
    AddRecord<EventsDescription>("edited.events", [&](auto& events) {
        AddEvent(events, "Open", {MakeAnimation("opens")});
        AddEvent(events, "Close", {MakeAnimation("closes")});
    });
    // "Open" moves from the first place to the second, so an index remembered from the old file
    // would pick "Ring". "Close" is gone.
    AddRecord<EventsDescription>("later.events", [&](auto& events) {
        AddEvent(events, "Ring", {MakeAnimation("rings")});
        AddEvent(events, "Open", {MakeAnimation("opens wide")});
    });
    Start();
    std::vector<std::string> received;
    EventsSystem* table = nullptr;
    Run([&] {
        table = Create<EventsSystem>();
        table->mOwnerId = Listen({}, [&](KZMessage* message) {
            received.emplace_back(KZRead<ExecuteAnimation>(message)->mName.GetView());
        });
        table->LoadEventAsset("edited.events");
    });
    Await([&] { return table->IsLoaded(); });

    // The file is exchanged after the table has loaded it, and the table is not told to load it
    // again.
    Reload("edited.events", "later.events");
    Run([&] {
        // "Close" is triggered last and must do nothing, as the changed file no longer has it.
        for (const char* name : {"Open", "Ring", "Close"})
            KZPost<TriggerEvent>(cNoHandle, cSubscribers, name);
    });
    EXPECT_THAT(received, ElementsAre("opens wide", "rings"));
}
