/*
 * Tests how lines of dialogue are queued, paused and repeated, and how sounds from bank files
 * complete and fall silent. The first fixture replaces the playing functions by ones that write to
 * a list, so a test posts messages, lets time pass in fixed steps, announces the end of a sound by
 * its number and compares the list. The second fixture writes small banks, and its tests run
 * KZAudioManagerMiles on them. Either way the manager is registered under cAudioManagerHandle
 * before it is initialized.
 */
#include "engine/audio/kzaudiomanagermiles.h"
#include "engine/graphics/kzenginesettings.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "host/sound/bank.h"
#include "tests/engine/world.h"
#include "tests/files.h"
#include "tests/waituntil.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

// Four steps make a second, and sums of quarters are exact, so a count of steps gives an exact
// time.
constexpr f32 cStep = 0.25f;

// Records the calls that it receives. Cues that begin with "no" are unknown.
class TestAudioManager : public KZAudioManager {
public:
    // The number returned is the length of the list after the call, so the first sound is 1. An
    // unknown cue is recorded too and takes up a number, but returns 0 because no sound plays.
    u64 PlayCue(const KZString& cue, RuntimeHandle) override {
        mPlayed.push_back(cue.GetUtf8Ptr());
        return cue.StartsWith("no") ? 0 : mPlayed.size();
    }
    u64 PlayGameCue(i32 type, RuntimeHandle) override {
        mPlayed.push_back("game cue " + std::to_string(type));
        return mPlayed.size();
    }
    void PauseAllSounds() override { mPlayed.push_back("pause"); }
    void ResumeAllSounds() override { mPlayed.push_back("resume"); }

    // Game cues, pauses and resumes take up places here as well. Clearing the list starts the
    // numbers of the sounds over at 1.
    std::vector<std::string> mPlayed;
};

class AudioManager : public World {
protected:
    AudioManager() {
        gpCommandLineArgs->Initialize("");
        gpAudioManager = &mManager;
        gpObjectManager->RegisterMessageTarget(&mManager, cAudioManagerHandle);
        const KZManagerInitParams params;
        mManager.Initialize(&params);
    }
    ~AudioManager() override {
        mManager.Shutdown();
        gpAudioManager = nullptr;
    }

    // The delay is the silence in seconds that follows the line, not a wait before it.
    static void Queue(const char* cue, bool isEssential, f32 delay) {
        KZPost<MessageType::QueueSoundDialogue>(cNoHandle, cSubscribers, KZString(cue), isEssential, delay);
    }
    static void Complete(u64 sound) {
        KZPost<MessageType::SoundCompletion>(cNoHandle, cAudioManagerHandle, sound);
    }
    void Step(u32 count = 1) {
        for (; count > 0; --count)
            mManager.FixedUpdate(cStep);
    }

    TestAudioManager mManager;
};

TEST_F(AudioManager, SpeaksOneLineAtATime) {
    // The queue is empty, so even a line that is not essential gets in. The next one is turned
    // away, because it is not essential and another is before it.
    Queue("first", false, 0.5f);
    Queue("dropped", false, 0.0f);
    Queue("nobody", true, 9.0f);
    Queue("last", true, 0.0f);
    Step(8);
    EXPECT_THAT(mManager.mPlayed, ElementsAre("first"));
    Complete(99);
    Step(8);
    EXPECT_THAT(mManager.mPlayed, ElementsAre("first")) << "another sound was over";
    Complete(1);
    Step(2); // the half second of silence after the first line
    EXPECT_THAT(mManager.mPlayed, ElementsAre("first"));
    // PlayCue returned 0 for "nobody", so neither a completion nor its 9 s of silence are waited
    // for. Those would take 36 more steps.
    Step(2); // the line after an unknown one need not wait for it
    EXPECT_THAT(mManager.mPlayed, ElementsAre("first", "nobody", "last"));
}

