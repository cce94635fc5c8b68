/*
 * Collects the editor's lines, boxes and spheres for one frame in two drawables, one tested
 * against depth and one drawn over the level. Begin opens a line batch on the first, which
 * DrawLine and the outline methods fill and Submit closes. DrawMarker and DrawRectangle open and
 * close their own batches on the second. FitGrid stores the step, interval and extents that
 * DrawGrid then uses. Picking and drawing the gizmo both rely on GetGizmoTip, so they agree on
 * where the tips are.
 */
#include "game/editormode/editoroverlay.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "game/core/blocks/block.h"

#include <algorithm>

namespace {

const KZColor cAxisColors[] = {{1.0f, 0.0f, 0.0f, 1.0f}, {0.0f, 1.0f, 0.0f, 1.0f}, {0.0f, 0.0f, 1.0f, 1.0f}};
const KZColor cGizmoColors[] = {{0.9f, 0.5f, 0.5f, 1.0f}, {0.5f, 0.9f, 0.5f, 1.0f}, {0.5f, 0.5f, 0.9f, 1.0f}};
const KZColor cHighlightColor{1.0f, 1.0f, 1.0f, 0.8f};
constexpr KZVector3 cOnes(1.0f, 1.0f, 1.0f);

KZMatrix44 GetTranslation(const KZVector3& position) {
    KZMatrix44 matrix;
    matrix.SetTranslation(position);
    return matrix;
}

} // namespace

EditorOverlay::EditorOverlay()
    : mDepthTestedLines(KZCreate<KZDebugPrimitiveDrawable>()),
      mOverlayLines(KZCreate<KZDebugPrimitiveDrawable>()) {
    mOverlayLines->SetDepthTest(false);
}

EditorOverlay::~EditorOverlay() {
    gpObjectManager->AddToDeleteList(mDepthTestedLines);
    gpObjectManager->AddToDeleteList(mOverlayLines);
}

void EditorOverlay::Begin() {
    mDepthTestedLines->BeginLines(cWorldSpace);
}

void EditorOverlay::Submit() {
    mDepthTestedLines->EndLines();
    mDepthTestedLines->Submit();
    mOverlayLines->Submit();
}

// The grid.

void EditorOverlay::FitGrid(const KZBoundingBox& levelBounds, i32 step, i32 majorInterval, f64 time) {
    mStep = step;
    mMajorInterval = majorInterval;
    // Leaves the extents and the timer alone, and keeps the remainders below from dividing by
    // zero.
    if (majorInterval <= 0)
        return;
    // How many lines reach that far from the origin.
    const auto reach = [&](f32 distance) {
        // The limits apply before the rounding up to a major line. With a step of 40 and an
        // interval of 10, a distance of 1000 gives 25 lines, then 30. A negative distance, from a
        // level wholly on the other side of the origin, gives 20.
        const i32 lines =
            static_cast<i32>(KZClamp(std::ceil(distance / static_cast<f32>(step)), 20.0f, 5000.0f));
        return lines + (majorInterval - lines % majorInterval) % majorInterval;
    };
    const GridExtents wanted = {-reach(-levelBounds.mMin.x), -reach(-levelBounds.mMin.y),
                                reach(levelBounds.mMax.x), reach(levelBounds.mMax.y)};
    mExtents = {std::min(mExtents.mMinX, wanted.mMinX), std::min(mExtents.mMinY, wanted.mMinY),
                std::max(mExtents.mMaxX, wanted.mMaxX), std::max(mExtents.mMaxY, wanted.mMaxY)};
    // The timer restarts while the grid is no larger than needed. If a side shrinks from 50 to 30
    // at time 10, it stays at 50 until a call after time 12 sets 30, and the next call finds a
    // match.
    if (mExtents == wanted)
        mLastFitTime = time;
    else if (time - mLastFitTime > 2.0)
        mExtents = wanted;
}

void EditorOverlay::DrawGrid(f32 height, const KZColor& minorColor, const KZColor& majorColor) {
    if (mMajorInterval <= 0)
        return;
    const auto at = [&](i32 x, i32 y) {
        return KZVector3(static_cast<f32>(x * mStep), static_cast<f32>(y * mStep), height);
    };
    // Negative lines work too, since -20 % 10 is 0. FitGrid rounds the extents to the interval, so
    // the outermost lines get the major colour.
    const auto colorOf = [&](i32 line) { return line % mMajorInterval == 0 ? majorColor : minorColor; };
    const auto [minX, minY, maxX, maxY] = mExtents;

    // Floors lie in the grid's plane, and a sheet any closer to it would flicker through them.
    constexpr f32 cSheetDepth = 1.0f;
    KZColor sheet = minorColor;
    sheet.a /= 2;
    mDepthTestedLines->BeginQuads(cWorldSpace, cFillSolid);
    mDepthTestedLines->AddRect(at(minX, minY) - KZVector3::cUnitZ * cSheetDepth, at(maxX, maxY), sheet);
    mDepthTestedLines->EndQuads();
    for (i32 x = minX; x <= maxX; ++x)
        DrawLine(at(x, minY), at(x, maxY), colorOf(x));
    for (i32 y = minY; y <= maxY; ++y)
        DrawLine(at(minX, y), at(maxX, y), colorOf(y));
    for (u32 axis = 0; axis < 3; ++axis)
        DrawLine({}, cAxes[axis] * 10000.0f, cAxisColors[axis]);
}

// Outlines.

void EditorOverlay::DrawLine(const KZVector3& from, const KZVector3& to, const KZColor& color) {
    mDepthTestedLines->AddLine(from, to, color);
}

