// What the mouse and the keys do in the editor. docs/editor.md lists the keys.

#include "game/editormode/editormode.h"

#include "engine/core/kzgamemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/deviceio/kzusermanager.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "game/camera/gameplaymodecameracomponent.h"
#include "game/camera/heldkeys.h"
#include "game/core/roads/roadblock.h"
#include "game/core/world/gameworld.h"
#include "game/editormode/editorrecords.h"
#include "host/window/window.h"

#include <algorithm>

namespace {

using Key = KZBindingId;
using State = EditorEditState;

// A press becomes a drag when the cursor has moved further than this, in pixels squared.
constexpr f32 cDragDistanceSquared = 20.0f;

bool WasPressed(Key key) {
    return gpInputBindingTable->WasPressed(key);
}

// Returns -1, 0 or 1.
i32 GetPressedSign(Key up, Key down) {
    // The bools are subtracted as integers, so pressing both keys in one frame gives 0 and the
    // callers do nothing.
    return WasPressed(up) - WasPressed(down);
}

bool IsShiftHeld() {
    return IsAnyKeyHeld({ScanCode::LeftShift, ScanCode::RightShift});
}

bool IsCtrlHeld() {
    return IsAnyKeyHeld({ScanCode::LeftCtrl, ScanCode::RightCtrl});
}

bool IsAltHeld() {
    return IsAnyKeyHeld({ScanCode::LeftAlt, ScanCode::RightAlt});
}

KZVector2 GetCursorClientPosition() {
    const KZCursorState& cursor = gpDeviceManager->GetCursorState();
    return {static_cast<f32>(cursor.mX), static_cast<f32>(cursor.mY)};
}

// Returns the distance in pixels, with y pointing up.
KZVector2 GetScreenDrag(const KZVector2& from, const KZVector2& to) {
    // Client y grows downwards, so a drag from (10, 50) to (14, 20) gives (4, 30).
    return {to.x - from.x, from.y - to.y};
}

// Returns a rotation about the world's axis that is nearest to the direction of view.
KZMatrix44 BuildViewAxisRotation(const KZVector3& view, f32 degrees) {
    // std::max returns the first of equal values, so the order 2, 0, 1 prefers the vertical axis
    // on a tie, then x. A view of (0, -5, 1) picks axis 1, and copysign makes 15 degrees into -15,
    // so the turn looks the same from either side.
    const u32 axis =
        std::max({2u, 0u, 1u}, [&](u32 a, u32 b) { return std::abs(view[a]) < std::abs(view[b]); });
    return GetRotation(cAxes[axis], std::copysign(degrees, view[axis]));
}

} // namespace

// The keys.

void EditorMode::HandleEditorInput() {
    if (!gpUserManager->GetUser(0))
        return;
    if (mGameplayCamera->IsEnabled())
        mGameplayCamera->SampleInput();
    // The camera has sampled its input by now, so it works with the cursor outside the window too.
    // Everything below needs the cursor inside.
    if (!gpDeviceManager->IsCursorInClientArea())
        return;
    // The keys go before the mouse button, so a mode switched in this frame already decides what a
    // click in the same frame does.
    HandleViewKeys();
    HandleEditKeys();

    if (WasPressed(Key::LeftMouseClick)) {
        mPressPosition = GetCursorClientPosition();
        // A press that cannot paint must not leave the start of an earlier one behind, or
        // PaintWithBrush would stamp there.
        mPaintStart.reset();
        if (mEditState == State::Brush && CanPaint())
            mPaintStart = mBrush.GetAnchor()->GetPosition();
    }
    // Only a press that neither carried nor painted counts as a click. HandleMouse clears
    // mDragPainted once the button is up, so this test must run before it in the frame of the
    // release, or the drag would end with an extra stamp.
    if (gpInputBindingTable->WasReleased(Key::LeftMouseClick) && !mCarrying && !mDragPainted) {
        if (mEditState == State::Brush && !IsShiftHeld())
            StampBrushAtCursor();
        else if (mEditState == State::Select)
            SelectHovered(!IsCtrlHeld());
    }
}