TEST_F(AudioManager, IsSilentDuringAPause) {
    const auto pause = [](bool isPaused, bool allSounds) {
        KZPost<MessageType::EnginePause>(cNoHandle, cSubscribers, isPaused, false, allSounds);
    };
    pause(true, false);
    pause(false, false);
    pause(true, true);
    EXPECT_THAT(mManager.mPlayed, ElementsAre("game cue 171", "resume", "pause", "game cue 171"));

    mManager.mPlayed.clear();
    Queue("line", true, 0.0f);
    Step(2);
    pause(false, false);
    Step();
    EXPECT_THAT(mManager.mPlayed, ElementsAre("resume", "line"));
}

// However often the player pauses, the line comes again from its start, and before those that waited for it.
TEST_F(AudioManager, RepeatsTheLineThatAPauseInterrupts) {
    const auto pause = [](bool isPaused) {
        KZPost<MessageType::EnginePause>(cNoHandle, cSubscribers, isPaused, false, false);
    };
    const auto getLines = [this] {
        std::vector<std::string> lines = mManager.mPlayed;
        std::erase_if(lines, [](const std::string& call) { return !call.starts_with("line"); });
        return lines;
    };
    Queue("line 1", true, 9.0f);
    Queue("line 2", true, 0.0f);
    Step();
    for (u32 i = 0; i < 2; ++i) {
        // The line was the last thing recorded, so the length is its number, 1 in the first round.
        // It has to be read before the pauses add entries.
        const u64 line = mManager.mPlayed.size();
        pause(true);
        pause(true);    // as when a checkpoint loads
        Complete(line); // The sound fades before it ends.
        pause(false);
        Step();
    }
    EXPECT_THAT(getLines(), ElementsAre("line 1", "line 1", "line 1"));
    // Now the line ends while nothing is paused, so it counts as spoken and the next pause must
    // not bring it back. The 40 steps are 10 s, more than its 9 s of silence.
    Complete(mManager.mPlayed.size());
    pause(true);
    pause(false);
    Step(40);
    EXPECT_THAT(getLines(), ElementsAre("line 1", "line 1", "line 1", "line 2"));

    // Whoever leaves the mission drops what was still to be said.
    pause(true);
    mManager.ClearDialogueQueue();
    pause(false);
    Step(4);
    EXPECT_EQ(getLines().size(), 4u);
}

TEST_F(AudioManager, LeavesTimeToReadWhatHasNoSound) {
    gpCommandLineArgs->Initialize("-nosound");
    Queue("first", true, 0.0f);
    Queue("second", true, 0.0f);
    Queue("third", true, 0.0f);
    Step();
    Complete(1); // of the short silence that plays instead
    // Even with the sound over, 6 s are not enough to read the line, while 7 s are. The next line
    // comes somewhere in between.
    Step(24);
    EXPECT_THAT(mManager.mPlayed, ElementsAre("first"));
    Step(4);
    EXPECT_THAT(mManager.mPlayed, ElementsAre("first", "second"));
    // This also ends the reading time of the second line, so the third comes at the next step.
    mManager.StopEffectsAndDialogue();
    Step();
    EXPECT_THAT(mManager.mPlayed, ElementsAre("first", "second", "game cue 171", "third"));
}

class Listener : public KZMessageTarget {
public:
    void HandleMessage(KZMessage* message) override {
        if (message->mType == MessageType::SoundCompletion)
            mCompleted.push_back(*KZRead<MessageType::SoundCompletion>(message));
    }
    std::vector<u64> mCompleted;
};

class SoundBanks : public World {
protected:
    // host::sound::WriteBank turns the structure into bytes, and this function writes them to a
    // file. All events of a bank share its single sample.
    static void WriteBank(const char* fileName, std::initializer_list<const char*> events) {
        host::sound::Bank bank;
        bank.samples.push_back({"tick", false, 44100, 1, std::vector<u8>(2000, 50)});
        for (const char* name : events) {
            host::sound::Event& event = bank.events.emplace_back();
            event.name = name;
            event.layers.push_back({{0}, 1.0f, host::sound::Layer::Follow::Nothing, {}});
        }
        WriteFile(fileName, host::sound::WriteBank(bank));
    }

