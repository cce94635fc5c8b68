/*
 * Records three frames of input to a temporary file and plays them back, first whole and then cut
 * short or with a byte changed. The Record and Playback options decide what a new recorder does,
 * so they are set before it is constructed. The recorder that writes goes out of scope before
 * another one reads the file.
 */
#include "engine/utilities/debug/kzinputrecorder.h"

#include "engine/core/kzgamemanager.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "tests/files.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

namespace {

using Channel = KZInputRecorder::Channel;

class InputRecorder : public testing::Test {
protected:
    // The options are global and would otherwise carry over into the next test.
    ~InputRecorder() override {
        gpCommandLineArgs->SetSpecified(KZOption::Record, false);
        gpCommandLineArgs->SetSpecified(KZOption::Playback, false);
    }

    // Records three frames, of which the second has input.
    void Record() {
        gpCommandLineArgs->SetValue(KZOption::Record, mFile.c_str());
        KZInputRecorder recorder(0.5f);
        EXPECT_TRUE(recorder.IsRecording());
        for (u32 frame = 1; frame <= 3; ++frame) {
            gGameTime = frame;
            gFrameDeltaTime = 0.25f;
            recorder.Update();
            // Input that comes after the first Update belongs to the second frame, so playback
            // finds it at game time 2.0.
            if (frame == 1) {
                u8 keys[] = {3, 4, 5}, button[] = {9};
                recorder.Serialize(Channel::Keyboard, keys, 2);
                // The keys go in as two and one and come out as one and two, since the bytes of a
                // channel form one run.
                recorder.Serialize(Channel::Keyboard, keys + 2, 1);
                recorder.Serialize(Channel::Gamepads, button, 1);
            }
        }
        gpCommandLineArgs->SetSpecified(KZOption::Record, false);
    }

    const TemporaryFolder mFolder;
    const std::string mFile = mFolder / "input.recording";
};

TEST_F(InputRecorder, PlaysBackWhatItRecorded) {
    Record();
    gpCommandLineArgs->SetValue(KZOption::Playback, mFile.c_str());
    // The seed differs from the recorded 0.5, which shows that GetSeed answers from the file.
    KZInputRecorder recorder(0.75f);
    ASSERT_TRUE(recorder.IsPlayingBack());
    EXPECT_EQ(recorder.GetSeed(), 0.5f);
    EXPECT_EQ(recorder.GetGameTime(), 1.0);
    EXPECT_EQ(recorder.GetFrameDeltaTime(), 0.25f);

    recorder.Update();
    EXPECT_EQ(recorder.GetGameTime(), 2.0);
    u8 bytes[4] = {};
    recorder.Serialize(Channel::Keyboard, bytes, 1);
    recorder.Serialize(Channel::Keyboard, bytes + 1, 2);
    EXPECT_THAT(bytes, testing::ElementsAre(3, 4, 5, 0));
    // All three keys are used up, so a fourth is reported and the buffer keeps its old byte. The
    // gamepad channel is not affected.
    EXPECT_THAT(ReportsOf([&] { recorder.Serialize(Channel::Keyboard, bytes, 1); }),
                testing::HasSubstr("more than we had"));
    EXPECT_EQ(bytes[0], 3);
    recorder.Serialize(Channel::Gamepads, bytes, 1);
    EXPECT_EQ(bytes[0], 9);

    // This goes to the third and last frame, and the Update after it runs past the end and stops
    // the playback.
    recorder.Update();
    EXPECT_TRUE(recorder.IsPlayingBack());
    recorder.Update();
    EXPECT_FALSE(recorder.IsPlayingBack());
}

// Whatever is wrong with a recording, playing it comes to an end and gives only times that a frame may have.
TEST_F(InputRecorder, GivesUpDamagedRecordings) {
    Record();
    const std::string whole = ReadFile(mFile);
    gpCommandLineArgs->SetValue(KZOption::Playback, mFile.c_str());
    // Overwrites the recording, so the whole one must be read beforehand. The limit of 10 frames
    // ends the loop even if playback would not.
    const auto play = [&](const std::string& bytes) {
        WriteFile(mFile, bytes);
        KZInputRecorder recorder(0.75f);
        u32 frames = 0;
        for (; recorder.IsPlayingBack() && frames < 10; ++frames) {
            // Written as two comparisons that must hold, so NaN fails as well.
            EXPECT_TRUE(recorder.GetFrameDeltaTime() >= 0.0f && recorder.GetFrameDeltaTime() <= 1.0f);
            recorder.Update();
        }
        return frames;
    };
    EXPECT_EQ(play(whole), 3u);
    for (std::size_t size = 0; size < whole.size(); ++size)
        EXPECT_LE(play(whole.substr(0, size)), 3u);
    for (std::size_t i = 0; i < whole.size(); ++i) {
        std::string damaged = whole;
        // Flips all eight bits of one byte and leaves the others as they were.
        damaged[i] = static_cast<char>(~damaged[i]);
        EXPECT_LE(play(damaged), 3u);
    }
}

} // namespace