void EditorMode::HandleViewKeys() {
    GameWorld& world = *GetGameWorld();
    const auto sendGridInfo = [this] {
        SendEditorReply(KZFormat("gridinfo %d %d", GetGridStep(), mGridHeight));
    };
    if (WasPressed(Key::LowerGridIncrementSize) && mGridIncrementIndex > 0) {
        --mGridIncrementIndex;
        sendGridInfo();
    }
    if (WasPressed(Key::RaiseGridIncrementSize)) {
        // The comparison adds 1 below the last increment and 0 at it, which keeps the index in
        // range. The reply is sent in both cases.
        mGridIncrementIndex += mGridIncrementIndex + 1 < std::size(cGridIncrements);
        sendGridInfo();
    }
    if (const i32 sign = GetPressedSign(Key::RaiseGridHeight, Key::LowerGridHeight)) {
        mGridHeight += sign * GetGridStep();
        sendGridInfo();
    }
    if (const i32 sign = GetPressedSign(Key::RaiseVisibilityGridHeight, Key::LowerVisibilityGridHeight)) {
        mVisibilityGridHeight += sign;
        // The height is counted in voxels and includes the limit: at 3, a block at exactly 3 *
        // cVoxelSize still shows and a higher one is hidden.
        for (Block* block : world.mBlocks)
            block->SetVisible(block->GetPosition().z <= cVoxelSize * static_cast<f32>(mVisibilityGridHeight));
    }
    if (WasPressed(Key::HideAllUI)) {
        mRoadModelFlag = !mRoadModelFlag;
        for (const RoadBlock* block : world.mRoadBlocks) {
            if (KZGrannyDrawable* model = block->GetModelInstancePtr())
                model->SetEnabled(mRoadModelFlag);
        }
    }
    if (WasPressed(Key::ToggleSkybox))
        world.SetSkyboxVisible(!world.IsSkyboxVisible());
    if (const i32 sign = GetPressedSign(Key::NextBlockAnim, Key::PrevBlockAnim)) {
        // A block that is selected twice must advance by one animation, not two.
        for (Block* block : GetDistinctSelection())
            block->PlayAnimationByIndex(block->GetAnimationIndex() + sign);
        NoteChangeWithoutCheckpoint();
    }
    // A bool flips under ^= only when the right side is true, so these toggle in the frame of the
    // press and keep their value otherwise.
    mShowGrid ^= WasPressed(Key::ToggleShowGrid);
    mShowVisibilityGrid ^= WasPressed(Key::ToggleVisibilityGrid);
    mShowVoxelWireframe ^= WasPressed(Key::ToggleShowCollisionVoxels) && !IsCtrlHeld() && !IsAltHeld();
    // Unlike the toggles above, this follows the key and ends when it is let go.
    mOverlapKeyHeld = gpInputBindingTable->IsDown(Key::ForceCollideWithPlane);

    // This binding shares its key with ToggleMode, so it needs Shift. The brush is kept.
    if (WasPressed(Key::ToggleCameraMode) && IsShiftHeld()) {
        // The state is assigned below without SetEditState, so a mouse action in progress is
        // finished here first.
        FinishMouseAction();
        mEditState = State::Select;
        // Cycles through 0, 1, 2 and back to 0.
        ApplyCameraExtentsMode(static_cast<EditorCameraMode>((static_cast<u32>(mCameraExtentsMode) + 1) % 3));
    }
    if (WasPressed(Key::CenterCameraOnSelection) || WasPressed(Key::CenterCameraOnSelectionAlternate))
        CentreOnSelection();
    if (const i32 sign = GetPressedSign(Key::IncreaseGameSpeed, Key::DecreaseGameSpeed))
        gTimeScale = KZClamp(gTimeScale + static_cast<f32>(sign), 0.0f, 5.0f);
}