    const TemporaryWorkingFolder mFolder;
};

TEST_F(SoundBanks, PatchesComeFirstAndEverySoundCompletes) {
    gpCommandLineArgs->Initialize("");
    WriteBank("vorlune2_base.msscmp", {"shot", "misc_silence"});
    WriteBank("vorlune2_patch_min.msscmp", {"Shot"});
    KZAudioManagerMiles manager;
    gpObjectManager->RegisterMessageTarget(&manager, cAudioManagerHandle);
    const KZManagerInitParams params;
    manager.Initialize(&params);

    char event[64];
    // Both banks have the event. The answer names the patch and gives the event in lower case,
    // although the patch spells it "Shot".
    EXPECT_TRUE(manager.GetEventNameInBanks("shot", event, sizeof event));
    EXPECT_STREQ(event, "vorlune2_patch_min/shot");
    EXPECT_TRUE(manager.GetEventNameInBanks("MISC_silence", event, sizeof event));
    EXPECT_FALSE(manager.GetEventNameInBanks("unknown", event, sizeof event));
    EXPECT_EQ(manager.PlayCue("unknown", cNoHandle), 0u);

    auto* listener = KZCreate<Listener>();
    const u64 played = manager.PlayCue("shot", listener->GetHandle());
    const u64 stopped =
        manager.PlayPositionalCue("shot", {1, 2, 3}, KZVector3(), 10.0f, 100.0f, listener->GetHandle());
    manager.SetForceSilence(true);
    // No bank has this cue, but under forced silence it gets a number and a completion, where
    // "unknown" above got 0.
    const u64 silent = manager.PlayCue("anything", listener->GetHandle());
    manager.StopSound(stopped, 0);
    EXPECT_TRUE(WaitUntil([&] {
        manager.Update(0.0f);
        return listener->mCompleted.size() >= 3;
    }));
    manager.Update(0.0f); // which reports none of them again
    EXPECT_THAT(listener->mCompleted, testing::UnorderedElementsAre(played, stopped, silent));
    manager.Shutdown();
    EXPECT_EQ(manager.PlayCue("shot", cNoHandle), 0u);
    gpObjectManager->AddToDeleteList(listener);
}

// Whatever else changes the volume, the game is silent while its window is inactive or a mode has muted it.
TEST_F(SoundBanks, AreSilentWhileAnybodyWantsIt) {
    gpCommandLineArgs->Initialize("");
    WriteBank("vorlune2_base.msscmp", {"shot"});
    // Set before the manager exists and put back at the end, because it is static and would carry
    // over to other tests.
    KZAudioManagerMiles::sIsRenderedByCaller = true;
    KZAudioManagerMiles manager;
    gpObjectManager->RegisterMessageTarget(&manager, cAudioManagerHandle);
    const KZManagerInitParams params;
    manager.Initialize(&params);
    const auto isHeard = [&] {
        // Full volume is set each time, since that must not undo a mute.
        manager.SetMasterVolume(1.0f);
        manager.PlayCue("shot", cNoHandle);
        manager.Update(0.0f);
        std::vector<i16> sound(4410);
        manager.Render(sound);
        return std::ranges::max(sound) > 1000;
    };
    const auto activate = [](bool isActive) {
        KZPost<MessageType::WindowActivated>(cNoHandle, cSubscribers, isActive);
    };
    EXPECT_TRUE(isHeard());
    activate(false);
    EXPECT_FALSE(isHeard());
    // The two reasons overlap from here on. Taking away one leaves the game silent because of the
    // other, and sound returns when both are gone.
    manager.Mute(true);
    activate(true);
    EXPECT_FALSE(isHeard());
    activate(false);
    manager.Mute(false);
    EXPECT_FALSE(isHeard());
    activate(true);
    EXPECT_TRUE(isHeard());
    manager.Shutdown();
    KZAudioManagerMiles::sIsRenderedByCaller = false;
}

} // namespace
