/*
 * Controls the asset viewer as an outside tool would, with text commands, keys and gestures, and
 * checks what it shows. A command returns its error text at once, or an empty string, but its
 * effect may need a frame or a finished load, so the scripts wait before they look. The helpers at
 * the top ask the running viewer for its animation, its effect and the assets in memory. Most
 * scripts go on after an error, to show that a refused or failed request leaves the viewer
 * working.
 */
#include "tests/game/assetviewer/viewer.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/devtools/kzdebugmenu.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "game/assetviewer/assetmodesettings.h"
#include "tests/reports.h"

using testing::Contains;

namespace {

// While two animations blend, neither has the full weight. The callers therefore wait 15 frames
// after a change, and a model must be shown, as its pointer is not checked.
bool IsPlaying(const char* animation) {
    const KZGrannyDrawable* model = GetViewer().GetModel().GetDrawable();
    const i32 handle = model->GetModelInstanceDescription()->GetAnimationBucketIndex(animation);
    return model->GetAnimationController()->GetAnimationWeight(handle) > 0.99f;
}

KZParticleEffectInstance* GetEffect() {
    return GetViewer().GetEffect().GetInstance();
}

// An empty name means that there is no effect, so callers can compare without a check for null.
std::string GetEffectName() {
    return GetEffect() ? GetEffect()->GetEffectData()->mName.GetUtf8Ptr() : "";
}

// Looks the asset up without requesting it, so that the question does not itself bring the asset
// into memory. The reference ends with the call and keeps nothing loaded.
bool IsInMemory(const char* name) {
    KZAssetReference<KZAsset> asset;
    asset.Find(name);
    return static_cast<bool>(asset);
}

TEST(AssetViewer, ShowsModelsAndCyclesTheirAnimations) {
    const auto script = []() -> GameScript {
        co_await Until(&IsModelShown);
        co_await Frames(15);
        EXPECT_TRUE(IsPlaying("idle"));
        // The third press wraps around to the animation that played at the start.
        for (const char* next : {"walk", "charge", "idle"}) {
            co_await Press(KZInputCode::Keyboard_A);
            co_await Frames(15);
            EXPECT_TRUE(IsPlaying(next)) << next;
        }
        for (const bool isMenuOpen : {false, true}) {
            gpDebugMenu->SetOpen(isMenuOpen);
            // The tap is handled while it is posted, so the index can be checked without waiting
            // for a frame.
            KZPost<MessageType::TapGesture>(cNoHandle, cSubscribers, KZMessageData_DiscreteGestureEvent());
            EXPECT_EQ(GetViewer().GetModel().GetCurrentAnimation(), isMenuOpen ? 1 : 0);
        }
        gpDebugMenu->SetOpen(false);

        // A request replaces one that is still loading.
        Send("loadmodel Samples/bearer.mid");
        co_await Frames(1);
        Send("loadmodel Terrain\\boulder.mid");
        co_await Until(&IsModelShown);
        co_await Press(KZInputCode::Keyboard_A);
        EXPECT_EQ(GetViewer().GetModel().GetCurrentAnimation(), -1) << "A boulder has no animations.";
        // Replacing the model must also release it, or each model viewed would stay in memory.
        EXPECT_FALSE(IsInMemory("Samples/keeper.mid"));

        // A missing asset and existing ones of another kind get the same refusal, and the boulder
        // stays on show.
        for (const std::string name : {"no/such.mid", "Gameplay/settings.global", "Textures/sky_day.png"}) {
            EXPECT_EQ(Send("loadmodel " + name), "ERROR: There is no model description " + name + ".");
            co_await Frames(5);
            EXPECT_TRUE(IsModelShown()) << name;
        }
        Send("hidemodel");
        co_await Frames(5);
        EXPECT_FALSE(IsModelShown());
    };
    RunViewer(script, {"-asset", "Samples/keeper.mid"});
}

TEST(AssetViewer, ReportsAModelThatFailsToLoadAndGoesOn) {
    RunViewer([]() -> GameScript {
        // This entry has a name but no content: it appears in the list of models, in spite of its
        // upper-case ending, and loading it must fail.
        gpAssetManager->UpdateRadEntry("Samples/lost.MID", KZSerializedDataAsset::cTypeHash, {}, {}, false,
                                       nullptr);
        co_await Frames(2);
        EXPECT_THAT(GetViewer().GetNames().mModelNames, Contains(KZFileName("Samples/lost.MID")));
        EXPECT_THAT(GetViewer().GetNames().mLUTNames, Contains(KZFileName("Textures/warm.lut")));
        {
            // The failed load raises assertions, which are tolerated only until this block ends.
            // The two frames at its end give the viewer time to notice the failure inside it.
            const ExpectedAssertions expected;
            Send("loadmodel Samples/lost.MID");
            // A reference of the test's own lets it watch the state, whatever the viewer does with
            // its request.
            KZAssetReference<KZAsset> lost;
            lost.Request("Samples/lost.MID");
            co_await Until([&] { return lost->GetState() == KZAssetState::Failed; });
            co_await Frames(2);
        }
        Send("loadmodel Samples/keeper.mid");
        co_await Until(&IsModelShown);
    });
}

TEST(AssetViewer, PlaysRepeatsAndStopsEffects) {
    RunViewer([]() -> GameScript {
        EXPECT_THAT(GetViewer().GetNames().mParticleEffectNames, Contains("aura_burn"));
        EXPECT_EQ(Send("playeffect aura_burn"), "");
        co_await Frames(20);
        // Effect names match in any case, so this asks for the effect that already runs. Its age
        // stays above 0.5, while the restart below brings it under 0.1.
        EXPECT_EQ(Send("playeffect AURA_burn"), "");
        EXPECT_GT(GetEffect()->GetAge(), 0.5) << "The same effect goes on running.";
        Send("restarteffect");
        co_await Frames(1);
        EXPECT_LT(GetEffect()->GetAge(), 0.1);

        co_await Frames(20);
        Send("stopeffect");
        co_await Frames(1);
        EXPECT_GT(gpParticleSystem->GetLiveParticleCount(), 0u) << "Its particles run out.";
        co_await Frames(60);
        // Stopping only ends the supply of particles. The instance goes once the last of them has
        // died, which 60 frames allow for.
        EXPECT_EQ(gpParticleSystem->GetInstanceCount(), 0u);

        Send("repeatparticleeffect false");
        Send("playeffect hit_spark");
        co_await Frames(200);
        // Without repetition the effect ends by itself, but the viewer still holds its instance,
        // so this pointer is not null.
        EXPECT_FALSE(GetEffect()->IsActive());
        // One command carries several settings and the effect's name, separated by commas, and a
        // field may be empty.
        Send("particleeditorstate 0,1,,hit_spark");
        co_await Frames(2);
        EXPECT_GT(GetEffect()->GetLiveParticleCount(), 0u);
        EXPECT_FALSE(GetViewer().GetSettings()->mDisplayAxisLines);
        EXPECT_FALSE(GetViewer().GetCameraComponent()->mMouseEnabled);

        // A new name in the settings starts its effect once.
        GetViewer().GetSettings()->mParticleEffectName = "fire_trail";
        co_await Frames(1);
        EXPECT_EQ(GetEffectName(), "fire_trail");
        // An unknown name is an error, yet it also ends the effect that was running.
        EXPECT_EQ(Send("playeffect nothing"), "ERROR: Failed to find the effect ( nothing )!");
        co_await Frames(2);
        EXPECT_EQ(GetEffectName(), "");
    });
}

TEST(AssetViewer, SetsTheCameraAndIgnoresMalformedCommands) {
    RunViewer([]() -> GameScript {
        // The second angle is limited to just under a right angle, 1.5707963, so 9 ends up as
        // 1.5704823 below.
        Send("setcamerarotation 1 9");
        Send("setcameradistance 80");
        Send("playeffect aura_burn");
        // These lack a value, hold text for a number, or exceed the range of a float, as 1e99
        // does. They are dropped without an error, and the values set above must survive them,
        // even where the first number of a pair is valid.
        for (const char* command :
             {"setcamerarotation 2", "setcamerarotation 2 up", "setcamerarotation 1e99 0",
              "setcameradistance", "setcameradistance far", "particleeditorstate 0,0,x"})
            EXPECT_EQ(Send(command), "");
        {
            const ExpectedAssertions expected;
            // Unlike effect names, command names depend on case.
            EXPECT_EQ(Send("PlayEffect x"),
                      "ERROR: assetviewmode got a command ( PlayEffect ) that is not supported!");
        }
        co_await Frames(1);
        const AssetViewCameraComponent& camera = *GetViewer().GetCameraComponent();
        EXPECT_EQ(camera.mTheta, 1.0f);
        EXPECT_EQ(camera.mPhi, 1.5704823f);
        EXPECT_EQ(camera.mDistance, 80.0f);
        EXPECT_TRUE(GetViewer().GetSettings()->mDisplayAxisLines);
        EXPECT_EQ(GetEffectName(), "aura_burn");
    });
}

TEST(AssetViewer, LightsTheSceneWithTexturesAndLeavesNothingBehind) {
    RunViewer([]() -> GameScript {
        // The second visit would fail on anything that the first left in a bad state.
        for (u32 visit = 0; visit < 2; ++visit) {
            Send("loadmodel Cores/core.mid"); // which carries an effect
            Send("playeffect aura_burn");
            // Full paths of either platform's style must lead to the same assets as the short name
            // used for the third texture.
            Send("setskybox C:\\my game\\Textures\\sky_day.png");
            Send("setreflectionmap /home/me/content/Textures/reflection_day.cubdds");
            Send("setlut Textures/warm.lut");
            co_await Until([] {
                return IsModelShown() && gpGraphicsManager->GetSkyTexture() &&
                       gpLightManager->mReflectionMap && gpLightManager->mColorLUT;
            });
            // The first texture does not exist and the second is of another kind. Both are
            // refused, and the textures already set stay in use.
            for (const char* command :
                 {"setskybox Textures/sky_dax.png", "setreflectionmap Textures/warm.lut"})
                EXPECT_THAT(Send(command), testing::EndsWith("is not a texture of the right kind."));
            co_await Frames(2);
            EXPECT_TRUE(gpGraphicsManager->GetSkyTexture() && gpLightManager->mReflectionMap);
            // Without a name, the command removes the map.
            Send("setreflectionmap");
            co_await Frames(2);
            EXPECT_FALSE(gpLightManager->mReflectionMap);

            co_await SwitchTo(KZApplicationModeId::Menu);
            EXPECT_FALSE(gpGraphicsManager->GetSkyTexture() || gpLightManager->mColorLUT ||
                         gpLightManager->mSun);
            // The assets must have left memory too, not just be out of use.
            EXPECT_FALSE(IsInMemory("Textures/warm.lut") || IsInMemory("AssetMode/settings.assetmode"));
            // Gives the last particles time to die, since their effects count as instances until
            // then.
            co_await Frames(100);
            EXPECT_EQ(gpParticleSystem->GetInstanceCount(), 0u);
            co_await SwitchTo(KZApplicationModeId::AssetView);
        }
    });
}

} // namespace
