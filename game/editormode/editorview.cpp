// The editor's cameras, what the cursor points at, and which aids are drawn.

#include "game/editormode/editormode.h"

#include "engine/assets/kzdataassets.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "game/camera/editormodecameracomponent.h"
#include "game/camera/flightsimcameracomponent.h"
#include "game/camera/gameplaymodecameracomponent.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/core/roads/roadblock.h"
#include "game/core/roads/roadedge.h"
#include "game/core/world/gameworld.h"
#include "game/core/world/worldgridpartition.h"
#include "game/editormode/editormodesettings.h"
#include "game/graphics/reticleobject.h"

#include <algorithm>

namespace {

constexpr f32 cRayLength = 2000.0f;
// About 89.98 degrees, so the starting pitch stays just short of vertical.
constexpr f32 cMaxPitch = 1.5704823f;

const KZColor cRed{1.0f, 0.0f, 0.0f, 1.0f};
const KZColor cYellow{1.0f, 1.0f, 0.0f, 1.0f};
const KZColor cOrange{1.0f, 0.5f, 0.0f, 1.0f};
const KZColor cGreen{0.0f, 1.0f, 0.0f, 1.0f};
const KZColor cPaleGreen{0.5f, 1.0f, 0.5f, 1.0f};
const KZColor cSkyBlue{0.0f, 0.5f, 1.0f, 1.0f};

// A null asset, one of another class or one holding another object yields the defaults, whose
// major interval of 0 switches the grids off.
const EditorModeSettings& GetSettings(const KZAsset* asset) {
    static const EditorModeSettings cNone;
    const auto* data = dynamic_cast<const KZSerializedDataAsset*>(asset);
    const auto* settings = data ? dynamic_cast<const EditorModeSettings*>(data->GetObject()) : nullptr;
    return settings ? *settings : cNone;
}

// Returns nothing if the ray does not meet the plane, or meets it behind the camera or off the map.
std::optional<KZVector3> IntersectPlane(const KZRayPickResult& ray, f32 height) {
    // A ray parallel to the plane gets distance 0, which avoids the division and fails the test
    // below. From a height of 100 with a z direction of -0.5, the plane at 0 is 200 away; with 0.5
    // the result is -200, which is rejected.
    const f32 distance = ray.mDirection.z == 0.0f ? 0.0f : (height - ray.mOrigin.z) / ray.mDirection.z;
    KZVector3 point = ray.mOrigin + ray.mDirection * distance;
    point.z = height; // A rounding error would choose the layer below.
    return distance > 0.0f && IsOnMap(point) ? std::optional(point) : std::nullopt;
}

// Lists each road block in the cells that its outgoing edge passes through.
std::unique_ptr<WorldGridPartition> CreateRoadGrid(const GameWorld& world) {
    const KZVector3 reach(cRoadWidth, cRoadWidth, cRoadWidth);
    KZArray<std::pair<Block*, KZBoundingBox>> pieces;
    KZBoundingBox bounds;
    for (RoadBlock* block : world.mRoadBlocks) {
        for (RoadEdge* edge : block->GetRoadEdges()) {
            // Files an edge under its first block alone, so that it is not entered again from its
            // other end.
            if (edge->GetFirstBlock() != block)
                continue;
            edge->UpdatePath();
            // Runs past the length so that the end itself is sampled. With a width of 100 and a
            // length of 250, the steps are 0, 100, 200 and 300, the last pulled back to 250. The
            // boxes reach one width to each side, so neighbours overlap.
            for (f32 along = 0.0f; along < edge->GetLength() + cRoadWidth; along += cRoadWidth) {
                const KZVector3 point = edge->EvaluatePath(std::min(along, edge->GetLength())).mPosition;
                bounds.Merge(pieces.emplace_back(block, KZBoundingBox{point - reach, point + reach}).second);
            }
        }
    }
    // The grid takes the bounds of all pieces when it is created, hence the two passes. A block
    // may be inserted many times; PickBlockAlongRay drops the repeats.
    auto grid = std::make_unique<WorldGridPartition>(bounds, 5 * cVoxelSize);
    for (const auto& [block, box] : pieces)
        grid->Insert(block, box);
    return grid;
}

} // namespace

// The cameras.

