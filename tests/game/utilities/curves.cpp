/*
 * Moves a game object with curve followers and a fly controller and checks where it ends up, and
 * reads curve data from hand-made bytes. The fixture holds one object and a reference to its world
 * placement; the followers and the controller are components of that object, so each step shows up
 * in the reference without another call.
 */
#include "engine/core/kzgameobject3d.h"
#include "engine/fileio/kzserialize.h"
#include "game/gameclasses.h"
#include "game/utilities/curveeditor.h"
#include "game/utilities/curvefollower.h"
#include "game/utilities/flycontroller.h"
#include "tests/engine/world.h"

namespace {

class Curves : public World {
protected:
    // The suite set-up runs before the first fixture is constructed, so the factories are in place
    // when the initializer of mObject creates its object.
    static void SetUpTestSuite() { InstallGameFactories(); }

    KZGameObject3D* mObject = KZCreate<KZGameObject3D>();
    // Members are initialized in the order of declaration, so this must stay below mObject.
    const KZPlacement& mPlacement = mObject->GetWorldPlacement();
};

TEST_F(Curves, AreFollowedToEitherEnd) {
    CameraCurve curve;
    for (const f32 x : {0.0f, 10.0f, 20.0f, 30.0f, 40.0f})
        curve.AddControlPoint({x, 0, 0});
    auto* follower = mObject->AddComponent<CurveFollower>();
    follower->SetCurve(&curve);
    follower->SetLookAtPoint({30, 50, 0});
    follower->SetState(CurveFollower::State::Backward);
    // Progress counts from the end when going backward: 40 * (1 - 0.25) = 30. The look-at point is
    // then straight along y.
    follower->SetProgress(0.25f);
    EXPECT_NEAR(mPlacement.mPosition.x, 30.0f, 0.01f);
    EXPECT_NEAR(mPlacement.mForward.y, 1.0f, 0.001f);
    // A gain of 0.25 in two seconds is 0.125 per second.
    follower->Update(2.0f);
    EXPECT_NEAR(follower->GetProgress(), 0.5f, 0.001f);

    follower->SetState(CurveFollower::State::Forward);
    follower->SetLookAhead(true, 0.5f);
    // At that rate a full run takes eight seconds, so ten steps pass the end from any start.
    // Progress must stop at exactly 1.
    for (u32 i = 0; i < 10; ++i)
        follower->Update(1.0f);
    EXPECT_EQ(follower->GetState(), CurveFollower::State::Stopped);
    EXPECT_EQ(follower->GetProgress(), 1.0f);
    // Looking ahead has replaced the look-at point, which would give a negative x from here.
    EXPECT_NEAR(mPlacement.mForward.x, 1.0f, 0.001f);
}

TEST_F(Curves, AreReadInEveryVersion) {
    // The bits of 10.0f, so that floats can stand among the integer words.
    constexpr u32 cTen = 0x41200000;
    const struct {
        std::vector<u32> words;
        bool hasFlag; // Version 1 has one byte before its point.
        size_t numSamples;
        u32 numLookAts;
    } cases[] = {
        {{0, 1, cTen, 0, 0}, false, 1, 0},
        {{1, 2, 0, 0, 0, cTen, 0, 0}, true, 4, 1},
        {{2, 2, cTen, 0, 0, cTen, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0}, false, 1, 2}, // The points coincide.
    };
    // One editor reads all cases, so each read must replace the points of the one before.
    CurveEditor editor;
    for (const auto& [words, hasFlag, numSamples, numLookAts] : cases) {
        std::string bytes(reinterpret_cast<const char*>(words.data()), words.size() * 4);
        // The byte and the three zero floats make 13 bytes, which whole words cannot express.
        if (hasFlag)
            bytes += std::string(1, '\1') + std::string(12, '\0');
        KZStream stream;
        stream.AttachBuffer(bytes.data(), bytes.size());
        KZSerializeContext context;
        EXPECT_TRUE(editor.Serialize(&context, &stream, false));
        EXPECT_EQ(stream.GetBytesLeft(), 0u);
        EXPECT_EQ(editor.GetSampledPoints().size(), numSamples);
        EXPECT_EQ(editor.GetLookAtCount(), numLookAts);
    }
}

TEST_F(Curves, FreeFlightStaysLevelAndNeverLooksStraightUp) {
    auto* controller = mObject->AddComponent<FlyController>();
    controller->mRotationEnabled = false;
    controller->Turn(0.0f, 3.0f);
    // The turn of 3.0 is cut to a quarter turn less 0.1: 1.5708 - 0.1 = 1.4708.
    EXPECT_NEAR(std::asin(mPlacement.mForward.z), 1.4708f, 0.001f);
    // Left and right cancel out. Forward adds no height, although the view points almost straight
    // up.
    controller->mKeys = {.mForward = true, .mLeft = true, .mRight = true};
    controller->Update(1.0f);
    controller->Update(1.0f); // The keys counted for one frame only.
    EXPECT_LT((mPlacement.mPosition - KZVector3(0, 7, 0)).Length(), 0.001f);
}

} // namespace
