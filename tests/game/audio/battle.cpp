// What the player hears in a running mission. If KZ_SOUNDS names a folder, the recordings are saved there.

#include "engine/audio/kzaudiomanager.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/graphics/kzenginesettings.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/controllers/towercontroller.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "game/ui/gameui.h"
#include "host/sound/bank.h"
#include "tests/game/gameplaymode/devices.h"
#include "tests/game/gameplaymode/landfall.h"

#include <cmath>
#include <set>

namespace {

constexpr size_t cNumTowers = 40;
// Scripts wait in frames, so a time in seconds is multiplied by this.
constexpr u32 cFramesPerSecond = 33;

class Battle : public testing::Test {
protected:
    // The game mixes into mSound while the script runs, so the script can measure with GetLevel
    // what has been heard so far.
    void Record(const std::function<GameScript()>& script) {
        const TemporaryPlayerFolder folder;
        EXPECT_EQ(RunGame({.mArguments = {"-noflythrough", "-nodialogue"}, .mSound = &mSound}, script), 0);
        if (const char* sounds = std::getenv("KZ_SOUNDS")) {
            const std::string name = testing::UnitTest::GetInstance()->current_test_info()->name();
            EXPECT_TRUE(host::sound::WriteWave(sounds + ("/" + name + ".wav"), mSound));
        }
    }

    // The mean level of the last seconds, in decibels below full scale.
    f64 GetLevel(u32 seconds) const {
        // The sound holds 44100 pairs of samples a second, one sample for each of two channels, so
        // two seconds are 176400 values. The recording must already be at least that long, which
        // is why the scripts wait before they measure.
        const std::span sound = std::span(mSound).last(seconds * 44100 * 2);
        // Starting at 1 instead of 0 keeps the logarithm finite in complete silence. One silent
        // second then gives about -140 decibels, far below every threshold used here.
        f64 energy = 1.0;
        for (const f64 value : sound)
            energy += value * value;
        return 10.0 * std::log10(energy / static_cast<f64>(sound.size()) / (32768.0 * 32768.0));
    }

    // These are the live settings of the running game, so a script can change a volume at any
    // moment. The tests set the volumes they depend on themselves.
    static KZAudioManagerSettings& GetVolumes() {
        return const_cast<KZEngineSettings*>(gGlobalSettings.load()->GetEngineSettings())->mAudioSettings;
    }

