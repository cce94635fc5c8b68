// The game's own sounds, mixed as a player hears them.

#include "game/audio/gameaudiocues.h"
#include "game/gameplaymode/musiccue.h"
#include "host/sound/player.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

using namespace host::sound;

namespace {

constexpr u32 cStepFrames = 441; // a hundredth of a second

class Mix : public testing::Test {
protected:
    void SetUp() override {
        std::string error;
        mPlayer = Player::Open(Player::Output::Rendered, error);
        ASSERT_TRUE(mPlayer) << error;
        // The bank lies beside the test program, so the directory from which the test is started
        // does not matter.
        const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        mBank = mPlayer->AddSoundBank(folder / "vorlune2_base.msscmp", "base");
        ASSERT_NE(mBank, 0u);
    }

    void Play(const std::string& cue) { EXPECT_NE(mPlayer->EnqueueEvent("base/" + cue, {}), 0u) << cue; }
    void PlayCombatMusic() { Play(GetGameAudioCueNames()[static_cast<u32>(MusicCue::Combat)]); }

    // Renders hundredths of a second and returns both channels interleaved, so Render(400) gives
    // four seconds in 352800 values. Each step makes a pass before it renders, as events are only
    // enqueued by Play.
    std::vector<i16> Render(u32 steps) {
        std::vector<i16> sound(steps * cStepFrames * 2);
        for (u32 step = 0; step < steps; ++step) {
            mPlayer->BeginPass();
            mPlayer->CompletePass();
            mPlayer->Render(&sound[step * cStepFrames * 2], cStepFrames);
        }
        return sound;
    }

    std::unique_ptr<Player> mPlayer;
    u32 mBank = 0;
};

// The mean difference between two samples at the same place. The second sound must be at least as
// long as the first. Against a sound of zeros, this is the mean loudness of the first.
f64 GetDistance(const std::vector<i16>& first, const std::vector<i16>& second) {
    f64 sum = 0.0;
    for (size_t i = 0; i < first.size(); ++i)
        sum += std::abs(first[i] - second[i]);
    return sum / static_cast<f64>(first.size());
}

TEST_F(Mix, TheMusicIsCalmBetweenWavesAndBlendsIntoTheFight) {
    const auto listen = [this](f32 intensity) {
        // The music of the previous call is stopped and given a fifth of a second to die away, or
        // it would leak into this recording. The variables are set before the cue, so it starts
        // with the right blend.
        mPlayer->Stop(0);
        Render(20);
        mPlayer->SetVariable("CombatMusicBlend", intensity);
        mPlayer->SetVariable("CombatLullMusicBlend", intensity);
        PlayCombatMusic();
        return Render(400);
    };
    const std::vector<i16> calm = listen(0.0f), tense = listen(0.3f), fight = listen(1.0f);
    // All later comparisons would mean little if the calm music were silent.
    EXPECT_GT(GetDistance(calm, std::vector<i16>(calm.size())), 500);
    EXPECT_GT(GetDistance(calm, tense), 200);
    EXPECT_GT(GetDistance(calm, fight), 2 * GetDistance(calm, tense));
}

// This is worse than any real fight: all towers stand at the listener's ear, and every volume is at its highest.
TEST_F(Mix, FortyTowersDoNotClip) {
    std::vector<std::string> cues = mPlayer->GetEventNames(mBank);
    std::erase_if(cues, [](const std::string& cue) { return !cue.starts_with("TOW_"); });
    ASSERT_GT(cues.size(), 10u);
    mPlayer->SetVariable("CombatMusicBlend", 1.0f);
    PlayCombatMusic();

    // Each tower makes four sounds a second. A clipped wave stays at full scale for several samples.
    u32 clipped = 0, next = 0;
    i32 loudest = 0;
    // Eight sounds every 5 steps, or 0.05 seconds, make 160 a second, which is 40 towers with four
    // each. The 100 volleys last five seconds.
    for (u32 volley = 0; volley < 100; ++volley) {
        for (u32 tower = 0; tower < 8; ++tower)
            Play(cues[next++ % cues.size()]);
        const std::vector<i16> sound = Render(5);
        // The channels alternate, so the previous sample of the same channel is two places back.
        // One peak at full scale is not counted, but a second equal sample after it is.
        for (size_t i = 2; i < sound.size(); ++i) {
            loudest = std::max(loudest, std::abs(sound[i]));
            clipped += std::abs(sound[i]) >= 32767 && sound[i] == sound[i - 2];
        }
    }
    // A mix that is nearly silent could not clip either, so the test demands a loud one.
    EXPECT_GT(loudest, 10000);
    EXPECT_EQ(clipped, 0u);
}

} // namespace
