/*
 * Puts models on a stage and compares pictures of it, to show that animation, shadows, materials,
 * levels of detail, reloads and instances have the effect they should. Each test passes RunOnStage
 * a function that adds objects, lets frames pass with Run and takes pictures. The pictures are
 * compared with others from the same run: a lower limit on the Difference demands a visible
 * change, and an upper limit demands that nothing visible happened. What one step switches on must
 * therefore be undone before a later step compares with an older picture.
 */
#include "engine/graphics/kzenginesettings.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "game/graphics/firstpersondrawable.h"
#include "tests/game/graphics/models/comparing.h"
#include "tests/game/graphics/models/stage.h"

#include <gtest/gtest.h>

namespace {

// Ends in a space so that a test can append options. Two tests add "-shadows 0" behind the
// "-shadows 2" given here.
const std::string cOptions = "-debugdx -windowsize 320 200 -ssao 0 -shadows 2 ";

// A tower whose pose is set by hand: the test writes the two angles, and OverridePose puts them on
// the bones "yaw" and "pitch".
class Turret : public KZGameObject3D {
public:
    // mpModel is set only after the object has been added. Until then this returns false, which
    // keeps OverridePose from using a null pointer.
    bool WantsPoseOverride() override { return mpModel != nullptr; }
    void OverridePose(f32) override {
        SetBoneLocalRotation(mpModel->FindBone("yaw"), KZQuaternion::FromAxisAngle(KZVector3::cUnitX, mYaw));
        SetBoneLocalRotation(mpModel->FindBone("pitch"),
                             KZQuaternion::FromAxisAngle(KZVector3::cUnitZ, mPitch));
    }