    std::vector<i16> mSound;
};

// Landfall has too few pads, so this lines both sides of its two long straights with more.
void BuildFortyTowers() {
    constexpr const char* cTypes[] = {"gun",        "inferno", "laser",   "cannon", "temporal",
                                      "concussion", "meteor",  "missile", "tesla"};
    GameWorld& world = *GetSessionWorld();
    const BuildableBlock* model = world.mBuildableBlocks[0];
    std::vector<BuildableBlock*> pads;
    // Four columns of ten pads, with y from -240 to 300 in steps of 60, make exactly the 40 pads
    // that the towers need. A pad that the level already has at such a point is reused.
    for (const f32 x : {-450.0f, -270.0f, -150.0f, 30.0f}) {
        for (f32 y = -240.0f; y <= 300.0f; y += 60.0f) {
            if (!FindPad({x, y})) {
                Block* pad = gBlockContent->CreateBlock(model->GetDescription()->mId);
                pad->SetPlacement({x, y, model->GetWorldPlacement().mPosition.z}, KZVector3::cUnitY);
                world.PlaceBlock(pad);
            }
            // The lookup is repeated because a missing pad has only just been placed.
            pads.push_back(FindPad({x, y}));
        }
    }
    // The nine types take turns, so tower 9 is a gun again, and each type appears at least four
    // times.
    for (size_t i = 0; i < cNumTowers; ++i) {
        Tower* tower = nullptr;
        EXPECT_TRUE(gTowerSystem->PlaceTowerOnBlock(cTypes[i % std::size(cTypes)], 2, 1, pads[i], &tower));
    }
}

TEST_F(Battle, FortyTowersLeaveHeadroomAndTheMusicFollowsTheFight) {
    Record([this]() -> GameScript {
        // Full volumes are the hardest case for the headroom that is checked after the run.
        GetVolumes().mMasterVolume = GetVolumes().mEffectsVolume = GetVolumes().mMusicVolume = 1.0f;
        co_await StartMission(cLandfall);
        BuildFortyTowers();
        co_await Frames(5 * cFramesPerSecond);
        // Five seconds have passed since the towers were built and only the last two are measured,
        // so the sounds of building do not count as calm.
        const f64 calmLevel = GetLevel(2);
        EXPECT_LT(gpAudioManager->GetMusicIntensity(), 0.05f);

        // The gliders last long enough to keep every tower busy, and the others die around them.
        std::set<const Tower*> shooters;
        for (u32 frame = 0; frame < 45 * cFramesPerSecond; ++frame) {
            // One glider comes about every one and a half seconds.
            if (frame % 50 == 0)
                SpawnMob("glider", 1000.0f);
            // A mob comes every sixth frame. The test for 60 goes first, so in each 180 frames
            // there are 3 blisters, 9 wardens and 18 skitters.
            if (frame % 6 == 0)
                SpawnMob(frame % 60 == 0 ? "blister" : frame % 18 == 0 ? "warden" : "skitter", 12.0f);
            // A tower counts once it has had a valid target in some frame. The set keeps it from
            // being counted again in the frames after that.
            for (const Tower* tower : gTowerSystem->GetTowers()) {
                if (tower->GetController(0)->IsCurrentTargetValid())
                    shooters.insert(tower);
            }
            co_await Frames(1);
        }
        EXPECT_EQ(shooters.size(), cNumTowers);
        // Six decibels are about twice the amplitude.
        EXPECT_GT(GetLevel(10), calmLevel + 6.0);
        EXPECT_GT(gpAudioManager->GetMusicIntensity(), 0.8f);

        // With no mobs left, the intensity has to fall by itself. It gets a time limit, not a
        // fixed wait, because it falls gradually.
        gMobSystem->DespawnAllMobs();
        co_await Within(30, "the music to calm down",
                        [] { return gpAudioManager->GetMusicIntensity() < 0.3f; });
    });
    // The limiter would hide an overload, so the mix must stay clear of it.
    const auto [lowest, highest] = std::ranges::minmax(mSound);
    // The samples are widened before the sign changes, so even -32768 has a positive counterpart.
    // The limit of 30000 is about 0.8 decibels below full scale.
    EXPECT_LT(std::max<i32>(-lowest, highest), 30000);
}

TEST_F(Battle, TheAmbienceGoesOnAfterAPause) {
    Record([this]() -> GameScript {
        // Without music, the level comes from the ambience and the other sounds of the mission.
        GetVolumes().mMusicVolume = 0.0f;
        co_await StartMission(cLandfall);
        co_await Frames(2 * cFramesPerSecond);
        const f64 level = GetLevel(1);
        EXPECT_GT(level, -55.0);
        // The loop pauses and then resumes. Two seconds pass after each change, so the last second
        // lies wholly after the resume.
        for (const bool pause : {true, false}) {
            gpGameManager->RequestEnginePause(pause, false, false);
            co_await Frames(2 * cFramesPerSecond);
        }
        EXPECT_NEAR(GetLevel(1), level, 6.0);
    });
}

TEST_F(Battle, VolumesAreSetByEarWhileTheMissionIsPaused) {
    Record([this]() -> GameScript {
        constexpr f64 cSilent = -80.0, cHeard = -50.0;
        constexpr u32 cListen = 2 * cFramesPerSecond;
        GetVolumes().mMusicVolume = 1.0f;
        co_await StartMission(cLandfall);
        gpGameManager->RequestEnginePause(true, true, true);
        co_await Frames(cListen);
        // With the engine paused, even the music at full volume must be silent. This is the
        // baseline for what the options screen changes.
        EXPECT_LT(GetLevel(1), cSilent);

        gpGameUI->OpenOptionsSettings(true);
        co_await Frames(cListen);
        EXPECT_GT(GetLevel(1), cHeard);
        // The music was audible in the options. It is muted now, so that whatever is heard below
        // comes from the slider being moved.
        GetVolumes().mMusicVolume = 0.0f;
        co_await Press(Keyboard_DOWN);
        // Each round moves down to the next slider, checks that selecting it makes no sound, and
        // then changes its value, which must play a sample.
        for (const char* sampled : {"effects", "voices"}) {
            co_await Press(Keyboard_DOWN);
            co_await Frames(cListen);
            EXPECT_LT(GetLevel(1), cSilent);
            co_await Press(Keyboard_LARROW);
            // The wait is short, so the measured second still contains some of the silence before
            // the key press. The sample has to be loud enough in spite of that.
            co_await Frames(cFramesPerSecond / 2);
            EXPECT_GT(GetLevel(1), cHeard) << sampled;
        }

        // The music is turned up again before the options close, so the silence afterwards comes
        // from the pause and not from the volume.
        GetVolumes().mMusicVolume = 1.0f;
        co_await Press(Keyboard_ESC);
        co_await Frames(cListen);
        EXPECT_LT(GetLevel(1), cSilent);
    });
}

// Nobody stops the loop that a script has started, so it follows the mission.
TEST_F(Battle, ALoopFollowsTheMissionToACheckpointAndEndsWithIt) {
    Record([this]() -> GameScript {
        GetVolumes().mMusicVolume = 0.0f;
        co_await StartMission(cLandfall);
        // No object owns this loop, so no object's end can stop it.
        gpAudioManager->PlayCue("TOW_laser_beam", cNoHandle);
        co_await Frames(2 * cFramesPerSecond);
        const f64 level = GetLevel(1);
        gpGameManager->RequestEnginePause(true, false, false);
        co_await Frames(2 * cFramesPerSecond);
        EXPECT_LT(GetLevel(1), level - 3.0);
        gpGameManager->RequestEnginePause(false, false, false);
        co_await Frames(2 * cFramesPerSecond);
        EXPECT_NEAR(GetLevel(1), level, 1.0);
        // The checkpoint is saved while only the laser loop plays. The flame starts later, so
        // going back must bring the level down to that of the laser alone.
        GetGameplayMode().SaveCheckpoint();
        gpAudioManager->PlayCue("TOW_inferno_flame", cNoHandle);
        co_await Frames(2 * cFramesPerSecond);
        EXPECT_GT(GetLevel(1), level + 2.0);

        KZPost<MessageType::CheckpointBack>(cNoHandle, cSubscribers, 1, false);
        // Both waits are needed. The old mission is still playing when the message is posted, so
        // waiting only for IsPlaying would end at once.
        co_await Until([] { return !IsPlaying(); });
        co_await Until([] { return IsPlaying(); });
        co_await Frames(2 * cFramesPerSecond);
        EXPECT_NEAR(GetLevel(1), level, 1.0);

        gpAudioManager->PlayCue("AMB_reef_night", cNoHandle); // which no pause interrupts
        GetGameplayMode().ReturnToMenu();
        co_await Within(30, "the menu", [] { return !GetGameplayMode().IsActive(); });
        co_await Frames(2 * cFramesPerSecond);
        EXPECT_LT(GetLevel(1), -80.0);
    });
}

} // namespace