// The first part depends on the state: selection tools in Select, brush tools in Brush if there is
// an anchor. The keys after it are tested in the other states as well, apart from ClearBlocks,
// which checks the state itself.
void EditorMode::HandleEditKeys() {
    const bool isCtrlHeld = IsCtrlHeld();
    if (mEditState == State::Select) {
        if (WasPressed(Key::InvertSelection))
            InvertSelection();
        if (WasPressed(Key::ProcessRoadEdge))
            ApplyRoadTool();
        if (WasPressed(Key::RotateCursorBlock))
            RotateSelectionAboutVertical(90.0f);
        // Copy wins if both keys are pressed in one frame, since the argument is true only without
        // it.
        if (isCtrlHeld && (WasPressed(Key::CutSelection) || WasPressed(Key::CopySelection)))
            TakeSelectionIntoBrush(!WasPressed(Key::CopySelection));
    } else if (Block* anchor = mBrush.GetAnchor(); anchor && mEditState == State::Brush) {
        // Ctrl is held here by definition, so StampBrushAtCursor joins roads as it does for a
        // click with Ctrl.
        if (isCtrlHeld && !mCarrying && WasPressed(Key::PasteSelection))
            StampBrushAtCursor();
        const KZVector3 view = anchor->GetPosition() - mCameraObject->GetWorldPlacement().mPosition;
        // One key has two uses: the left Shift tilts the anchor by 15 degrees, and without Ctrl
        // the whole brush makes a quarter turn. The right Shift does not tilt, so it falls through
        // to the quarter turn.
        if (WasPressed(Key::RotateCursorBlock) && IsAnyKeyHeld({ScanCode::LeftShift}))
            TiltBlock(anchor, BuildViewAxisRotation(view, 15.0f));
        else if (WasPressed(Key::RotateCursorBlock) && !isCtrlHeld)
            RotateBrushQuarterTurn();
        if (WasPressed(Key::SwitchOriginBlock))
            mBrush.CycleAnchor();
    }

    if (!mCarrying && WasPressed(Key::Undo) && (isCtrlHeld || IsAnyKeyHeld({ScanCode::F2})))
        Undo();
    if (!mCarrying && WasPressed(Key::Redo) && (isCtrlHeld || IsAnyKeyHeld({ScanCode::F3})))
        Redo();
    if (WasPressed(Key::ToggleMode) && !IsShiftHeld())
        SetEditState(mEditState == State::Brush ? State::Select : State::Brush);
    if (WasPressed(Key::Escape)) {
        SetEditState(State::Select);
        ClearSelection();
    }
    if (WasPressed(Key::ClearBlocks) && (mEditState == State::Select || mEditState == State::Brush))
        DeleteSelectedBlocks(false);
    // Several axes can move in one frame. Opposite keys cancel out, and a zero vector makes no
    // move.
    const KZVector3 steps(static_cast<f32>(GetPressedSign(Key::MoveSelectionUpX, Key::MoveSelectionDownX)),
                          static_cast<f32>(GetPressedSign(Key::MoveSelectionUpY, Key::MoveSelectionDownY)),
                          static_cast<f32>(GetPressedSign(Key::MoveSelectionUpZ, Key::MoveSelectionDownZ)));
    if (steps != KZVector3::cZero)
        MoveSelection(steps);
}

void EditorMode::StampBrushAtCursor() {
    if (mHover && mBrush.GetAnchor())
        StampBrush(IsCtrlHeld());
}

// A click that hits no block returns before the clearing, so it keeps the selection. Without
// replace, a selected block is added a second time, so code that must treat each block once uses
// GetDistinctSelection.
void EditorMode::SelectHovered(bool replace) {
    Block* block = mHover ? PickBlockUnderCursor() : nullptr;
    if (!block)
        return;
    if (replace)
        ClearSelection();
    mSelectedBlocks.push_back(block);
}

// The mouse.

void EditorMode::HandleMouse(const KZMouseState& mouse) {
    const bool isDown = mouse.mButtons[0];
    if (mEditState == State::RectangleSelect || mEditState == State::RectangleUnselect) {
        // The rectangle is evaluated on the release too, so the last cursor position counts.
        // Unselecting only gathers blocks during the drag and takes them out of the selection at
        // the end.
        SelectInRectangle(mEditState == State::RectangleUnselect);
        if (!isDown) {
            ApplyUnselection();
            SetEditState(State::Select);
        }
    } else if (isDown && mouse.mMoved && !mouse.mChanged[0] && gpDeviceManager->IsCursorInClientArea()) {
        HandleDrag(); // Movement in the same frame as the press usually came before it.
    }
    if (isDown)
        return;
    // From here on, the next press may paint again and may again replace the selection when it
    // picks up a block.
    mButtonRearmed = true;
    mPickTested = false;
    if (std::exchange(mDragPainted, false))
        mCheckpointRequested = true; // The history already has the stamps.
    FinishMouseAction();
}