void EditorMode::CreateView() {
    mCameraObject = KZCreate<KZGameCamera>();
    // Kept so that ApplyCameraExtentsMode can restore it at a change of mode.
    mFieldOfView = mCameraObject->GetFieldOfView();
    mOrbitCamera = mCameraObject->AddComponent<EditorModeCameraComponent>();
    mFlightCamera = mCameraObject->AddComponent<FlightSimCameraComponent>();
    mGameplayCamera = mCameraObject->AddComponent<GameplayModeCameraComponent>();
    mGameplayCamera->SetActionSettings(GetGameSettings().mGameCameraSettings.mCameraActionSettings);
    const EditorModeSettings& settings = GetSettings(mSettingsAsset);
    mOrbitCamera->mDistance = settings.mCameraInitialDist;
    mOrbitCamera->mYaw = settings.mCameraInitialTheta * cDegreesToRadians;
    mOrbitCamera->mPitch = KZClamp(settings.mCameraInitialPhi * cDegreesToRadians, -cMaxPitch, cMaxPitch);
    gpGraphicsManager->RequestScreenSegmentCamera(0, mCameraObject);

    mReticle = KZCreate<ReticleObject>();
    mReticle->SetReticleSettings(0, true);
    mOverlay = std::make_unique<EditorOverlay>();
    // Comes last, since it uses the three camera components and the reticle.
    ApplyCameraExtentsMode(mCameraExtentsMode);
}

void EditorMode::DestroyView() {
    if (!mCameraObject)
        return;
    // Setting the same mode again keeps it for the next CreateView, yet releases the mouse if the
    // flight camera was on. It uses the camera and the reticle, so it must precede their removal.
    ApplyCameraExtentsMode(mCameraExtentsMode);
    gpObjectManager->AddToDeleteList(std::exchange(mCameraObject, nullptr));
    gpObjectManager->AddToDeleteList(std::exchange(mReticle, nullptr));
    mOverlay.reset();
}

KZGameCamera* EditorMode::GetCamera() const {
    return mCameraObject;
}

void EditorMode::ApplyCameraExtentsMode(EditorCameraMode mode) {
    // Looks at the old mode, so it must run before the assignment below.
    if (mCameraExtentsMode == EditorCameraMode::Flight) { // It may be holding the mouse.
        gpDeviceManager->mCaptureMouse = false;
        gpDeviceManager->mShow = true;
    }
    mCameraExtentsMode = mode;
    mOrbitCamera->SetEnabled(mode == EditorCameraMode::Orbit);
    mFlightCamera->SetEnabled(mode == EditorCameraMode::Flight);
    mGameplayCamera->SetEnabled(mode == EditorCameraMode::Gameplay);
    mReticle->SetVisible(mode == EditorCameraMode::Gameplay);
    mCameraObject->SetFieldOfView(mFieldOfView);
}

void EditorMode::CentreOnSelection() {
    // The pivot moves to the first selected block, where the gizmo sits as well; with no selection
    // it stays put.
    if (!mSelectedBlocks.empty())
        mOrbitCamera->mPivot = mSelectedBlocks[0]->GetPosition();
}

void EditorMode::SetRoadsVisible(bool visible) {
    mShowRoads = visible;
    for (RoadBlock* block : GetGameWorld()->mRoadBlocks)
        SetBlockVisible(block, visible);
}

// Picking.

KZRayPickResult EditorMode::GetCursorRay() const {
    KZRayPickResult ray;
    ray.mOrigin = mCameraObject->GetWorldPlacement().mPosition;
    ray.mDirection = (mCameraObject->ScreenToWorld(mCursor, 1.0f) - ray.mOrigin).GetNormalized();
    return ray;
}

