// Editing with the mouse and the keys, and the editor's cameras.

#include "engine/deviceio/kzdevicemanager.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/models/kzmodelinstancedescription.h"
#include "engine/messages/kzgamepayloads.h"
#include "game/camera/editormodecameracomponent.h"
#include "game/camera/flightsimcameracomponent.h"
#include "game/core/blocks/blockeditorproperties.h"
#include "tests/game/editormode/editor.h"

namespace {

using enum KZInputCode;
using testing::ElementsAre;
using testing::IsEmpty;

// A script has to be awaited to run. The click goes out after the cursor has reached the cell.
GameScript ClickAt(i32 x, i32 y) {
    co_await PointAt(x, y);
    co_await Click(0);
}

// From one cell to another, through every cell between them. A drag starts a few pixels after the press.
GameScript Drag(i32 fromX, i32 fromY, i32 toX, i32 toY) {
    co_await PointAt(fromX, fromY);
    co_await HoldButton(0, true);
    host::window::Point pixel = gpGameManager->GetWindow()->GetCursorPosition();
    pixel.mX += 5;
    co_await MoveCursorTo(pixel);
    // Counts along the longer axis, so no step skips a cell. From -8, 0 to -2, -3 there are six
    // steps; multiplying before dividing makes y go 0, -1, -1, -2, -2, -3. Equal ends give no
    // steps, and just the small movement above remains.
    const i32 steps = std::max(std::abs(toX - fromX), std::abs(toY - fromY));
    for (i32 i = 1; i <= steps; ++i)
        co_await PointAt(fromX + (toX - fromX) * i / steps, fromY + (toY - fromY) * i / steps);
    co_await HoldButton(0, false);
}

// A new level starts at 0, so this is the number of steps behind the current state.
i32 GetCheckpoint() {
    return Editor().GetHistory().GetIndex();
}

TEST(EditorInput, TheBrushStampsPaintsTurnsAndStacks) {
    Edit([]() -> GameScript {
        Send("setblockbrush 1 0");
        co_await ClickAt(-1, 3);
        // A cell is 30 wide and a block stands at its centre: -1 * 30 + 15 = -15 and 3 * 30 + 15 =
        // 105.
        EXPECT_EQ(GetPlace(0), "-15 105 15");

        // A stroke is one step of the history, and leaves out the cells that are taken.
        co_await Drag(-3, 3, 1, 3);
        // The stroke crosses five cells from -3 to 1, of which -1 is taken, so it adds four blocks
        // to the one already there.
        EXPECT_EQ(World().mBlocks.size(), 5u);
        EXPECT_EQ(GetCheckpoint(), 2);
        co_await PressWith(Keyboard_LCONTROL, Keyboard_Z);
        EXPECT_EQ(World().mBlocks.size(), 1u);
        co_await PressWith(Keyboard_LCONTROL, Keyboard_Y);
        EXPECT_EQ(World().mBlocks.size(), 5u);
        EXPECT_FALSE(Editor().mShowVoxelWireframe); // which Y alone switches

        // A quick stroke includes the place where it began.
        co_await PointAt(-8, 6);
        co_await HoldButton(0, true);
        co_await PointAt(-6, 6);
        co_await HoldButton(0, false);
        // Block 5 stands where the button went down and block 6 where it was released: -8 * 30 +
        // 15 = -225 and -6 * 30 + 15 = -165.
        EXPECT_EQ(GetPlace(5) + ", " + GetPlace(6), "-225 195 15, -165 195 15");
        // Takes back the whole stroke, so the wall that comes next gets index 5.
        co_await PressWith(Keyboard_LCONTROL, Keyboard_Z);

        // The brush climbs onto a block, unless Tab is held.
        Send("setblockbrush 21 0"); // a wall
        co_await ClickAt(0, -3);
        co_await MoveCursorTo(ToPixel(World().mBlocks[5]->GetPosition() + KZVector3(0, 0, 5)));
        // The wall's centre is at 15, so the brush on top of it is one cell of 30 higher, at 45.
        EXPECT_EQ(Describe(Editor().GetBrush().GetAnchor()->GetPosition()), "15 -75 45");
        co_await Hold(Keyboard_TAB, true);
        EXPECT_TRUE(Editor().GetHover()->mIsOnPlane);
        co_await Hold(Keyboard_TAB, false);

        TakeReplies();
        for (const KZInputCode key : {Keyboard_RBRACKET, Keyboard_PGUP, Keyboard_LBRACKET, Keyboard_V})
            co_await Press(key);
        // Four keys give three replies, because V turns the brush and leaves the grid alone. The
        // last reply has a step of 15 and a height of 30, which the next click relies on.
        EXPECT_EQ(TakeReplies(), "gridinfo 30 0|gridinfo 30 30|gridinfo 15 30");
        co_await MoveCursorTo(ToPixel({200, -100, 30}));
        co_await Click(0);
        // With a step of 15 the block can stand at 210, between the centres 195 and 225 of whole
        // cells. Its height is the grid's 30 plus half a block.
        EXPECT_EQ(GetPlace(6), "210 -90 45");
        // Blocks start out facing 0 1 0, so this is the quarter turn made with V.
        EXPECT_EQ(Describe(World().mBlocks[6]->GetWorldPlacement().mForward), "-1 0 0");

        // The visibility grid hides what stands above it.
        co_await Press(Keyboard_EQUALS);
        EXPECT_TRUE(World().mBlocks[5]->IsVisible());
        EXPECT_FALSE(World().mBlocks[6]->IsVisible());

        // Nothing happens while the cursor is outside the window.
        const host::window::Point outside = {-1, -1};
        co_await MoveCursorTo(outside);
        co_await Click(0);
        EXPECT_EQ(World().mBlocks.size(), 7u);
    });
}

TEST(EditorInput, ClicksAndRectanglesSelect) {
    Edit([]() -> GameScript {
        for (const i32 x : {-8, -4, 0, 4})
            Place(cWideFloor, x, 0);
        Place(cPad, 8, 0);
        co_await ClickAt(-8, 0);
        co_await ClickAt(0, 0);
        // The floors have indices 0 to 3 from left to right and the pad has 4. A plain click
        // replaces the selection, so the first floor is no longer in it.
        EXPECT_THAT(GetSelected(), ElementsAre(2));
        co_await Hold(Keyboard_LCONTROL, true);
        co_await ClickAt(8, 0);
        co_await Hold(Keyboard_LCONTROL, false);
        EXPECT_THAT(GetSelected(), ElementsAre(2, 4));
        co_await Press(Keyboard_I);
        // The three blocks that were not selected before.
        EXPECT_THAT(GetSelected(), ElementsAre(0, 1, 3));

        // With Alt the rectangle takes blocks out of the selection. It covers the floors at -8 and
        // -4, which leaves 3.
        co_await Hold(Keyboard_LALT, true);
        co_await Drag(-10, -3, -2, 3);
        co_await Hold(Keyboard_LALT, false);
        EXPECT_THAT(GetSelected(), ElementsAre(3));
        // With Shift the rectangle adds the floors at -4 and 0 and keeps 3, which lies outside it.
        co_await Hold(Keyboard_LSHIFT, true);
        co_await Drag(-6, -3, 2, 3);
        co_await Hold(Keyboard_LSHIFT, false);
        EXPECT_THAT(GetSelected(), ElementsAre(1, 2, 3));

        // Hidden, locked and filtered blocks cannot be picked.
        co_await Do("addblockgroup middle");
        for (const char* flag : {"setblockgroupvisibility", "setblockgroupselectable"}) {
            co_await Do(flag + std::string(" 0 0"));
            co_await ClickAt(0, 0);
            EXPECT_THAT(GetSelected(), IsEmpty()) << flag;
            // Sets the flag back, so that the next one is tested by itself.
            co_await Do(flag + std::string(" 0 1"));
        }
        co_await Do("setfilter " + std::to_string(static_cast<u32>(BlockAttributeFlags::Buildable)));
        co_await ClickAt(8, 0);
        // The filter lets through buildable blocks, which this floor is not. The click picks
        // nothing and the pad stays selected.
        co_await ClickAt(0, 0);
        EXPECT_THAT(GetSelected(), ElementsAre(4));
        co_await Press(Keyboard_DELETE);
        EXPECT_EQ(World().mBlocks.size(), 4u);

        // M alone changes the edit state. The camera's mode must stay as it was, since that
        // belongs to M with Shift.
        co_await Press(Keyboard_M);
        EXPECT_EQ(Editor().GetEditState(), EditorEditState::Brush);
        EXPECT_EQ(Editor().GetCameraMode(), EditorCameraMode::Orbit);
        co_await Press(Keyboard_ESC);
        EXPECT_EQ(Editor().GetEditState(), EditorEditState::Select);
    });
}

TEST(EditorInput, AMovedBlockIsReportedAgainWhenItIsClicked) {
    Edit([]() -> GameScript {
        Place(cPad, 0, 0);
        co_await ClickAt(0, 0);
        for (i32 x = 1; x <= 2; ++x) {
            co_await Press(Keyboard_NUMPAD6);
            // The first round clicks a block that is still selected and the second one that was
            // let go, so both ways to the report are covered.
            if (x == 2)
                co_await Press(Keyboard_ESC);
            // Throws away what the move itself reported, so the reply below can come from the
            // click alone.
            TakeReplies();
            co_await ClickAt(x, 0);
            EXPECT_EQ(TakeReplies(), "newselectedgameobjectproperties{BuildableBlockEditorProperties}");
            // Used here to read the record: the reply's name would be the same for old
            // coordinates, so the cell is compared too.
            ChangeLastRecord<BlockEditorProperties>([x](auto& r) { EXPECT_EQ(r.mGridCoordinates.x, x); });
        }
    });
}

TEST(EditorInput, EveryPairOfBlocksIsReported) {
    Edit([]() -> GameScript {
        for (const i32 x : {0, 2, 4, 6})
            Place(cFloor, x, 0);
        const std::string record = "newselectedgameobjectproperties{MultiBlockSameIdEditorProperties}";
        Select({0, 1});
        co_await Settled();
        TakeReplies();
        // Swaps the pair 0 and 1 for 2 and 3. Count and type stay equal, so a comparison of those
        // alone would miss the change.
        Editor().InvertSelection();
        co_await Settled();
        EXPECT_EQ(TakeReplies(), record);
        Select({2, 3}); // again, because they may have moved
        co_await Settled();
        EXPECT_EQ(TakeReplies(), record);

        for (u32 i = 0; i < 2; ++i) { // One of the two is taken away and added again.
            co_await Hold(Keyboard_LALT, true);
            // The rectangle spans cells 5 to 7 and so meets just the floor at 6, leaving one block
            // of the pair.
            co_await Drag(5, -3, 7, 3);
            co_await Hold(Keyboard_LALT, false);
            EXPECT_EQ(TakeReplies(), "newselectedgameobjectproperties{BlockEditorProperties}");
            co_await Hold(Keyboard_LCONTROL, true);
            co_await ClickAt(6, 0);
            co_await Hold(Keyboard_LCONTROL, false);
            EXPECT_EQ(TakeReplies(), record);
        }
    });
}

TEST(EditorInput, EverySelectionOfRoadsIsReported) {
    Edit([]() -> GameScript {
        Place(cRoad, 0, 0);
        // The last argument joins this road to the one before it; the third road is placed without
        // it and stands alone.
        Place(cRoad, 6, 0, true);
        Place(cRoad, 0, 6);
        co_await Settled();
        TakeReplies();
        Select({0, 1});
        co_await Settled();
        // Two joined roads are reported without a record, as is the empty selection further down.
        EXPECT_EQ(TakeReplies(), "newselectedgameobjectproperties");
        co_await Hold(Keyboard_LALT, true);
        co_await Drag(5, -3, 7, 3);
        co_await Hold(Keyboard_LALT, false);
        EXPECT_EQ(TakeReplies(), "newselectedgameobjectproperties{RoadBlockEditorProperties}");
        co_await Press(Keyboard_ESC);
        EXPECT_EQ(TakeReplies(), "newselectedgameobjectproperties");
        Select({0, 2}); // These are not joined.
        co_await Settled();
        EXPECT_EQ(TakeReplies(), "newselectedgameobjectproperties{MultiBlockSameIdEditorProperties}");
    });
}

TEST(EditorInput, TheSelectionIsCarriedDraggedAndPasted) {
    Edit([]() -> GameScript {
        Place(cWideFloor, -8, 0);
        Place(cGate, -8, 8);
        Select({0, 1});
        co_await Drag(-8, 0, -2, -3);
        // Both blocks move by the same 6 and -3 cells: the floor to cell -2, -3 and the gate from
        // -8, 8 to -2, 5.
        EXPECT_EQ(GetPlace(0) + ", " + GetPlace(1), "-45 -75 15, -45 165 15");
        EXPECT_THAT(GetSelected(), ElementsAre(0, 1));
        // The two blocks were placed with no frame between them and share the first step. The
        // whole drag is the second.
        EXPECT_EQ(GetCheckpoint(), 2);

        // On the gizmo, which only an active window has, 21 pixels make a step.
        gpDeviceManager->mIsActive = true;
        host::window::Point pixel =
            ToPixel(EditorOverlay::GetGizmoTip(*Editor().GetCamera(), World().mBlocks[0]->GetPosition(), 0));
        co_await MoveCursorTo(pixel);
        co_await HoldButton(0, true);
        // The movements add up to 5, 24, 26 and -19 pixels. The first 5 merely start the drag, so
        // 0, 19, 21 and -24 count, which makes no step, none, one forward and one back from the
        // start at -45.
        for (const auto& [pixels, place] : {std::pair(5, "-45"), {19, "-45"}, {2, "-15"}, {-45, "-75"}}) {
            pixel.mX += pixels;
            co_await MoveCursorTo(pixel);
            EXPECT_EQ(GetPlace(0), place + std::string(" -75 15")) << pixels;
        }
        co_await HoldButton(0, false);
        // Going there and back again on the gizmo is one step, like a drag on the block itself.
        EXPECT_EQ(GetCheckpoint(), 3);
        co_await Press(Keyboard_NUMPAD8);
        EXPECT_EQ(GetPlace(1), "-75 195 15");

        // The block under the cursor leads the others. A spawn point keeps its name only when it is cut.
        co_await PointAt(-3, 6);
        co_await PressWith(Keyboard_LCONTROL, Keyboard_X);
        EXPECT_THAT(World().mBlocks, IsEmpty());
        for (const i32 x : {4, 8}) {
            co_await PointAt(x, 2);
            co_await PressWith(Keyboard_LCONTROL, Keyboard_V);
        }
        // The gate lands on the cell pointed at, 4, 2 and then 8, 2, with the floor 270 below it
        // as before. The first paste gives back the name that was cut, and the second needs a new
        // one.
        EXPECT_EQ(DescribeLevel(),
                  "2 '' at 135 -165 15 facing 0 100 0 joined to {}\n"
                  "12 'spawn01' at 135 75 15 facing 0 100 0 joined to {}\n"
                  "2 '' at 255 -165 15 facing 0 100 0 joined to {}\n"
                  "12 'spawn02' at 255 75 15 facing 0 100 0 joined to {}\n");
    });
}

TEST(EditorInput, RoadsAreJoinedPartedAndHealed) {
    Edit([]() -> GameScript {
        Place(cFloor, 6, 0);
        Send("setblockbrush 14 0");
        // While the key is held, each new road is joined to the one placed before it.
        co_await Hold(Keyboard_LCONTROL, true);
        for (const i32 x : {-12, -6})
            co_await ClickAt(x, 0);
        co_await Drag(12, 0, 12, 0); // a click with an unsteady hand
        EXPECT_THAT(GetNeighbours(2), ElementsAre(1, 3));
        // Choosing the brush again ends the chain, so the next road gets no neighbour although the
        // key is still down.
        Send("setblockbrush 14 0"); // for another road
        co_await ClickAt(0, 8);
        EXPECT_THAT(GetNeighbours(4), IsEmpty());

        // A road point's marker stands on the corner that its four cells share, once the road's look has loaded.
        co_await Within(5.0f, "the road's assets", [] {
            return std::ranges::all_of(World().mRoadBlocks,
                                       [](RoadBlock* road) { return road->IsVisible(); });
        });
        co_await Press(Keyboard_ESC);
        for (const u32 index : {1, 2}) {
            // Aims at the anchor point instead of the block's own position, because that is where
            // the marker can be hit. The held key makes the second click add to the first.
            co_await MoveCursorTo(ToPixel(static_cast<RoadBlock&>(*World().mBlocks[index]).GetAnchorPoint()));
            co_await Click(0);
        }
        co_await Hold(Keyboard_LCONTROL, false);
        EXPECT_THAT(GetSelected(), ElementsAre(1, 2));
        // R parts the two selected roads if they are joined, and the second press joins them
        // again.
        co_await Press(Keyboard_R);
        EXPECT_THAT(GetNeighbours(2), ElementsAre(3));
        co_await Press(Keyboard_R);
        Select({2});
        co_await Press(Keyboard_DELETE);
        // Removing the middle road joins its two neighbours. The last road moves up from index 3
        // to 2, hence the 2 here.
        EXPECT_THAT(GetNeighbours(1), ElementsAre(2));

        // The road hides what lies under it, far from its points too, unless roads are switched off.
        Select({0});
        // Puts the floor one cell below the road and one to the side, away from the straight line
        // between the road's points.
        Editor().MoveSelection({0, 0, -1});
        Editor().MoveSelection({0, 1, 0});
        Editor().ClearSelection();
        co_await MoveCursorTo(ToPixel(World().mBlocks[0]->GetPosition() - KZVector3(0, 0, 15)));
        EXPECT_EQ(Editor().PickBlockUnderCursor(), nullptr);
        co_await Do("toggleroads");
        EXPECT_EQ(Editor().PickBlockUnderCursor(), World().mBlocks[0].Get());
    });
}

TEST(EditorInput, KeysTiltAnimateShowRoadMarkersAndCentre) {
    Edit([]() -> GameScript {
        auto& orbit = *Editor().GetCamera()->GetComponent<EditorModeCameraComponent>();
        orbit.mPitch = 0.5f; // The view is now nearest to the blocks' forward axis.
        co_await Frames(2);
        Place(cRoad, 8, 8);
        Send("setblockbrush 12 0");
        co_await PointAt(2, -3);
        // From this view the tilt would make the block lean sideways, so the brush has to refuse
        // it and stay upright.
        co_await PressWith(Keyboard_LSHIFT, Keyboard_V);
        // A level could not store a block that leans to the side, or one that is vertical.
        const KZPlacement& brush = Editor().GetBrush().GetAnchor()->GetWorldPlacement();
        EXPECT_EQ(brush.mUp, KZVector3::cUnitZ);
        // A quarter turn of the view changes the axis of the tilt, which is now allowed.
        orbit.mYaw += 90 * cDegreesToRadians;
        co_await Frames(2);
        co_await PointAt(2, -3);
        for (u32 i = 0; i < 7; ++i)
            co_await PressWith(Keyboard_LSHIFT, Keyboard_V);
        // Seven presses stop at 75 degrees, short of vertical. The absolute value accepts a tilt
        // in either direction.
        EXPECT_NEAR(std::abs(brush.mForward.z), std::sin(75 * cDegreesToRadians), 0.001f);
        co_await Click(0);
        const std::string level = DescribeLevel();
        // The text names the up direction for tilted blocks, so the comparisons below also cover
        // the tilt.
        EXPECT_THAT(level, testing::HasSubstr(", up "));
        co_await Do("savelevel " + GetPath("tilted.vlw"));
        co_await Do("loadlevel " + GetPath("tilted.vlw"));
        EXPECT_EQ(DescribeLevel(), level);
        co_await Press(Keyboard_ESC);

        // The animations come round, with a rest after the last one.
        Select({1});
        const Block& gate = *World().mBlocks[1];
        const i32 last = static_cast<i32>(gate.GetModelDescription()->GetAnimationCount()) - 1;
        // Period goes from rest to animation 0, Comma from there straight to the last one, and
        // Period from the last back to rest, which is -1.
        for (const auto& [key, index] :
             {std::pair(Keyboard_PERIOD, 0), {Keyboard_COMMA, last}, {Keyboard_PERIOD, -1}}) {
            co_await Press(key);
            EXPECT_EQ(gate.GetAnimationIndex(), index);
        }
        for (const bool isDrawn : {true, false, true}) {
            co_await Press(Keyboard_HOME);
            EXPECT_EQ(World().mBlocks[0]->GetModelInstancePtr()->IsEnabled(), isDrawn);
        }
        co_await Press(Keyboard_F);
        EXPECT_EQ(Describe(orbit.mPivot), GetPlace(1));

        co_await Press(Keyboard_DELETE);
        // The undo has to restore the tilted gate exactly, not just its position.
        co_await PressWith(Keyboard_LCONTROL, Keyboard_Z);
        EXPECT_EQ(DescribeLevel(), level);
    });
}

TEST(EditorCameras, TheOrbitFollowsSticksAndGestures) {
    Edit([]() -> GameScript {
        auto& orbit = *Editor().GetCamera()->GetComponent<EditorModeCameraComponent>();
        // Puts the camera back to its starting view, so the expected values can be worked out from
        // a distance of 20.
        co_await PressOnPad(host::window::cPadLeftStick);
        const f32 yaw = orbit.mYaw;

        // The camera looks along +Y from 20 units away, so it pans by 10 units a second.
        GetDevices().SetPad(0, {.mLeftY = 32767});
        co_await Frames(10);
        // Each call replaces the state of the whole pad, so this also lets go of the left stick.
        GetDevices().SetPad(0, {.mRightX = 32767});
        co_await Frames(10);
        GetDevices().SetPad(0, {.mRightY = -32767});
        co_await Frames(60);
        GetDevices().SetPad(0, {});
        co_await PressOnPad(host::window::cPadRightShoulder);
        // Ten frames at 10 units a second make 100 frame times of way.
        EXPECT_NEAR((orbit.mPivot - KZVector3(0, 100 * cFrameTime, 0)).Length(), 0.0f, 0.01f);
        EXPECT_NEAR(orbit.mYaw, yaw + 20 * cFrameTime, 0.001f);
        EXPECT_NEAR(orbit.mPitch, 1.4137f, 0.001f);
        // The zoom multiplies the distance by a power of one half, so it slows down as the camera
        // comes closer.
        EXPECT_NEAR(orbit.mDistance, 20 * std::pow(0.5f, 4 * cFrameTime), 0.001f);

        // The editor's camera subscribes to no gestures, so they are addressed to it.
        co_await PressOnPad(host::window::cPadLeftStick);
        const RuntimeHandle camera = Editor().GetCamera()->GetHandle();
        KZMessageData_ContinuousGestureEvent gesture;
        gesture.mVelocityInView = {200, -100};
        gesture.mScaleVelocity = 20.0f;
        // The same movement is sent with each number of fingers. The totals below show a single
        // pan of 200 and 100 and a single small turn, so a gesture must not count for every number
        // of fingers.
        for (const u32 fingers : {2, 1, 0}) {
            gesture.mLocation.resize(fingers);
            KZPost<MessageType::PanGesture>(cNoHandle, camera, gesture);
        }
        KZPost<MessageType::PinchGesture>(cNoHandle, camera, gesture);
        EXPECT_EQ(Describe(orbit.mPivot), "200 100 0");
        EXPECT_NEAR(orbit.mYaw, yaw - 0.02f, 1e-5f);
        EXPECT_NEAR(orbit.mPitch, 0.01f, 1e-5f);
        EXPECT_NEAR(orbit.mDistance, 10.0f, 1e-4f);
    });
}

TEST(EditorCameras, OrbitAndFlight) {
    Edit([]() -> GameScript {
        KZGameCamera& camera = *Editor().GetCamera();
        // A reference that follows the camera through all its modes; places to compare with later
        // are copied from it.
        const KZPlacement& eye = camera.GetWorldPlacement();
        auto& orbit = *camera.GetComponent<EditorModeCameraComponent>();
        const f32 yaw = orbit.mYaw, distance = orbit.mDistance;
        co_await PointAt(0, 0);
        // Moving the cursor without a button must not turn the view.
        EXPECT_EQ(orbit.mYaw, yaw);
        co_await Hold(Keyboard_W, true);
        co_await Hold(Keyboard_W, false);
        // The key is down for two frames and the speed is 0.4 of the distance a second, so a
        // camera further away pans faster.
        EXPECT_EQ(Describe(orbit.mPivot), Describe({0, 2 * cFrameTime * 0.4f * distance, 0}));

        co_await HoldButton(1, true);
        host::window::Input& devices = GetDevices();
        // 100 to the side turn the view by 1 radian. The 1000 downwards are far more than needed
        // to reach the limit of 1.57.
        devices.MoveMouse(100, 1000);
        devices.TurnWheel(120);
        co_await Frames(2);
        co_await HoldButton(1, false);
        EXPECT_NEAR(orbit.mYaw, yaw + 1.0f, 1e-4f);
        EXPECT_EQ(orbit.mPitch, 1.57f);
        EXPECT_NEAR(orbit.mDistance, distance * 0.922f, 0.1f);
        // However the orbit is turned or zoomed, the pivot stays straight ahead of the eye at the
        // orbit's distance.
        EXPECT_EQ(Describe(eye.mPosition + eye.mForward * orbit.mDistance), Describe(orbit.mPivot));
        co_await PressOnPad(host::window::cPadLeftStick);
        EXPECT_EQ(Describe(eye.mPosition), "0 -20 0");

        co_await PressWith(Keyboard_LSHIFT, Keyboard_M);
        EXPECT_EQ(Editor().GetEditState(), EditorEditState::Select);
        const KZVector3 start = eye.mPosition;
        // Sets D without waiting, so that it is held for the same frames as W.
        GetDevices().SetKey(static_cast<u8>(Keyboard_D), true);
        co_await Hold(Keyboard_W, true);
        GetDevices().SetKey(static_cast<u8>(Keyboard_D), false);
        co_await Hold(Keyboard_W, false);
        // Two keys at once fly diagonally at the same 150 units a second as one would, not faster.
        EXPECT_NEAR((eye.mPosition - start).Length(), 2 * cFrameTime * 150, 0.01f);

        co_await HoldButton(1, true);
        EXPECT_TRUE(gpDeviceManager->IsMouseCaptured());
        const auto& flight = *camera.GetComponent<FlightSimCameraComponent>();
        const f32 flightYaw = flight.mYaw;
        GetDevices().MoveMouse(50, 1000);
        co_await Frames(2);
        co_await HoldButton(1, false);
        EXPECT_FALSE(gpDeviceManager->IsMouseCaptured());
        // 50 to the side turn by -10 degrees. Adding 350 instead and taking the remainder keeps
        // the expected angle between 0 and 360.
        EXPECT_NEAR(flight.mYaw, std::fmod(flightYaw + 350.0f, 360.0f), 0.01f);
        EXPECT_EQ(Describe(eye.mForward * 100.0f), "0 0 -100");

        // Two more presses complete the round of modes, from flight through gameplay back to the
        // orbit.
        for (const EditorCameraMode mode : {EditorCameraMode::Gameplay, EditorCameraMode::Orbit}) {
            co_await PressWith(Keyboard_LSHIFT, Keyboard_M);
            EXPECT_EQ(Editor().GetCameraMode(), mode);
        }
    });
}

TEST(EditorOverlay, TheGridGrowsAtOnceAndShrinksAfterTwoSeconds) {
    Edit([]() -> GameScript {
        EditorOverlay overlay;
        // Fits the grid to a level that reaches from 0 to maxX at the given time, and returns its
        // extent in cells along X. All calls share one overlay, which remembers the earlier ones.
        const auto fit = [&](f32 maxX, f64 time) {
            overlay.FitGrid({{0, 0, 0}, {maxX, 0, 0}}, 30, 5, time);
            return std::pair(overlay.GetGridExtents().mMinX, overlay.GetGridExtents().mMaxX);
        };
        EXPECT_EQ(fit(0, 0), std::pair(-20, 20));
        // 23 cells are rounded up to the next multiple of 5. The other side keeps its least extent
        // of 20.
        EXPECT_EQ(fit(23 * 30, 10), std::pair(-20, 25));
        // The larger grid was last needed at 10, so it stays until 12 and has shrunk at 12.1.
        EXPECT_EQ(fit(0, 11.9), std::pair(-20, 25));
        EXPECT_EQ(fit(0, 12.1), std::pair(-20, 20));
        // Makes the lambda a coroutine, as Edit expects, although it waits for nothing.
        co_return;
    });
}

} // namespace