void EditorMode::HandleDrag() {
    // Both sides are squared, which saves a root: a movement of (4, 2) gives exactly 20 and is
    // still a click, while (5, 0) gives 25 and is a drag.
    const bool isLong = (GetCursorClientPosition() - mPressPosition).LengthSquared() > cDragDistanceSquared;
    if (mEditState == State::DragMove) {
        DragAlongAxis();
    } else if (isLong && !mCarrying && (IsShiftHeld() || IsAltHeld())) {
        // Shift wins if Alt is held too.
        SetEditState(IsShiftHeld() ? State::RectangleSelect : State::RectangleUnselect);
        mRectangleStart = mCursor;
        // SelectInRectangle rebuilds the selection on each call, so the blocks selected before the
        // drag are remembered here.
        mKeptBlocks = mSelectedBlocks;
    } else if (mEditState == State::Select) {
        // A hovered axis goes before the block behind it, so grabbing the gizmo does not pick up a
        // block.
        if (isLong && mHoveredAxis != cNoAxis && !mSelectedBlocks.empty()) {
            mLastDragPosition = GetCursorClientPosition();
            // The tip is computed from this reference, so it has to be set first.
            mDragReference = mSelectedBlocks[0]->GetPosition();
            mGrabbedTip = EditorOverlay::GetGizmoTip(*mCameraObject, mDragReference, mHoveredAxis);
            SetEditState(State::DragMove);
        } else if (isLong && mHover) {
            PickUpHoveredBlock();
        }
    } else if (mButtonRearmed && CanPaint()) {
        PaintWithBrush();
    }
}

// The cursor must be on the grid plane over a free cell, and every cell of every brush block must
// be free. One occupied cell stops the whole stamp, so a drag does not paint into existing blocks.
bool EditorMode::CanPaint() const {
    const auto isFree = [this](const VoxelCoord& cell) { return mVoxelCollision.IsCellFree(cell); };
    const auto fits = [&](const Block* block) { return std::ranges::all_of(GetCells(*block), isFree); };
    return mHover && mHover->mIsOnPlane && isFree(mHover->mCell) && !IsShiftHeld() && mBrush.GetAnchor() &&
           std::ranges::all_of(mBrush.GetBlocks(), fits);
}

// The first movement of a drag may leave the place where it began, which is painted too. A hand that trembles during a
// click drags as well, so Ctrl joins roads here as it does there.
void EditorMode::PaintWithBrush() {
    const bool joinsRoad = IsCtrlHeld();
    mDragPainted = true;
    // The exchange empties mPaintStart, so the place of the press is stamped once per drag.
    if (const std::optional<KZVector3> start = std::exchange(mPaintStart, std::nullopt)) {
        const KZVector3 current = mBrush.GetAnchor()->GetPosition();
        // The brush has followed the cursor already. It goes back to the place of the press for
        // one stamp and then returns.
        mBrush.MoveTo(*start, GetGridStep(), true);
        StampBrush(joinsRoad);
        mBrush.MoveTo(current, GetGridStep(), true);
        // The first stamp may occupy cells that the brush needs now: a brush two cells wide that
        // has moved by one cell overlaps its own stamp.
        if (!CanPaint())
            return;
    }
    StampBrush(joinsRoad);
}

