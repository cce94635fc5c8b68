/*
 * Steps the gameplay camera with made-up input and compares where it looks and stands with values
 * worked out by hand. Each case builds its own Rig, which supplies a camera, a component with
 * round settings, and a first step that puts the camera in place. Inputs go through Step in slices
 * of a tenth of a second, so movement and interpolation depend on the number of steps. All cases
 * run in one script, because the component needs a running engine.
 */
#include "engine/graphics/kzgamecamera.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "game/camera/cameraattachedtoobjectcomponent.h"
#include "game/camera/gameplaymodecameracomponent.h"
#include "tests/play/gamedriver.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

namespace {

using Input = GameplayModeCameraComponent::Input;

// A camera over the origin that looks along +Y. At the farthest zoom it stands 400 high, at 45 degrees.
struct Rig {
    Rig() {
        gCameraFollowsReticle = true;
        // Round values let the expected positions be worked out by hand. A speed of 100 for one
        // step of 0.1 seconds moves the camera by 10.
        settings.mAcceleration = settings.mSpeedMax = 100.0f;
        settings.mMouseSpeedMultiplier = 2.0f;
        settings.mControllerResponseExponent = 2.0f;
        settings.mRotateSpeedMultiplier = settings.mZoomInterpolationSpeedMultiplier = 2.0f;
        settings.mZoomIncrement = 0.02f;
        CameraActionSettings action;
        // The angles are listed by direction, not by size. Turning right from 180 leads to 90,
        // which is the last entry.
        action.mRotateAngles = {180.0f, 270.0f, 0.0f, 90.0f};
        action.mMaxZoomOutSettings.mPitch = 45.0f;
        action.mIntermediateZoomSettings.mCameraHeight = 200.0f;
        action.mMaxZoomInSettings.mCameraHeight = 100.0f;
        action.mMaxZBound = 0.0f;
        std::swap(action.mMinXBound, action.mMaxXBound); // Levels name any two opposite corners.
        component->SetActionSettings(action);
        // The opponent's copy of the level lies this far away, which is where the look-at point
        // goes in the case about the opponent.
        component->SetLevel({3000.0f, 0.0f, 0.0f});
        // An empty step places the camera, so a case can measure its position without having moved
        // it.
        Step({});
    }
    // The object manager deletes the camera, so the component must not be used after the rig is
    // gone.
    ~Rig() { gpObjectManager->AddToDeleteList(camera); }

    void Step(const Input& input, u32 count = 1) const {
        for (u32 i = 0; i < count; ++i)
            component->Step(input, settings, 0.1f);
    }
    const KZVector3& GetEye() const { return camera->GetWorldPlacement().mPosition; }