// Returns the nearest block, or null when a road hides it. The ray passes through blocks that are hidden,
// unselectable or carried. Only the blocks and roads near the ray are tested.
Block* EditorMode::PickBlockAlongRay(KZRayPickResult& ray) {
    const GameWorld& world = *GetGameWorld();
    // Built at the first pick and reused for as long as mRoadGrid stays set, so picking sees a
    // changed road layout only once the grid has been reset.
    if (!mRoadGrid)
        mRoadGrid = CreateRoadGrid(world);
    ray.mDistance = cRayLength;
    KZArray<Block*> candidates;
    for (const WorldGridPartition* grid : {world.GetWorldGridPartition(), &std::as_const(*mRoadGrid)}) {
        if (grid)
            grid->RayQuery(false, ray.mOrigin, ray.mDirection, cRayLength, &candidates);
    }
    // A road is filed once per piece, so it can turn up repeatedly. Sorting by index puts the
    // repeats side by side for unique, which needs indices that differ between blocks, and makes
    // the order independent of the grids.
    std::ranges::sort(candidates, {}, &Block::mEditorIndex);
    candidates.erase(std::unique(candidates.begin(), candidates.end()), candidates.end());
    for (Block* block : candidates) {
        // The test works on a copy of the best hit so far, so a block that fails or is filtered
        // out leaves the ray untouched, whatever RayTest wrote.
        KZRayPickResult hit = ray;
        if (block->IsVisible() && block->mSelectable && block->RayTest(hit) &&
            !(mCarrying && mBrush.Holds(block)))
            ray = hit;
    }
    return dynamic_cast<Block*>(ray.mObjectHit);
}

Block* EditorMode::PickBlockUnderCursor() {
    KZRayPickResult ray = GetCursorRay();
    Block* block = PickBlockAlongRay(ray);
    // Eligibility is checked after the nearest block is chosen, so an ineligible block in front
    // still hides those behind it.
    return block && IsEligible(block) ? block : nullptr;
}

void EditorMode::UpdateHover() {
    mHover.reset();
    if (mCameraExtentsMode == EditorCameraMode::Gameplay)
        PlaceReticle();
    // The axis was found by the last DrawGizmo. While the cursor is on a gizmo tip, the hover
    // stays empty, and the last line hides the brush.
    if (gpDeviceManager->GetCursorScreenspacePosition(&mCursor) && mHoveredAxis == cNoAxis) {
        KZRayPickResult ray = GetCursorRay();
        // With the overlap key held, blocks are ignored and the cursor reaches the plane through
        // them.
        if (Block* block = mOverlapKeyHeld ? nullptr : PickBlockAlongRay(ray))
            HoverOverBlock(block, ray);

        // A brush stays on the grid plane where that lies in front of the block.
        const std::optional<KZVector3> point = IntersectPlane(ray, static_cast<f32>(mGridHeight));
        const auto distanceTo = [&](const KZVector3& target) {
            return (target - ray.mOrigin).LengthSquared();
        };
        // The plane wins if no block was hovered, or if the brush has an anchor and the point is
        // nearer than the centre of the hovered cell, say 500 units against 600. It then replaces
        // the hover, and the brush's move here overrides the one from HoverOverBlock.
        if (point &&
            (!mHover || (mBrush.GetAnchor() && distanceTo(*point) < distanceTo(CellCentre(mHover->mCell))))) {
            mHover = {.mCell = WorldToCell(*point), .mPoint = *point, .mNormal = {}, .mIsOnPlane = true};
            if (mEditState == EditorEditState::Brush)
                mBrush.MoveTo(*point, GetGridStep(), false);
        }
    }
    mBrush.SetVisible(mHover && mEditState == EditorEditState::Brush);
}

