/*
 * Plays particle effects through the particle system and checks when they end, how they take
 * warm-ups, reloads, slow frames and crowds, and how game objects, messages and the editing tool
 * drive them. The tests change mEffect or mData, fetch the effect with GetEffect and let frames of
 * 1/60 s pass with RunFrames. A safe pointer that turns null shows that an instance is gone.
 * Unless a test changes it, an emitter gives ten particles a second that live for one second, so
 * about ten are alive at a time.
 */
#include "engine/assets/kzdataassets.h"
#include "engine/graphics/kzgraphicsassets.h"
#include "engine/graphics/particleeffects/kzpositionedparticleinstance.h"
#include "engine/math/kzrandom.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/threads/kzframeclock.h"
#include "tests/engine/assets/assetworld.h"
#include "tests/engine/graphics/particleeffects/particleworld.h"

#include <thread>

namespace {

using Instance = KZParticleEffectInstance;

// The last particle dies a second after it was born.
TEST_F(Particles, AnEffectEndsInItsTime) {
    // The seconds count from the action, which comes about one second after the start. A stopped
    // effect waits for its last particle, a fade adds its 0.5 s to that, and a doubled time scale
    // halves the wait. Of a life time of 5 s there are 4 left, and a hidden effect has nothing to
    // wait for.
    const struct {
        const char* name;
        std::function<void(Instance*)> action;
        f32 seconds;
    } cases[] = {
        {"released at once", [](Instance* instance) { instance->Release(true); }, 0},
        {"stopped", [](Instance* instance) { instance->StopAndRelease(); }, 1.1f},
        {"faded", [](Instance* instance) { instance->FadeOut(0.5f), instance->Release(false); }, 1.5f},
        {"twice as fast", [](Instance* instance) { instance->SetTimeScale(2), instance->StopAndRelease(); },
         0.55f},
        {"without particles for its stop time",
         [](Instance* instance) {
             instance->SetSpawnPermissionCallback([](f64) { return false; });
             instance->Release(false);
         },
         2.1f},
        {"its life time", [](Instance* instance) { instance->Release(false); }, 4},
        {"frozen", [](Instance* instance) { instance->Hide(), instance->StopAndRelease(); }, 0},
    };
    mEffect.mLifeTime = 5.0;
    for (const auto& test : cases) {
        const KZSafePtr<Instance> instance = mSystem.CreateInstance(GetEffect(), true);
        RunFrames(61);
        test.action(instance);
        u32 frames = 0;
        // The limit turns an effect that never ends into a failed expectation instead of a test
        // that hangs.
        for (; instance && frames < 1000; ++frames)
            RunFrames(1);
        EXPECT_NEAR(frames / 60.0f, test.seconds, 0.13f) << test.name;
    }

    // Waiting for particles with such a life would keep a stopped effect for more than a day, so
    // it has to go without them.
    mData.mLife = Constant(100000);
    const KZSafePtr<Instance> lamp = mSystem.CreateInstance(GetEffect(), true);
    RunFrames(61);
    lamp->StopAndRelease();
    RunFrames(2);
    EXPECT_FALSE(lamp) << "endless particles outlived their effect";
}

TEST_F(Particles, WarmUpResetAndReloadKeepThePlace) {
    mEffect.mStartTime = 0.55f;
    Instance* instance = mSystem.CreateInstance(GetEffect(), false);
    // The position is set before the start, because the warm-up already emits particles there. The
    // centre of the bounds shows it.
    instance->SetPosition({7, 0, 0});
    const auto expectWarm = [&](const char* when) {
        // In 0.55 s at ten a second about 5 particles are born, and none has died yet. The
        // tolerance of the age leaves room for the one frame that runs after a reset or reload.
        EXPECT_NEAR(instance->GetAge(), 0.55, 0.02) << when;
        EXPECT_NEAR(instance->GetLiveParticleCount(), 5, 1) << when;
        EXPECT_NEAR(instance->GetEmitters()[0].GetBounds().mCenter.x, 7, 0.01f) << when;
    };
    instance->Start(true);
    expectWarm("after the start");
    RunFrames(100);
    instance->Reset(true);
    RunFrames(1);
    expectWarm("after a reset");

    RunFrames(100);
    // A released effect that still emits stays alive, so the raw pointer remains good, and the
    // reload must not lose the released state.
    instance->Release(false);
    mEffect.mEmitterData.resize(20); // the emitters move, and the new ones are disabled
    GetEffect();
    RunFrames(1);
    expectWarm("after a reload");
    EXPECT_TRUE(instance->IsReleased());

    // So long a warm-up must still return, and with no more than the steady ten particles.
    mEffect.mStartTime = 1e30f;
    EXPECT_NEAR(mSystem.CreateInstance(GetEffect(), true)->GetLiveParticleCount(), 10, 1);
}

TEST_F(Particles, SlowFramesKeepBurstsAndLowerTheQuality) {
    // Emits 300 a second for 0.07 s and then nothing, about 20 particles. The whole burst lies
    // within the first frame of 0.2 s, so it would be lost if the rate were read once a frame.
    mData.mNumber = Curve({0.07f, 0.071f}, {300, 0});
    mSystem.PlayEffect(GetEffect(), {});
    RunFrames(3, 0.2f);
    EXPECT_NEAR(mSystem.GetLiveParticleCount(), 19, 3);
    // Twelve seconds of slow frames end the effect and bring the quality down to 0.15. Five
    // seconds at 60 frames a second bring it back to 1.
    RunFrames(60, 0.2f);
    EXPECT_EQ(mSystem.GetInstanceCount(), 0u);
    EXPECT_EQ(mSystem.GetQuality(), 0.15f);
    RunFrames(300);
    EXPECT_EQ(mSystem.GetQuality(), 1.0f);
}

TEST_F(Particles, EndlessEffectsDoNotPileUp) {
    mData.mMaxParticleCount = 1'000'000;
    KZParticleEffectData* effect = GetEffect();
    // This is the oldest instance, but it is not released, so it must survive when the system
    // thins out the 2500 that nobody holds.
    const KZSafePtr<Instance> held = mSystem.CreateInstance(effect, true);
    for (u32 i = 0; i < 2500; ++i)
        mSystem.PlayEffect(effect, {});
    RunFrames(1);
    EXPECT_LT(mSystem.GetInstanceCount(), 2000u);
    EXPECT_TRUE(held && held->IsActive());
}

// What is left of a fight must not show in the next one. The weather of the level may be an endless effect that nobody holds.
TEST_F(Particles, WhatNobodyHoldsEndsWithTheLevel) {
    const KZSafePtr<Instance> stopped = mSystem.CreateInstance(GetEffect(), true);
    const KZSafePtr<Instance> weather = mSystem.CreateInstance(&mEffect, true);
    const KZSafePtr<Instance> held = mSystem.CreateInstance(&mEffect, true);
    RunFrames(30);
    stopped->StopAndRelease();
    weather->Release(false);
    // After half a second the stopped effect still has live particles, and it goes all the same.
    // The weather is released too but was never stopped, so it stays.
    mSystem.EndReleasedEffects();
    RunFrames(1);
    EXPECT_FALSE(stopped);
    EXPECT_TRUE(weather && weather->IsActive());
    EXPECT_TRUE(held && held->IsActive());
}

TEST_F(Particles, ObjectsCarryTheirEffectsAndClearThemAway) {
    // With a null pointer here, a use of the shared generator would crash the test. The last line
    // puts it back.
    KZRandom* const random = std::exchange(gpRandom, nullptr); // particles never need it
    mData.mRandomColor = mData.mKeyColorsOnly = mData.mRandomStartFrame = mData.mRandomNextFrame = true;
    mData.mNumFrames = mData.mFrameDelay = 3;
    mData.mInitialSpeed = Constant(10);
    mEffect.mStartTime = 0.5f;
    auto* owner = KZCreate<KZGameObject3D>();
    // Forward is now x and up is z. The offset {0, 2, 0} is not turned along, as the places
    // expected below show.
    owner->GetWorldPlacement().SetOrientation(KZVector3::cUnitX, KZVector3::cUnitZ);
    owner->SetPosition({100, 0, 0});
    const KZSafePtr<KZAttachedParticleInstance> attached =
        owner->PlayEffectOnBone(GetEffect(), 0, true, {0, 2, 0});
    const KZSafePtr<KZMovingParticleInstance> moving =
        owner->PlayMovingEffect(&mEffect, {}, {0, 0, 60}, false);
    RunFrames(1);
    const KZVector3 center = attached->GetEffectInstance()->GetEmitters()[0].GetBounds().mCenter;
    // At speed 10 the warm-up of half a second spreads the particles over about 5 units along x,
    // so their centre is 2 to 3 units ahead of 100.
    EXPECT_LT((center - KZVector3(103, 2, 0)).Length(), 1) << "it warms up on the bone, and emits forwards";
    owner->SetPosition({200, 0, 0});
    RunFrames(29);
    EXPECT_EQ(attached->GetEffectInstance()->GetPosition(), KZVector3(200, 2, 0));
    // A speed of 60 for the 30 frames since the start gives 30. The 10 frames at three times the
    // speed below count as 30 more, which makes 60.
    EXPECT_NEAR(moving->GetEffectInstance()->GetPosition().z, 30, 0.01f);
    gTimeScale = 3.0f;
    RunFrames(10);
    gTimeScale = 1.0f;
    EXPECT_NEAR(moving->GetEffectInstance()->GetPosition().z, 60, 0.01f);

    KZMessageData_ParticleSpawned spawned, copy;
    spawned.mpParticleInstancePtr = moving.Get();
    ASSERT_TRUE(KZCopySerializable(&spawned, &copy));
    // The copy must keep the pointer and also the derived class of the object behind it.
    EXPECT_TRUE(copy.mpParticleInstancePtr &&
                copy.mpParticleInstancePtr->IsA(KZMovingParticleInstance::cTypeHash));

    moving->StopEffect();
    // Half a second is less than the life of a particle, so the object is still there. The 50
    // frames after that take it past the end.
    RunFrames(30);
    EXPECT_TRUE(moving) << "its particles live on";
    RunFrames(50);
    EXPECT_FALSE(moving);

    // An effect that starts in a parallel-for reaches its object later, and may be stopped before that.
    {
        // Within these braces the code counts as running outside the frame jobs, which makes the
        // effect take the delayed way to its owner. The scope has to end before the next frames
        // run.
        const KZFrameJobScope scope(KZFrameJob::None);
        owner->PlayEffectOnBone(&mEffect, 0, false, {})->StopEffect();
    }
    RunFrames(5);
    // What is left is the attached effect. Deleting its owner stops it, and 80 frames are enough
    // for its last particles to die.
    EXPECT_EQ(mSystem.GetInstanceCount(), 1u);
    gpObjectManager->AddToDeleteList(owner);
    RunFrames(80);
    EXPECT_EQ(mSystem.GetInstanceCount(), 0u);

    // A projectile leaves its explosion behind. Its object must not need another update, because the game may close.
    auto* projectile = KZCreate<KZGameObject3D>();
    const KZSafePtr<KZPositionedParticleInstance> explosion =
        projectile->PlayEffectAtPosition(&mEffect, {}, false);
    RunFrames(1);
    projectile->AbandonAttachedEffects();
    // Ends the frame without an update. The object that carried the effect is gone after it, while
    // the effect itself plays on and is still counted.
    EndFrame();
    EXPECT_FALSE(explosion);
    EXPECT_EQ(mSystem.GetInstanceCount(), 1u);
    gpObjectManager->AddToDeleteList(projectile);
    gpRandom = random;
}

TEST_F(Particles, ObeyTheEditingTool) {
    mEffect.mEmitterData = {mData, mData};
    mEffect.mEmitterData[1].mName = "second";
    mEffect.mEmitterData[1].mNumber = Constant(30);
    mSystem.CreateInstance(GetEffect(), true);
    // Sends a line as the tool does: the second word is the command, the third its first argument.
    // The empty answer means that there was no error. The 120 frames are twice the life of a
    // particle, so those of emitters now switched off are gone before the count.
    const auto countAfter = [&](const KZString& line) {
        KZArray<KZString> words;
        line.Tokenize(" ", &words);
        EXPECT_TRUE(mSystem.HandleRemoteCommand(words[1], words.size() > 2 ? words[2] : "", words).IsEmpty());
        RunFrames(120);
        return mSystem.GetLiveParticleCount();
    };
    // The emitters hold 10 and 30 particles, so the count tells which of them run: 30 for the
    // second, 40 for both. The name of the effect is accepted as "test" and as "Test".
    EXPECT_NEAR(countAfter("particlesystem setsingleemitter test second"), 30, 2);
    EXPECT_NEAR(countAfter("particlesystem setsingleemitter"), 40, 2);
    EXPECT_NEAR(countAfter("particlesystem particleeditorstate 0,0,Test,first"), 10, 2);
    EXPECT_FALSE(mSystem.IsVisible());
    countAfter("particlesystem setpaused true");
    // The command asks for both emitters again, but in a paused system no new particles appear,
    // and the count stays at 10.
    EXPECT_NEAR(countAfter("particlesystem setsingleemitter"), 10, 2) << "nothing moves";
    EXPECT_NEAR(countAfter("particlesystem particleeditorstate 0,1"), 10, 2) << "too few fields";
    // Names of commands keep their case: "setpaused" was accepted above.
    EXPECT_EQ(mSystem.HandleRemoteCommand("SetPaused", "", {}),
              "ERROR: The particle system got an unrecognized command: SetPaused");
}

TEST(ParticleAssets, LoadAndPlayWithoutADevice) {
    AssetWorld world;
    KZParticleEffectData effect;
    effect.mName = "Spark";
    // These are factors on the values of the emitter. The particle count expected below, 21, is
    // 10.5 a second times a life of 2 s.
    effect.mLife = effect.mNumber = Constant(1);
    KZParticleEmitterData& emitter = effect.mEmitterData.emplace_back();
    emitter.mTextureFileName = "spark.png";
    emitter.mLife = Constant(2);
    emitter.mNumber = Constant(10.5f);
    // The bytes are no image. Without a device nobody decodes them, and the emitter gets its
    // texture object all the same.
    world.Add("spark.png", "no device reads this", KZTextureAsset::cTypeHash);
    world.Add("spark.kzx", AssetWorld::Store(&effect), KZSerializedDataAsset::cTypeHash, {0});
    world.WriteDatabase();
    world.Start();

    KZParticleSystem* system = nullptr;
    world.InUpdate([&] {
        AssetWorld::Request("spark.kzx"); // from the working folder
        system = KZCreate<KZParticleSystem>();
        system->StartUp();
    });
    ASSERT_TRUE(world.WaitUntil([&] { return system->IsLoaded(); }));
    world.InUpdate([&] {
        const KZParticleEffectData* loaded = system->FindEffectData("Spark");
        ASSERT_TRUE(loaded);
        EXPECT_EQ(loaded->mEmitterData[0].mParticleCount, 21u);
        EXPECT_TRUE(loaded->mEmitterData[0].mTexture);
        // The second name differs in case and the third place is not a number, so one request of
        // the three starts an effect. The count follows in the same job, so the messages have to
        // arrive during the post.
        for (const auto& [name, x] : {std::pair("Spark", 1.0f), {"spark", 1.0f}, {"Spark", NAN}}) {
            auto* request = KZCreate<KZMessageData_SpawnParticleEffectAtPos>();
            request->mEffectName = name;
            request->mPos.x = x;
            KZPost<MessageType::SpawnParticleEffectAtPos>(cNoHandle, system->GetHandle(), request);
        }
        EXPECT_EQ(system->GetInstanceCount(), 1u);
        // Asset 1 is spark.kzx, the second one added, which was requested above.
        gpAssetManager->ReleaseAsset(1);
        system->ReleaseAssets();
        gpObjectManager->AddToDeleteList(system);
    });
    // Lets the queued deletion happen before the world is destroyed.
    world.WaitFrames(4);
}

// This is for the thread sanitizer.
TEST_F(Particles, MayStartAndStopWhileTheyAreUpdated) {
    mEffect.mStartTime = 0.1f;
    mEffect.mLifeTime = 1.0;
    KZParticleEffectData* effect = GetEffect();
    std::vector<Instance*> held;
    // The instances are never released while the threads run, so their raw pointers stay good.
    for (u32 i = 0; i < 40; ++i)
        held.push_back(mSystem.CreateInstance(effect, true));
    RunFrames(1);
    {
        const auto play = [&] {
            for (Instance* instance : held) {
                mSystem.PlayEffect(effect, {});
                instance->SetPosition({1, 2, 3});
                instance->Reset(true);
                instance->Start(true);
                instance->FadeOut(0.1f);
            }
        };
        // Both threads use the same instances on purpose. They are joined at the closing brace, so
        // the count below is read when they are done.
        const std::jthread first(play), second(play);
        // This makes 0.4 s, less than the life time of one second, so none of the effects ends
        // before the count.
        for (u32 i = 0; i < 20; ++i)
            mSystem.Update(0.02f);
    }
    // The 40 that are held, and 40 more from each of the two threads.
    EXPECT_EQ(mSystem.GetInstanceCount(), 120u);
    for (Instance* instance : held)
        instance->StopAndRelease();
    RunFrames(80);
    EXPECT_EQ(mSystem.GetInstanceCount(), 0u);
}

} // namespace