    KZGameCamera* camera = KZCreate<KZGameCamera>();
    GameplayModeCameraComponent* component = camera->AddComponent<GameplayModeCameraComponent>();
    GameCameraSettings settings;
};

MATCHER_P3(IsAt, x, y, z, "") {
    *result_listener << "it is at " << arg.x << ' ' << arg.y << ' ' << arg.z;
    return (arg - KZVector3(x, y, z)).Length() < 0.05f;
}

Input MakeInput(const std::function<void(Input&)>& fill) {
    Input input;
    fill(input);
    return input;
}

Input Pressing(bool Input::*key) {
    return MakeInput([=](Input& input) { input.*key = true; });
}

void PansWithEachDeviceInsideTheBounds() {
    // Keys pan by 100 * 0.1 = 10. The mouse moves by twice its counts with y reversed, so 3 and 4
    // give 6 and -8. The stick is squared, so 0.5 gives 0.25 * 100 * 0.1 = 2.5, and the key
    // pressed with it has no effect. The last case would reach 1800 and stops at the bound of
    // 1000.
    const struct {
        Input input;
        KZVector2 lookAt;
    } cases[] = {
        {MakeInput([](Input& input) {
             input.mPan = {1, -1};
         }),
         {10, -10}},
        {MakeInput([](Input& input) {
             input.mMouseMovement = {3, 4};
         }),
         {6, -8}},
        {MakeInput([](Input& input) {
             input.mStick = {0, 0.5f}, input.mPan = {1, 0};
         }),
         {0, 2.5f}},
        {MakeInput([](Input& input) {
             input.mMouseMovement = {-900, -900};
         }),
         {-1000, 1000}},
    };
    for (const auto& [input, lookAt] : cases) {
        const Rig rig;
        rig.Step(input);
        EXPECT_THAT(rig.component->GetLookAtPoint(), IsAt(lookAt.x, lookAt.y, 0));
        // At 45 degrees and 400 high, the eye is also 400 behind the point it looks at.
        EXPECT_THAT(rig.GetEye(), IsAt(lookAt.x, lookAt.y - 400, 400));
    }
}

// The frame is five times as long as in Step, yet the mouse still moves the view by 3 * 2 = 6. Its
// counts are already a distance and must not be multiplied by time.
void PansAsFarInASlowFrame() {
    const Rig rig;
    rig.component->Step(MakeInput([](Input& input) { input.mMouseMovement = {3, 0}; }), rig.settings, 0.5f);
    EXPECT_THAT(rig.component->GetLookAtPoint(), IsAt(6, 0, 0));
}

void TurnsTheShortWayWhereTheAnglesWrap() {
    const Rig rig;
    rig.Step(Pressing(&Input::mRotateRight));
    // The yaw names the goal and changes at once, while the eye needs several more steps to get
    // there.
    EXPECT_EQ(rig.component->GetYaw(), 90.0f);
    rig.Step({}, 3);
    // The eye travels from (0, -400) to (-400, 0). Both coordinates are negative on the short way,
    // whereas the long way would pass through positive ones.
    EXPECT_LT(rig.GetEye().x, 0.0f); // between 180 and 90 degrees
    EXPECT_LT(rig.GetEye().y, 0.0f);
    rig.Step({}, 5);
    EXPECT_THAT(rig.GetEye(), IsAt(-400, 0, 400));
}

void ZoomsOnceForEachPress() {
    const Rig rig;
    u32 numMessages = 0;
    const MessageListener listener({MessageType::CameraZoomIn}, [&](const KZMessage*) { ++numMessages; });
    // The key is held for ten steps but zooms by one stage only, from a height of 400 to the
    // intermediate 200, where the zoom is 0.5.
    rig.Step(Pressing(&Input::mZoomIn), 10);
    EXPECT_NEAR(rig.GetEye().z, 200.0f, 0.01f);
    rig.Step(MakeInput([](Input& input) { input.mWheel = 240; })); // too small a step to report
    // The wheel lowers the target by one increment, 0.5 - 0.02, and sends no second message.
    EXPECT_FLOAT_EQ(rig.component->GetTargetZoom(), 0.48f);
    EXPECT_EQ(numMessages, 1u);
}

void StopsZoomingBeforeATrackedObjectIsLost() {
    const Rig rig;
    const KZVector3 nearTheEdge(500.0f, 0.0f, 0.0f);
    rig.component->AddTrackedObject(rig.camera, &nearTheEdge);
    rig.camera->RebuildProjection();
    rig.Step(Pressing(&Input::mZoomIn), 10);
    // Without the tracked object, this press would reach 0.5, as in the case above. The zoom must
    // start, but stop short of that.
    EXPECT_GT(rig.component->GetTargetZoom(), 0.5f);
    EXPECT_LT(rig.component->GetTargetZoom(), 1.0f);
}

void VisitsTheOpponentsCopyFromEitherSide() {
    for (const bool isClient : {false, true}) {
        const Rig rig;
        if (isClient)
            rig.component->SetMirroredHome();
        // The sequence goes to the opponent and back again, so a return that fails to restore the
        // home position is noticed.
        for (const bool viewsOpponent : {false, true, false}) {
            rig.component->SetViewOpponent(viewsOpponent);
            rig.component->SetBoundsFromSettings();
            rig.Step({}, 2);
            // For the host, home is at 0 and the opponent at 3000. For the client the two are
            // exchanged, hence the comparison of both flags.
            EXPECT_THAT(rig.component->GetLookAtPoint(), IsAt(viewsOpponent != isClient ? 3000 : 0, 0, 0));
        }
    }
}

void FollowsAnotherObject() {
    const Rig rig;
    auto* follower = KZCreate<KZGameCamera>();
    auto* component = follower->AddComponent<CameraAttachedToObjectComponent>();
    // Without a target, the update must report the mistake and return, since the same component is
    // used again below.
    EXPECT_THAT(ReportsOf([&] { component->Update(0.0f); }), testing::HasSubstr("Target should not be null"));
    component->SetTarget(rig.camera);
    component->Update(0.0f);
    EXPECT_EQ(follower->GetWorldPlacement().mMatrix, rig.camera->GetWorldPlacement().mMatrix);
    gpObjectManager->AddToDeleteList(follower);
}

// A camera needs the whole engine, which is started once for all cases.
TEST(Camera, ObeysThePlayer) {
    const auto script = []() -> GameScript {
        PansWithEachDeviceInsideTheBounds();
        PansAsFarInASlowFrame();
        TurnsTheShortWayWhereTheAnglesWrap();
        ZoomsOnceForEachPress();
        StopsZoomingBeforeATrackedObjectIsLost();
        VisitsTheOpponentsCopyFromEitherSide();
        FollowsAnotherObject();
        // This statement makes the lambda a coroutine, which it has to be to return a GameScript,
        // as it waits for nothing.
        co_return;
    };
    EXPECT_EQ(RunGame({}, script), 0);
}

} // namespace