// Finds the cell and the face of the block that the ray points at, and puts the brush on that face.
void EditorMode::HoverOverBlock(Block* block, const KZRayPickResult& ray) {
    const KZVector3 halfVoxel = KZVector3(0.5f, 0.5f, 0.5f) * cVoxelSize;
    KZCollisionHit nearest;
    std::optional<KZVector3> voxel;
    for (const KZVector3& centre : GetVoxelCentres(*block)) {
        KZCollisionHit hit;
        if (TestSegmentAgainstBoxBounds(ray.mOrigin, ray.mOrigin + ray.mDirection * cRayLength,
                                        {centre - halfVoxel, centre + halfVoxel}, &hit) &&
            hit.mDistance < nearest.mDistance) {
            nearest = hit;
            voxel = centre;
        }
    }
    // If the ray crosses none of the voxel boxes, there is no cell to hover over, even though the
    // block was picked.
    if (!voxel || !IsEligible(block))
        return;

    // While carrying, the walk starts at the camera and ends after 50 voxels, so a block further
    // off gives no hover. Otherwise it starts two voxels in front of the voxel found and ends at
    // its centre, which lets it cross the face where the ray enters.
    KZArray<KZVoxelStep> steps;
    if (mCarrying)
        TraverseVoxelSpace(ray.mOrigin, ray.mOrigin + ray.mDirection * (50 * cVoxelSize), cVoxelSize, &steps);
    else
        TraverseVoxelSpace(*voxel - ray.mDirection * (2 * cVoxelSize), *voxel, cVoxelSize, &steps);
    // The first cell that the collision map assigns to the block supplies both the cell and the
    // normal. A block that the map does not hold along the walk gives no hover.
    const auto step = std::ranges::find_if(steps, [&](const KZVoxelStep& candidate) {
        return std::ranges::count(mVoxelCollision.GetBlocksAt(candidate.mCell), block) > 0;
    });
    if (step == steps.end())
        return;
    mHover = {.mCell = step->mCell, .mPoint = nearest.mPosition, .mNormal = step->mNormal};
    // The cell on the other side of the face: for a normal of (0, 0, 1), the one above.
    const KZVector3 neighbour = CellCentre(step->mCell) + step->mNormal * cVoxelSize;
    // The height comes from the neighbour's centre, because a point on a top face lies on the
    // border of two layers, where rounding would decide.
    if (mEditState == EditorEditState::Brush && !mDragPainted &&
        mVoxelCollision.IsCellFree(WorldToCell(neighbour)))
        mBrush.MoveTo({nearest.mPosition.x, nearest.mPosition.y, neighbour.z}, GetGridStep(), true);
}

void EditorMode::PlaceReticle() {
    KZRayPickResult ray;
    ray.mOrigin = mCameraObject->GetWorldPlacement().mPosition;
    ray.mDirection = mCameraObject->GetWorldPlacement().mForward;
    const Block* block = PickBlockAlongRay(ray);
    // A null block, from a miss or a road in the way, falls back to the camera's look-at point and
    // the inactive state.
    mReticle->Place(
        block ? ray.mHitPoint : mGameplayCamera->GetLookAtPoint(),
        dynamic_cast<const BuildableBlock*>(block) ? ReticleState::UsableEmpty : ReticleState::Inactive);
}

// The aids.

// Returns the box around the centres of all voxels, including the brush's. It is empty if there are none.
KZBoundingBox EditorMode::ComputeLevelBounds() const {
    const GameWorld& world = *GetGameWorld();
    const KZVector3 halfVoxel = KZVector3(0.5f, 0.5f, 0.5f) * cVoxelSize;
    KZBoundingBox bounds;
    // Moves the world bounds in by half a voxel, from outer faces to centres.
    if (!world.mBlocks.empty())
        bounds = {world.mWorldBounds.mMin + halfVoxel, world.mWorldBounds.mMax - halfVoxel};
    // The brush's blocks count only while something is hovered, so a hidden brush does not stretch
    // the grid.
    if (!mHover)
        return bounds;
    for (const Block* block : mBrush.GetBlocks()) {
        for (const KZVector3& centre : GetVoxelCentres(*block))
            bounds.AddPoint(centre);
    }
    return bounds;
}

void EditorMode::DrawOverlays() {
    mOverlay->Begin();
    DrawGizmo();
    const bool isUnselecting = mEditState == EditorEditState::RectangleUnselect;
    if (mCameraExtentsMode == EditorCameraMode::Orbit) {
        const GameWorld& world = *GetGameWorld();
        if (const KZVector3 point = world.ApplyDuplicateOffset(world.mWorldBounds.mMin, false);
            point != KZVector3::cZero)
            mOverlay->DrawLine(point, point + KZVector3::cUnitZ * 1000.0f, cSkyBlue);
        DrawBlockMarks();
        DrawHover();
        if (mEditState != EditorEditState::Brush && mEditState != EditorEditState::DragMove)
            mOverlay->DrawBlockCellOutlines(mSelectedBlocks, cRed);
        mOverlay->DrawBlockCellOutlines(mUnselectedBlocks, cYellow);
    }
    if (isUnselecting || mEditState == EditorEditState::RectangleSelect)
        mOverlay->DrawRectangle(mRectangleStart, mCursor, isUnselecting ? cYellow : cRed);

    const EditorModeSettings& settings = GetSettings(mSettingsAsset);
    // Runs even if both grids are hidden, so the extents keep following the level. The two grids
    // share them.
    mOverlay->FitGrid(ComputeLevelBounds(), GetGridStep(), static_cast<i32>(settings.mGridIntervalMajor),
                      gpGameManager->GetGameTime());
    if (mShowGrid)
        mOverlay->DrawGrid(static_cast<f32>(mGridHeight), settings.mGridColorMinor, settings.mGridColorMajor);
    // This height counts voxels and is scaled here, while mGridHeight is already in world units.
    if (mShowVisibilityGrid)
        mOverlay->DrawGrid(static_cast<f32>(mVisibilityGridHeight) * cVoxelSize,
                           settings.mVisibilityGridColorMinor, settings.mVisibilityGridColorMinor);
    mOverlay->Submit();
}

