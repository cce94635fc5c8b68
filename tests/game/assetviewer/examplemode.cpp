/*
 * Runs the example mode as a whole: an actor follows the target of the first camera and carries a
 * rider, while a second camera circles it. The scripts move that target by writing to the camera
 * component, let frames pass and then compare positions and animation weights. They also leave and
 * re-enter the mode, stretch the frames, and run it as on a tablet, where one camera takes both
 * roles in turn. Objects are looked up by name, and a pointer to one is of use only until the mode
 * ends.
 */
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/terrainwrapper/terrainobject.h"
#include "game/assetviewer/orbitcomponent.h"
#include "tests/game/assetviewer/viewer.h"

namespace {

// Skips empty slots and returns null if no object has the name. The cast is unchecked, so the name
// must belong to a 3D object.
KZGameObject3D* Find(const char* name) {
    for (KZGameObject* object : gpObjectManager->GetGameObjects()) {
        if (object && object->GetName() == name)
            return static_cast<KZGameObject3D*>(object);
    }
    return nullptr;
}

const KZVector3& GetPosition(const KZGameObject3D* object) {
    return object->GetWorldPlacement().mPosition;
}

// The description turns the name into the index by which the controller knows the animation. The
// model must have loaded, because no pointer is checked here.
f32 GetWeight(KZGameObject3D* actor, const char* animation) {
    const KZGrannyDrawable* model = actor->GetModelInstance();
    return model->GetAnimationController()->GetAnimationWeight(
        model->GetModelInstanceDescription()->GetAnimationBucketIndex(animation));
}

TEST(ExampleMode, TheActorCarriesItsRiderAfterTheCameraTarget) {
    RunMode("ExampleMode", []() -> GameScript {
        const auto* terrain = static_cast<TerrainObject*>(Find("terrain"));
        co_await Until([terrain] { return terrain->IsReady(); });
        co_await Frames(100);
        KZGameObject3D* actor = Find("granny");
        EXPECT_LT(GetPosition(actor).Length(), 1.1f);
        EXPECT_EQ(GetWeight(actor, "idle"), 1.0f);
        EXPECT_GT(gpParticleSystem->GetLiveParticleCount(), 0u);
        EXPECT_TRUE(gpLightManager->mSun);

        // A reference into the component, so that assigning to it below moves the real target.
        KZVector3& target =
            gpGraphicsManager->GetScreenSegmentCamera(0)->GetComponent<AssetViewCameraComponent>()->mTarget;
        target = {0, 50, 0};
        const KZGameCamera* circling = gpGraphicsManager->GetScreenSegmentCamera(1);
        for (u32 frame = 0; frame < 100; ++frame) {
            co_await Frames(1);
            EXPECT_GT(GetPosition(circling).z, GetPosition(actor).z);
        }
        // After 100 frames the actor has covered 30 of the 50 units. It is still under way, which
        // is why "charge" has the full weight.
        EXPECT_NEAR(GetPosition(actor).y, 30.0f, 0.5f);
        EXPECT_EQ(GetWeight(actor, "charge"), 1.0f);
        KZVector3 bowl;
        EXPECT_TRUE(actor->GetBonePosition("bowl", &bowl));
        // The rider must sit where the bone is in this frame; a rider placed before the actor
        // moved would trail behind.
        EXPECT_LT((GetPosition(Find("granny2")) - bowl).Length(), 0.2f);
        const KZVector3 toCamera = GetPosition(circling) - GetPosition(actor);
        // Only the horizontal distance counts, as the camera is also higher than the actor.
        EXPECT_NEAR(std::hypot(toCamera.x, toCamera.y), 10.0f, 0.5f);

        target = {450, 0, 0}; // on the hills, and too far to run
        co_await Frames(2);
        // The height was written as 0, so the terrain must have raised the target. The actor then
        // stands exactly there after two frames, having jumped and not run the 450 units.
        EXPECT_GT(target.z, 30.0f);
        EXPECT_AT(GetPosition(actor), 450, 0, target.z);

        // The second visit ends before the mode has loaded, and the third must still work.
        const KZSafePtr<KZGameObject3D> firstActor = actor;
        co_await SwitchTo(KZApplicationModeId::Menu);
        // The safe pointer turns null once its object is gone, where the plain pointer would
        // dangle.
        EXPECT_FALSE(firstActor || gpLightManager->mSun);
        EXPECT_EQ(gpGraphicsManager->GetScreenSegmentCount(), 1u);
        // The one segment left must span the full width again, not its share of a split screen.
        EXPECT_EQ(gpGraphicsManager->GetScreenSegment(0)->GetViewport().mWidth, 1.0f);
        gpGameManager->SetPendingMode(KZApplicationModeId::Example);
        co_await Frames(1);
        co_await SwitchTo(KZApplicationModeId::Menu);
        co_await SwitchTo(KZApplicationModeId::Example);
        EXPECT_TRUE(Find("granny")->GetModelInstance());
        EXPECT_EQ(gpGraphicsManager->GetScreenSegmentCount(), 2u);
    });
}

TEST(ExampleMode, TheActorArrivesAndGoesOnMovingInLongFrames) {
    const auto script = []() -> GameScript {
        gpGameManager->SetFixedFrameTime(0.45f);
        co_await Frames(10);
        KZGameObject3D* actor = Find("granny");
        // Ten frames of 0.45 seconds are 4.5 seconds. Steps this long must still bring the actor
        // to rest near the target instead of carrying it past.
        EXPECT_LT(GetPosition(actor).Length(), 1.1f);
        gpGraphicsManager->SetDrawingEnabled(true);
        co_await Frames(3);
        const KZVector3 bowl = actor->GetBoneTransform(3).GetTranslation();
        co_await Frames(1);
        // Any difference will do, because the question is only whether the pose still changes from
        // one frame to the next.
        EXPECT_GT((actor->GetBoneTransform(3).GetTranslation() - bowl).Length(), 0.0f);
    };
    RunMode("ExampleMode", script, {"-windowsize", "320", "180", "-gfx_quality", "0"});
}

TEST(ExampleMode, ATabletHasOneCameraThatSwitchesItsDriver) {
    const auto script = []() -> GameScript {
        EXPECT_EQ(gpGraphicsManager->GetScreenSegmentCount(), 1u);
        const KZGameCamera* camera = gpGraphicsManager->GetScreenSegmentCamera(0);
        // Each press swaps the two components, so one of them at a time drives the camera. The
        // first press removes the orbit, the second brings it back and the third removes it again.
        for (const bool orbits : {false, true, false}) {
            co_await PressOnPad(host::window::cPadB);
            EXPECT_EQ(camera->GetComponent<OrbitComponent>() != nullptr, orbits);
            EXPECT_EQ(camera->GetComponent<AssetViewCameraComponent>() != nullptr, !orbits);
        }
    };
    RunMode("ExampleMode", script, {"-ipad"});
}

} // namespace