    KZGrannyDrawable* mpModel = nullptr;
    f32 mYaw = 0.0f, mPitch = 0.0f;
};

// Starts a looping animation, looked up by name in the model's description, and returns the
// controller so that the caller can stop it. The object must already have a model instance.
KZGrannyAnimationController* Play(KZGameObject3D* object, const char* animation) {
    KZGrannyDrawable* model = object->GetModelInstance();
    KZGrannyAnimationController* controller = model->GetAnimationController();
    controller->SetAlwaysEvaluate(true);
    controller->PlayAnimation(model->GetModelInstanceDescription()->GetAnimationBucketIndex(animation),
                              {.mLoop = true});
    return controller;
}

TEST(ModelPictures, AMobWalksAndATowerAimsInEveryRenderMode) {
    RunOnStage(cOptions, [](Stage& stage) {
        stage.LookAt({0, 0, 20}, 190.0f);
        stage.AddFloor(6);
        auto* mobDescription = const_cast<KZModelInstanceDescription*>(stage.Load("Mobs/brute.mid"));
        auto* towerDescription = const_cast<KZModelInstanceDescription*>(stage.Load("Towers/gun_0.mid"));
        KZGameObject3D* mob = stage.Add(mobDescription, {38, -10, 0}, 1.9f);
        auto* tower = stage.Add<Turret>(towerDescription, {-35, 0, 0});
        tower->mpModel = tower->GetModelInstance();
        tower->mpModel->GetAnimationController()->SetAlwaysEvaluate(true);

        std::vector<Picture> sheet;
        for (const KZRenderMode mode :
             {KZRenderMode::DeferredShading, KZRenderMode::DeferredLighting, KZRenderMode::ForwardShading}) {
            SCOPED_TRACE(static_cast<int>(mode));
            gpGraphicsManager->RequestRenderMode(mode);
            // Frames pass before the first question, so that IsLoaded is not asked before the
            // request for the new mode could take effect.
            do
                stage.Run(2);
            while (!gpGraphicsManager->IsLoaded());
            stage.Run();
            // Adds a picture to the sheet and compares it with the one before, so the sheet must
            // already hold a picture.
            const auto expectChange = [&](const char* what, u32 least) {
                sheet.push_back(stage.TakePicture());
                EXPECT_GT(Difference(sheet.back(), sheet[sheet.size() - 2]).GetCount(), least) << what;
            };

            // The previous mode has left the tower turned, so its pose is reset before the first
            // picture of this mode.
            tower->mYaw = tower->mPitch = 0.0f;
            KZGrannyAnimationController* walk = Play(mob, "walk");
            // Added without a comparison, because the picture before it, if there is one, shows
            // another mode. With the three changes below, each mode fills one row of four.
            sheet.push_back(stage.TakePicture());
            stage.Run(7);
            expectChange("the legs move", 100);
            // The mob must stop here, or its moving legs would add to the differences counted
            // below.
            walk->StopAllAnimations();
            tower->mYaw = 1.9f;
            tower->mPitch = 0.5f;
            expectChange("the tower turns", 800);

            // A description whose shadows are switched off loses them, and so the floor gets brighter.
            const auto setShadows = [&](KZModelShadowPass pass) {
                towerDescription->mModelShadowPass = pass;
                // Changing the field is not enough. This call makes the description take up its
                // new values, as it does for the renamed model in a later test.
                towerDescription->OnSerializeComplete(nullptr, false);
            };
            setShadows({});
            // This picture is compared but not added, so sheet.back() still shows the turned tower
            // with its shadow. Only brighter pixels count, as a lost shadow can only brighten the
            // floor.
            EXPECT_GT(Difference(stage.TakePicture(), sheet.back()).mBrighter, 500u) << "the tower's shadow";
            // The shadow must be back before the next comparison, whose older picture includes it.
            setShadows(KZModelShadowPass::Shadows);
            mob->GetModelInstance()->SetGlass(true);
            expectChange("the mob turns to glass", 1000);
            mob->GetModelInstance()->SetGlass(false);
        }
        ShowSheet("models", sheet, 4);
    });
}

// docs/keeper.py has made the file, which holds the model and its three actions.
TEST(ModelPictures, ACharacterFromBlenderWalks) {
    RunOnStage(cOptions, [](Stage& stage) {
        stage.LookAt({0, 0, 20}, 70.0f);
        stage.AddFloor(4);
        KZGameObject3D* keeper = stage.Add(stage.Load("Samples/keeper.mid"), {}, 1.0f);
        const KZGrannyAnimationController* controller = Play(keeper, "walk");
        EXPECT_NEAR(controller->GetAnimationDuration(1), 0.8f, 0.001f);
        stage.Run();
        std::vector<Picture> sheet = {stage.TakePicture()};
        while (sheet.size() < 4) {
            stage.Run(4);
            sheet.push_back(stage.TakePicture());
            EXPECT_GT(Difference(sheet.back(), sheet[sheet.size() - 2]).GetCount(), 200u);
        }
        KZVector3 head;
        EXPECT_TRUE(keeper->GetBonePosition("head", &head));
        EXPECT_NEAR(head.z, 31.0f, 0.5f) << "it stands upright, unit for unit";
        ShowSheet("keeper", sheet, 4);
    });
}

TEST(ModelPictures, FollowDistanceMaterialAndReloads) {
    RunOnStage(cOptions + "-shadows 0", [](Stage& stage) {
        const Picture empty = stage.TakePicture();
        // Takes a picture of one model alone: the object is removed again at the end, so that the
        // next call starts with an empty stage.
        const auto show = [&](const KZModelInstanceDescription* description, u32 material = 0) {
            KZGameObject3D* object = stage.Add(description, {});
            object->GetModelInstance()->SetMaterialIndex(material);
            stage.Run();
            const Picture picture = stage.TakePicture();
            gpObjectManager->AddToDeleteList(object);
            return picture;
        };
        const auto differ = [](const Picture& a, const Picture& b) {
            return Difference(a, b).GetCount() > 50;
        };
        const Picture gun = show(stage.Describe({{"Towers/gun.glb", 0}}));
        const Picture tesla = show(stage.Describe({{"Towers/tesla.glb", 0}}));
        // The checks below tell by the picture which model is shown. They would prove nothing if
        // the two models or the empty stage looked alike.
        ASSERT_TRUE(differ(gun, empty) && differ(gun, tesla));

        // The camera is 300 away. The levels may be listed in any order.
        EXPECT_FALSE(differ(show(stage.Describe({{"Towers/tesla.glb", 350}, {"Towers/gun.glb", 0}})), gun));
        // The number is the distance from which a level is used. At 300, a level that starts at
        // 350 is not reached yet, so the gun was shown above, but one that starts at 250 is.
        EXPECT_FALSE(differ(show(stage.Describe({{"Towers/tesla.glb", 250}, {"Towers/gun.glb", 0}})), tesla));
        KZModelInstanceDescription* description = stage.Describe({{"Towers/gun.glb", 0}});
        EXPECT_TRUE(differ(show(description, 1), gun)) << "the second player's colours";
        EXPECT_TRUE(differ(show(description, 7), empty)) << "an unknown material list still shows the shape";
        // 250 is less than the camera's distance of 300, so nothing may be seen.
        description->mMaxVisibleDistance = 250.0f;
        EXPECT_FALSE(differ(show(description), empty));
        // Zero sets no limit, so the model added next is visible again.
        description->mMaxVisibleDistance = 0.0f;

        // The model never vanishes while its file, its texture and its shaders are read again.
        stage.Add(description, {});
        stage.Run();
        for (const char* name : {"Towers/gun.glb", "palette.png", "palette_surface.png", "palette.materials",
                                 "Shaders/granny_shaders_gbuffer.fx"})
            gpAssetManager->RequestReload(name);
        // Takes pictures for as long as the model's version is 1, and then three more. The version
        // is read after each picture, so the time before, during and after the reload is covered.
        for (u32 after = 0; after<3; after += description->GetFirstModel()->GetVersion()> 1)
            EXPECT_FALSE(differ(stage.TakePicture(), gun));

        gpAssetManager->RequestReload("Shaders/lighting.fx");
        stage.Run();
        EXPECT_TRUE(gpGraphicsManager->GetEffect(KZStandardEffect::Lighting));

        // When the description names another model, the drawable that is there shows it.
        description->mModels[0].mModelFileName = "Towers/tesla.glb";
        description->OnSerializeComplete(nullptr, false);
        EXPECT_FALSE(differ(stage.TakePicture(), tesla));
    });
}

TEST(ModelPictures, TheSettingsShowBoundsAndMotionBlur) {
    RunOnStage(cOptions + "-shadows 0", [](Stage& stage) {
        // A reference to the settings that the running game uses, so a change shows in the next
        // frames without a restart.
        KZGraphicsSettings& settings = gGlobalSettings.load()->GetEngineSettings()->mGraphicsSettings;
        stage.Add(stage.Describe({{"Towers/gun.glb", 0}}), {});
        stage.Run();
        const Picture plain = stage.TakePicture();
        std::vector<Picture> sheet;
        for (bool* setting : {&settings.mShowBoundingSpheresModels, &settings.mShowBoundingBoxesMeshes}) {
            *setting = true;
            stage.Run();
            sheet.push_back(stage.TakePicture());
            EXPECT_GT(Difference(sheet.back(), plain).mBrighter, 50u);
            *setting = false;
        }
        settings.mMotionBlurEnabled = true;
        settings.mMotionBlurScale = 0.05f;
        stage.Run();
        EXPECT_LT(Difference(stage.TakePicture(), plain).GetCount(), 10u) << "the camera stands still";
        stage.LookAt({20, 0, 20}, 250);
        // Taken right after the camera has moved, so it is blurred. The next picture comes from
        // the resting camera and is sharp. A Run between the move and this line would let the blur
        // pass.
        sheet.push_back(stage.TakePicture());
        EXPECT_GT(Difference(sheet.back(), stage.TakePicture()).GetCount(), 200u);
        ShowSheet("settings", sheet, 3);
    });
}

TEST(ModelPictures, InstancesAndArmsLookLikeSingleModels) {
    RunOnStage(cOptions, [](Stage& stage) {
        const Picture empty = stage.TakePicture();
        const KZVector3 places[] = {{-70, 0, 0}, {0, 30, 0}, {70, -20, 10}};
        // Single objects give the expected picture. Then one instanced drawable takes over their
        // placements and must look the same.
        for (const char* file : {"Blocks/floor_2.glb", "Towers/gun.glb"}) { // rigid, skinned
            SCOPED_TRACE(file);
            const KZModelInstanceDescription* description = stage.Describe({{file, 0}});
            std::vector<KZGameObject3D*> singles;
            for (const KZVector3& place : places)
                singles.push_back(stage.Add(description, place));
            stage.Run();
            const Picture expected = stage.TakePicture();
            ASSERT_GT(Difference(expected, empty).GetCount(), 1000u);

            auto* object = stage.Add<KZGameObject3D, KZInstancedGrannyDrawable>(description, {});
            auto* instances = static_cast<KZInstancedGrannyDrawable*>(object->GetModelInstance());
            for (KZGameObject3D* single : singles) {
                // The placement is read before the object goes to the delete list, so the
                // instances stand exactly where the single models stood.
                instances->AddInstance(single->GetWorldPlacement().mMatrix);
                gpObjectManager->AddToDeleteList(single);
            }
            // The second round shows that the instances last for more than one frame.
            for (u32 side = 0; side < 2; ++side) { // they stay without being added again
                stage.Run();
                EXPECT_LT(Difference(stage.TakePicture(), expected).GetCount(), 10u);
            }
            instances->ClearInstances();
            // No pixel may differ, which also shows that the single models are gone. The object
            // stays on the stage but draws nothing, so the next file starts from the same empty
            // picture.
            EXPECT_EQ(Difference(stage.TakePicture(), empty).GetCount(), 0u);
        }

        for (const char* model : {"Towers/gun.glb", "Terrain/boulder.glb"}) { // skinned and rigid
            KZGameObject3D* arms =
                stage.Add<KZGameObject3D, FirstPersonDrawable>(stage.Describe({{model, 0}}), {});
            stage.Run();
            EXPECT_GT(Difference(stage.TakePicture(), empty).GetCount(), 500u) << model;
            gpObjectManager->AddToDeleteList(arms);
        }
    });
}

TEST(ModelPictures, AModelOutsideTheViewAndAboveTheSceneStillThrowsItsShadowIntoIt) {
    RunOnStage(cOptions, [](Stage& stage) {
        stage.AddFloor(6);
        stage.Run();
        const Picture empty = stage.TakePicture();
        const KZVector3 toSun = -gpLightManager->mSun->GetDirection();
        KZVector3 position;
        // Moves a sphere with a radius of 70 towards the sun, 10 at a time, until no part of the
        // screen sees it. As it moves along the light, its shadow still falls where the search
        // began.
        while (gpGraphicsManager->GetScreenSegmentVisibilityMask({position, 70.0f}, false))
            position += toSun * 10.0f;
        // The upper bound of 10 leaves the model above the scene.
        gpLightManager->SetSceneBounds({-900, -900, -40}, {900, 900, 10});
        stage.Add(stage.Load("Mobs/brute.mid"), position);
        stage.Run(2);
        EXPECT_GT(Difference(stage.TakePicture(), empty).GetCount(), 30u);
    });
}

// The parts of a large shadow map that nobody sees keep what was drawn there last.
TEST(ModelPictures, TheGroundBelowTheSceneLiesInNoOldShadow) {
    RunOnStage("-debugdx -windowsize 320 200 -ssao 0 -shadows 4", [](Stage& stage) {
        stage.AddFloor(6);
        stage.Run();
        const Picture lit = stage.TakePicture();
        // A floor of size 0 has no instances yet, and serves here as a drawable for the roof.
        KZInstancedGrannyDrawable* roof = stage.AddFloor(0);
        // The roof is one tile, enlarged 20 times in x and y. The centre is scaled as well, so
        // that subtracting it puts the middle of the roof over the origin, at a height of 260.
        const KZVector3 middle = roof->GetModelInstanceDescription()->GetBoundingBox().GetCenter() * 20.0f;
        roof->AddInstance(KZMatrix44(20, 0, 0, 0, 0, 20, 0, 0, 0, 0, 1, 0, -middle.x, -middle.y, 260, 1));
        stage.Run();
        // Shows that the roof really threw a large shadow, more than 10000 of the window's 320 *
        // 200 = 64000 pixels. Otherwise there would be no old shadow to test against.
        EXPECT_GT(Difference(stage.TakePicture(), lit).mDarker, 10000u);
        roof->ClearInstances();
        // The scene now begins at 100, so the floor lies below it. It must look as it did before
        // the roof came.
        gpLightManager->SetSceneBounds({-900, -900, 100}, {900, 900, 130});
        gpLightManager->mLowestGround = 0.0f;
        stage.Run();
        EXPECT_LT(Difference(stage.TakePicture(), lit).GetCount(), 10u);
    });
}

} // namespace