// Starts to carry the selection if the cursor is on it. At the start of a drag, any other block is selected first.
void EditorMode::PickUpHoveredBlock() {
    // The blocks at the cell are fetched once, but the selection is captured by reference, so the
    // second call sees what SelectHovered changed. mHover must be set, which HandleDrag checks.
    const auto findHovered = [&, hovered = mVoxelCollision.GetBlocksAt(mHover->mCell)]() -> Block* {
        const auto found = std::ranges::find_if(
            mSelectedBlocks, [&](const Block* block) { return std::ranges::count(hovered, block) > 0; });
        return found == mSelectedBlocks.end() ? nullptr : found->Get();
    };
    // Only the first test of a drag may replace the selection. Later movements can still pick up a
    // selected block that the cursor reaches.
    if (!std::exchange(mPickTested, true) && !findHovered())
        SelectHovered(true);
    Block* anchor = findHovered();
    if (!anchor || !IsEligible(anchor))
        return;

    UnmarkSelectedBlocks();
    // The hovered block becomes the anchor, so the brush is held by the block that was grabbed.
    mBrush.SetBlocks(GetDistinctSelection(), anchor);
    SetEditState(State::Brush);
    mCarrying = true;
    // HandleDrag does not paint until the button has been released, so the carried blocks leave no
    // trail.
    mButtonRearmed = false;
}

// Projects the grabbed axis onto the screen and measures how far the cursor went along it. A
// coarser grid needs a longer drag for one step. If cVoxelSize equals the grid step, 54 pixels
// along the axis give 2.7 steps, which moves the selection by 2.
void EditorMode::DragAlongAxis() {
    KZVector3 tip, origin;
    mCameraObject->WorldToScreen(mGrabbedTip, tip);
    mCameraObject->WorldToScreen(mDragReference, origin);
    const KZVector2 axisOnScreen = KZVector2(tip.x - origin.x, tip.y - origin.y).GetNormalized();
    const f32 steps = axisOnScreen.Dot(GetScreenDrag(mLastDragPosition, GetCursorClientPosition())) *
                      cVoxelSize / static_cast<f32>(GetGridStep()) * 0.05f;
    // The negated form also returns for NaN, which could come from normalizing an axis that has no
    // length on the screen.
    if (!(std::abs(steps) > 1.0f))
        return;
    MoveSelection(cAxes[mHoveredAxis] * std::trunc(steps));
    // This is updated only after a move, so short movements add up until they exceed one step.
    mLastDragPosition = GetCursorClientPosition();
}

void EditorMode::SelectInRectangle(bool toUnselect) {
    // Sorting the corners lets the rectangle be dragged in any direction.
    const auto [left, right] = std::minmax(mRectangleStart.x, mCursor.x);
    const auto [bottom, top] = std::minmax(mRectangleStart.y, mCursor.y);
    const f32 plane = static_cast<f32>(mGridHeight);
    // With mGridLockedSelection, blocks on the far side of the grid plane as seen from the camera
    // are left out. For a camera at 10 and a plane at 0, a block at -1 is skipped and one at 0 is
    // not.
    const bool isCameraAbove = mCameraObject->GetWorldPlacement().mPosition.z >= plane;
    const KZHashSet<const Block*> kept(mKeptBlocks.begin(), mKeptBlocks.end());

    BlockList& target = toUnselect ? mUnselectedBlocks : mSelectedBlocks;
    // Starting from an empty list drops blocks that a shrinking rectangle no longer covers.
    target.clear();
    for (Block* block : GetGameWorld()->mBlocks) {
        const KZVector3& position = block->GetPosition();
        const bool isBeyondPlane = isCameraAbove ? position.z < plane : position.z > plane;
        KZVector3 screen;
        // Only the block's position is tested, so a block whose edge alone reaches into the
        // rectangle is not taken.
        const bool isInside = mCameraObject->WorldToScreen(position, screen) && screen.x >= left &&
                              screen.x <= right && screen.y >= bottom && screen.y <= top;
        if ((!toUnselect && kept.contains(block)) ||
            (isInside && IsEligible(block) && !(mGridLockedSelection && isBeyondPlane)))
            target.push_back(block);
    }
}

void EditorMode::ApplyUnselection() {
    const KZHashSet<const Block*> unselected(mUnselectedBlocks.begin(), mUnselectedBlocks.end());
    // This removes every entry of a block, also when it was selected twice.
    std::erase_if(mSelectedBlocks, [&](const Block* block) { return unselected.contains(block); });
}