// Also finds the axis under the cursor.
void EditorMode::DrawGizmo() {
    // A drag keeps the axis that was hovered when it began, so its highlight stays.
    const bool isDragging = mEditState == EditorEditState::DragMove;
    if (!isDragging)
        mHoveredAxis = cNoAxis;
    if (mSelectedBlocks.empty() || !gpDeviceManager->mIsActive)
        return;
    const KZVector3& origin = mSelectedBlocks[0]->GetPosition();
    if (isDragging) {
        // The radius is three times that of the gizmo's spheres at the same distance, 29.4 against
        // 9.8 at 1000 units, but it has no minimum.
        const f32 distance = (mGrabbedTip - mCameraObject->GetWorldPlacement().mPosition).Length();
        mOverlay->DrawMarker(mGrabbedTip, distance * 0.14f * 0.14f * 1.5f);
    } else if (gpDeviceManager->IsCursorInClientArea()) {
        mHoveredAxis = EditorOverlay::PickGizmoAxis(*mCameraObject, origin, mCursor);
    }
    mOverlay->DrawGizmo(*mCameraObject, origin, mHoveredAxis);
}

// Marks either the voxels of all blocks, or the blocks that the keyframe moves and those that are off the grid but must
// not be.
void EditorMode::DrawBlockMarks() {
    using enum BlockAttributeFlags;
    const bool showsKeyframe = mBlockTransformationMode && mCurrentKeyframe > 0;
    for (const Block* block : GetGameWorld()->mBlocks) {
        if (mShowVoxelWireframe) {
            for (const VoxelCoord& cell : GetCells(*block))
                mOverlay->DrawCellBox(cell, 0.0f, block->IsWalkable() ? cOrange : cPaleGreen);
        } else if (showsKeyframe && !block->mTransforms.empty()) {
            // A negative entry means that the block has no transform for this keyframe; then only
            // a position that differs from the first transform marks it.
            const i32 entry = block->FindBlockTransform(mKeyframes[mCurrentKeyframe].mName);
            if (block->GetPosition() != block->mTransforms[0].mTargetPosition ||
                (entry >= 0 && block->mTransforms[entry].mForceInKeyframe))
                mOverlay->DrawBlockVoxels(*block, cOrange);
        } else if (block->HasAttributeFlag(Walkable | Road | PowerCoreHousing) && !IsBlockOnGrid(*block)) {
            // While a keyframe is shown, blocks with transforms do not get here, even if they are
            // off the grid.
            mOverlay->DrawBlockVoxels(*block, cRed);
        }
    }
}

void EditorMode::DrawHover() {
    constexpr f32 cMargin = 0.1f;
    if (!mHover || mEditState == EditorEditState::RectangleSelect ||
        mEditState == EditorEditState::RectangleUnselect)
        return;
    if (!mHover->mIsOnPlane)
        mOverlay->DrawMarker(mHover->mPoint, 10.0f);
    if (mEditState != EditorEditState::Brush)
        return mOverlay->DrawCellBox(mHover->mCell, cMargin, cOrange);
    mOverlay->DrawCellBoxWithFace(mHover->mCell, cMargin, cOrange, mHover->mNormal, cGreen);
    for (const Block* block : mBrush.GetBlocks()) {
        // Shows where the brush collides: an occupied cell turns red, while the others keep the
        // brush's colour.
        for (const VoxelCoord& cell : GetCells(*block))
            mOverlay->DrawCellBox(cell, 0.0f, mVoxelCollision.IsCellFree(cell) ? mBrush.mColor : cRed);
    }
}
