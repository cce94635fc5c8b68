/*
 * Drives the asset viewer's camera by mouse, gamepad, gestures and commands, and checks the
 * angles, distance and target that result. Scripts run inside the game and let frames pass after
 * device input, while a posted gesture takes effect at once. The values build up from step to
 * step, so an added or moved step changes the numbers expected after it.
 */
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "tests/game/assetviewer/viewer.h"

#include <numbers>

namespace {

// The frames between the steps let the game see the button held before the mouse moves, and the
// movement before the release.
GameScript Drag(u32 button, i32 x, i32 y) {
    GetDevices().SetMouseButton(button, true);
    co_await Frames(2);
    GetDevices().MoveMouse(x, y);
    co_await Frames(2);
    GetDevices().SetMouseButton(button, false);
    co_await Frames(2);
}

void PostPan(u32 fingers, const KZVector2& velocity) {
    KZMessageData_ContinuousGestureEvent pan;
    pan.mLocation.resize(fingers);
    pan.mVelocityInView = velocity;
    KZPost<MessageType::PanGesture>(cNoHandle, cSubscribers, pan);
}

TEST(AssetViewCamera, FollowsTheMouse) {
    RunViewer([]() -> GameScript {
        AssetViewCameraComponent& camera = *GetViewer().GetCameraComponent();
        co_await Drag(0, 100, -50);
        EXPECT_NEAR(camera.mTheta, -1.0f, 1e-4f);
        EXPECT_NEAR(camera.mPhi, 0.7319f, 1e-4f);

        // Panning is relative to the view, which is from +X here.
        camera.mTheta = std::numbers::pi_v<f32> / 2;
        camera.mPhi = 0.0f;
        co_await Drag(1, 8, 16);
        // Seen from +X, a drag moves the target only in Y and Z: 8 and 16 pixels become 3 and 6.
        EXPECT_AT(camera.mTarget, 0, 3, 6);
        GetDevices().TurnWheel(1024);
        co_await Frames(2);
        const KZPlacement& eye = gpGraphicsManager->GetScreenSegmentCamera(0)->GetWorldPlacement();
        EXPECT_AT(eye.mPosition, 25, 3, 6);
        EXPECT_AT(eye.mForward, -1, 0, 0);

        for (const bool isEnabled : {false, true}) {
            Send(isEnabled ? "mouseenabled true" : "mouseenabled false");
            co_await Press(KZInputCode::Keyboard_SPACE);
            EXPECT_EQ(camera.mDistance, isEnabled ? 50.0f : 25.0f);
        }
    });
}

TEST(AssetViewCamera, FollowsGamepadAndGestures) {
    RunViewer([]() -> GameScript {
        const AssetViewCameraComponent& camera = *GetViewer().GetCameraComponent();
        PostPan(1, {200, 0});
        EXPECT_NEAR(camera.mTheta, -0.02f, 1e-5f);
        // Turns the camera back, so that the pan with two fingers runs along the axes.
        PostPan(1, {-200, 0});
        PostPan(2, {200, 400});
        EXPECT_AT(camera.mTarget, -1, 2, 0);
        KZMessageData_ContinuousGestureEvent pinch;
        pinch.mScaleVelocity = 20.0f;
        KZPost<MessageType::PinchGesture>(cNoHandle, cSubscribers, pinch);
        EXPECT_NEAR(camera.mDistance, 25.0f, 1e-3f);

        co_await PressOnPad(host::window::cPadRightShoulder);
        EXPECT_NEAR(camera.mDistance, 23.0f, 0.01f);
        GetDevices().SetPad(0, {.mLeftX = 32767, .mRightY = -32767});
        co_await Frames(40);
        // 1.4137 is nine tenths of a right angle.
        EXPECT_NEAR(camera.mPhi, 1.4137f, 1e-3f) << "It stops short of the pole.";
        EXPECT_LT(camera.mTarget.x, -10.0f);
        co_await PressOnPad(host::window::cPadLeftStick);
        EXPECT_AT(camera.mTarget, 0, 0, 0);
    });
}

} // namespace