void EditorOverlay::DrawBox(const KZVector3& centre, f32 half, const KZColor& color) {
    const KZVector3 corner = centre - cOnes * half;
    // Each axis contributes the four edges parallel to it, which makes twelve. For the X axis, u
    // and v run along Y and Z.
    for (u32 axis = 0; axis < 3; ++axis) {
        const KZVector3 u = cAxes[(axis + 1) % 3] * (2 * half), v = cAxes[(axis + 2) % 3] * (2 * half);
        for (const KZVector3& from : {corner, corner + u, corner + v, corner + u + v})
            DrawLine(from, from + cAxes[axis] * (2 * half), color);
    }
}

void EditorOverlay::DrawBoxFace(const KZVector3& centre, f32 half, const KZVector3& normal,
                                const KZColor& color) {
    if (normal == KZVector3::cZero)
        return;
    const KZVector3 middle = centre + normal * half;
    // Rotating the components gives a perpendicular vector only if the normal lies along an axis.
    // For (0, 0, 1), u points along X and v along Y; (1, 1, 1) would yield itself and a zero v.
    const KZVector3 u = KZVector3(normal.z, normal.x, normal.y) * half, v = normal.Cross(u);
    // In ring order, so that joining each corner to the next draws the sides and not the
    // diagonals.
    const KZVector3 corners[] = {middle + u + v, middle + u - v, middle - u - v, middle - u + v};
    for (u32 i = 0; i < 4; ++i)
        DrawLine(corners[i], corners[(i + 1) % 4], color);
}

void EditorOverlay::DrawCellBox(const VoxelCoord& cell, f32 margin, const KZColor& color) {
    DrawBox(CellCentre(cell), cVoxelSize / 2 + margin, color);
}

void EditorOverlay::DrawCellBoxWithFace(const VoxelCoord& cell, f32 margin, const KZColor& color,
                                        const KZVector3& normal, const KZColor& faceColor) {
    DrawCellBox(cell, margin, color);
    DrawBoxFace(CellCentre(cell), cVoxelSize / 2 + margin, normal, faceColor);
}

void EditorOverlay::DrawBlockCellOutlines(const BlockList& blocks, const KZColor& color) {
    for (const Block* block : blocks) {
        for (const VoxelCoord& cell : GetCells(*block))
            DrawCellBox(cell, 0.1f, color);
    }
}

void EditorOverlay::DrawBlockVoxels(const Block& block, const KZColor& color) {
    // The alpha of the given colour is ignored; the boxes use a fixed 0.1.
    for (const KZVector3& centre : GetVoxelCentres(block))
        mDepthTestedLines->AddBox(GetTranslation(centre), cOnes * (cVoxelSize / 2),
                                  {color.r, color.g, color.b, 0.1f}, cFillSolid);
}

void EditorOverlay::DrawMarker(const KZVector3& centre, f32 radius) {
    mOverlayLines->BeginLines(cWorldSpace);
    mOverlayLines->AddCross(centre, radius, false, cHighlightColor);
    mOverlayLines->AddCross(centre, radius, true, cHighlightColor);
    mOverlayLines->EndLines();
}

void EditorOverlay::DrawRectangle(const KZVector2& first, const KZVector2& second, const KZColor& color) {
    const KZVector3 corners[] = {
        {first.x, first.y, 0}, {second.x, first.y, 0}, {second.x, second.y, 0}, {first.x, second.y, 0}};
    mOverlayLines->BeginLines(cScreenSpace);
    for (u32 i = 0; i < 4; ++i)
        mOverlayLines->AddLine(corners[i], corners[(i + 1) % 4], color);
    mOverlayLines->EndLines();
}

// The gizmo. It keeps its size on the screen, unless the camera is close.

KZVector3 EditorOverlay::GetGizmoTip(const KZGameCamera& camera, const KZVector3& origin, i32 axis) {
    // The length grows with the distance to the camera, which cancels the perspective. At 1000
    // units it is 140; nearer than 500 the minimum of 70 takes over.
    return origin +
           cAxes[axis] * std::max((origin - camera.GetWorldPlacement().mPosition).Length() * 0.14f, 70.0f);
}

i32 EditorOverlay::PickGizmoAxis(KZGameCamera& camera, const KZVector3& origin, const KZVector2& cursor) {
    // Where tips overlap on the screen, the earlier axis wins, X before Y before Z.
    for (i32 axis = 0; axis < 3; ++axis) {
        KZVector3 tip;
        if (camera.WorldToScreen(GetGizmoTip(camera, origin, axis), tip) &&
            (KZVector2(tip.x, tip.y) - cursor).Length() < 0.05f)
            return axis;
    }
    return -1;
}

void EditorOverlay::DrawGizmo(const KZGameCamera& camera, const KZVector3& origin, i32 hoveredAxis) {
    for (i32 axis = 0; axis < 3; ++axis) {
        const KZVector3 tip = GetGizmoTip(camera, origin, axis);
        const f32 length = (tip - origin).Length();
        // Half the length along the axis and 0.014 of it across. For X and a length of 100 this is
        // (50, 1.4, 1.4), and the box, centred halfway, spans from the origin to the tip.
        const KZVector3 halfExtents = (cAxes[axis] * 0.5f + (cOnes - cAxes[axis]) * 0.014f) * length;
        const KZColor& own = cGizmoColors[axis];
        const KZColor bright{own.r * 1.5f, own.g * 1.5f, own.b * 1.5f, own.a * 1.5f};
        const bool isHovered = axis == hoveredAxis;
        mOverlayLines->AddBox(GetTranslation((origin + tip) / 2), halfExtents,
                              isHovered ? cHighlightColor : own, cFillSolid);
        mOverlayLines->AddSphere(tip, length * 0.07f, isHovered ? cHighlightColor : bright, cFillSolid);
    }
}
