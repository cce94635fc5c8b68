/*
 * Plays particle effects on a running stage and judges them by how many pixels differ from a
 * picture taken before they began, or by ages and particle counts. Film turns one effect into a
 * row of pictures, and CountMostChanges picks its strongest moment. Time passes only in frames
 * that the script runs, so the expected ages follow from counting frames of 1/30 s. Reference
 * pictures have to be taken once the stage is furnished and before the first effect.
 */
#include "engine/core/devtools/kzcheatmanager.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/graphics/particleeffects/kzpositionedparticleinstance.h"
#include "tests/game/graphics/models/comparing.h"
#include "tests/game/graphics/models/stage.h"

#include <gtest/gtest.h>

namespace {

const std::string cOptions = "-debugdx -windowsize 256 160 -ssao 0 -shadows 0 ";

// Plays the effect along X, takes pictures at five ages and lets it end. A trail flies across the stage.
std::vector<Picture> Film(Stage& stage, const KZString& name) {
    KZParticleEffectData* effect = gpParticleSystem->FindEffectData(name);
    const bool flies = name.EndsWith("trail") || name.EndsWith("streamer");
    const bool isLong = flies || name == "flame_jet";
    auto* object = KZCreate<KZMovingParticleInstance>();
    object->Create(effect, {isLong ? -60.0f : 0.0f, 0, 20}, {flies ? 170.0f : 0.0f, 0, 0}, false);
    if (name.StartsWith("muzzle") || isLong)
        object->GetEffectInstance()->SetOrientation(KZVector3::cUnitX, KZVector3::cUnitZ);
    std::vector<Picture> pictures;
    // TakePicture adds two frames of its own, so the pictures are ready after 3, 5, 9, 15 and 23
    // frames, the last about 0.77 s after the start.
    for (const u32 frames : {1, 0, 2, 4, 6}) {
        stage.Run(frames);
        pictures.push_back(stage.TakePicture());
    }
    object->Release(true);
    gpObjectManager->AddToDeleteList(object);
    return pictures;
}

// The maximum lets a brief flash pass as well as a lasting effect. Without pictures the result is
// 0, which fails the limit of the test.
u32 CountMostChanges(const std::vector<Picture>& pictures, const Picture& empty) {
    u32 most = 0;
    for (const Picture& picture : pictures)
        most = std::max(most, Difference(picture, empty).GetCount());
    return most;
}

// With KZ_PICTURES set, the sheets show every effect of the game.
TEST(ParticlePictures, ShowInEveryFormAndRenderMode) {
    for (const std::string mode : {"deferredshading", "deferredlighting", "forwardshading", "noinstancing"}) {
        RunOnStage(cOptions + "-" + mode, [&](Stage& stage) {
            stage.LookAt({0, 0, 20}, 170.0f);
            stage.AddFloor(6);
            stage.Run();
            const Picture empty = stage.TakePicture();
            KZArray<KZString> names = {"muzzle_flash", "explosion_small", "flame_jet",
                                       "mob_shield_impact_small", "smoke_trail"};
            if (mode == "deferredshading" && std::getenv("KZ_PICTURES"))
                gpParticleSystem->GetEffectNames(&names);
            std::erase(names, "fx_ch_fire"); // The example mode's world is too small for this stage.
            std::vector<Picture> sheet;
            for (const KZString& name : names) {
                const std::vector<Picture> pictures = Film(stage, name);
                EXPECT_GT(CountMostChanges(pictures, empty), 30u) << name.GetUtf8Ptr() << " with " << mode;
                sheet.insert(sheet.end(), pictures.begin(), pictures.end());
            }
            // A sheet holds eight effects of five pictures. The five names above give 25 pictures
            // and a single sheet, for which std::min ends the range at 25.
            for (std::size_t first = 0; first < sheet.size(); first += 40)
                ShowSheet("particles_" + mode + std::to_string(first / 40),
                          {sheet.begin() + first, sheet.begin() + std::min(first + 40, sheet.size())}, 5);
            EXPECT_EQ(Difference(stage.TakePicture(), empty).GetCount(), 0u) << "nothing is left";
        });
    }
}

TEST(ParticlePictures, LightsDistortionCheatsAndReloading) {
    RunOnStage(cOptions, [](Stage& stage) {
        stage.AddFloor(6);
        stage.Add(stage.Load("Towers/gun_0.mid"), {0, 40, 0});
        stage.Run();
        const Picture empty = stage.TakePicture();

        KZParticleEffectData* explosion = gpParticleSystem->FindEffectData("explosion_large");
        // A fresh instance shows one emitter alone and is released before the next call, so the
        // measurements do not add up.
        const auto showEmitter = [&](const char* name) {
            KZParticleEffectInstance* instance = gpParticleSystem->CreateInstance(explosion, true);
            instance->SetPosition({0, 0, 40});
            instance->SetSingleEmitter(name);
            stage.Run(3);
            const Difference difference(stage.TakePicture(), empty);
            instance->Release(true);
            return difference;
        };
        EXPECT_GT(showEmitter("wave").GetCount(), 50u) << "the air bends the picture";
        // Measured before the loop below strips the flags in the shared effect data. The second
        // flash then shows particles without light, and the gap between the two counts is the
        // share of the light.
        const u32 withLight = showEmitter("flash").mBrighter;
        for (KZParticleEmitterData& emitter : explosion->mEmitterData)
            emitter.mRenderFlags = KZParticleRenderFlags::Particles;
        EXPECT_GT(withLight, showEmitter("flash").mBrighter + 200) << "the flash lights the floor";

        KZParticleEffectData* flame = gpParticleSystem->FindEffectData("flame_jet");
        KZParticleEffectInstance* instance = gpParticleSystem->CreateInstance(flame, true);
        const u32 version = flame->mVersion;
        stage.Run(10);
        gpAssetManager->RequestReload("Effects/flame_jet.kzx");
        while (flame->mVersion == version)
            stage.Run();
        stage.Run(8);
        // Eight frames make 0.27 s, while an instance without a restart would be at least 18
        // frames or 0.6 s old. TakePicture would add two frames, so the age is read first.
        EXPECT_LT(instance->GetAge(), 0.35) << "it has started again";
        EXPECT_GT(Difference(stage.TakePicture(), empty).GetCount(), 100u);

        for (const KZCheat cheat : {KZCheat::DontUpdateParticles, KZCheat::DontRenderParticles}) {
            const f64 age = instance->GetAge();
            gpCheatManager->ToggleCheat(cheat);
            EXPECT_EQ(Difference(stage.TakePicture(), empty).GetCount(), 0u);
            // Checks both directions: during the two frames of TakePicture, the age stands still
            // with the first cheat and has to move on with the second.
            EXPECT_EQ(instance->GetAge() == age, cheat == KZCheat::DontUpdateParticles);
            gpCheatManager->ToggleCheat(cheat);
        }
        instance->Release(true);
    });
}

TEST(ParticlePictures, EffectsSleepFarFromTheViewAndWakeAsIfTheyHadRun) {
    RunOnStage(cOptions, [](Stage& stage) {
        const KZVector3 far(5000, 0, 0);
        KZGameObject3D* mob = stage.Add(stage.Load("Mobs/brute.mid"), far);
        stage.Run();
        // The explicit return type gives a safe pointer, which tells later whether the object
        // still exists.
        const auto play = [&](const char* name) -> KZSafePtr<KZAttachedParticleInstance> {
            return mob->PlayEffectOnBone(gpParticleSystem->FindEffectData(name), 1, false, {});
        };
        const auto loop = play("aura_shield"), stopped = play("aura_slow"), brief = play("explosion_small");
        // A lamp's only particle spawns at the start and lives for hours.
        const auto lamp = play("lamp_halo");
        // The 90 frames below are 3 s for the stage but 3000 s for the lamp, beyond the 1000 s
        // expected.
        lamp->GetEffectInstance()->SetTimeScale(1000.0);
        EXPECT_TRUE(mob->WouldGoUnseen(*gpParticleSystem->FindEffectData("explosion_small")));
        EXPECT_FALSE(mob->WouldGoUnseen(*gpParticleSystem->FindEffectData("aura_shield")));
        stage.Run(30);
        stopped->StopEffect();
        stage.Run(60);
        EXPECT_EQ(gpParticleSystem->GetLiveParticleCount(), 0u);
        EXPECT_EQ(gpParticleSystem->GetInstanceCount(), 2u);
        EXPECT_TRUE(loop && !stopped && !brief);

        // The camera jumps to it during a pause. The shield spawns six particles a second, which live for 0.75 s.
        const KZParticleEffectInstance* shield = loop->GetEffectInstance();
        gpParticleSystem->SetPaused(true);
        stage.LookAt(far, 300.0f);
        stage.Run(2);
        // Six a second for 0.75 s means 4.5 live particles on average, so three is a cautious
        // minimum. The age of 3 s comes from the 30 + 60 frames before the pause.
        EXPECT_GE(gpParticleSystem->GetDrawnParticleCount(), 3u);
        EXPECT_NEAR(shield->GetAge(), 3.0, 0.1);
        EXPECT_GT(lamp->GetEffectInstance()->GetAge(), 1000.0);
        EXPECT_EQ(lamp->GetEffectInstance()->GetLiveParticleCount(), 1u);
        KZVector3 bone;
        ASSERT_TRUE(mob->GetBonePositionByIndex(1, &bone));
        EXPECT_LT((shield->GetPosition() - bone).Length(), 0.01f);

        // The mob walks into the view of a camera that stands still.
        gpParticleSystem->SetPaused(false);
        stage.LookAt({}, 300.0f);
        stage.Run(10);
        for (f32 x = 1500.0f; x > 0.0f; x -= 10.0f) {
            mob->SetPosition({x, 0, 0});
            stage.Run();
            // Only frames in which a sphere of radius 30 at the mob is visible count, so the
            // particles have to be there from the first of them.
            if (gpGraphicsManager->GetScreenSegmentVisibilityMask({{x, 0, 0}, 30.0f}, false)) {
                ASSERT_GE(shield->GetLiveParticleCount(), 3u) << x;
            }
        }
    });
}

} // namespace
