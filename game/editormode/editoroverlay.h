#pragma once

// The aids that the editor draws over the level: grids, outlines of cells, the selection rectangle and the gizmo.
// They last for one frame, which lies between Begin and Submit. Everything here belongs to the Update job.

#include "engine/math/kzcolor.h"
#include "engine/math/kzshapes.h"
#include "game/editormode/blockbrush.h"
#include "game/editormode/voxelcollision.h"

class KZDebugPrimitiveDrawable;
class KZGameCamera;

class EditorOverlay {
public:
    // The first and last lines of the grid, in steps.
    struct GridExtents {
        bool operator==(const GridExtents&) const = default;

        i32 mMinX = 0, mMinY = 0, mMaxX = 0, mMaxY = 0;
    };

    EditorOverlay();
    ~EditorOverlay();

    void Begin();
    void Submit();

    // Makes the grid cover the level. It grows at once, and shrinks after two seconds.
    void FitGrid(const KZBoundingBox& levelBounds, i32 step, i32 majorInterval, f64 time);
    const GridExtents& GetGridExtents() const { return mExtents; }
    void DrawGrid(f32 height, const KZColor& minorColor, const KZColor& majorColor);

    void DrawLine(const KZVector3& from, const KZVector3& to, const KZColor& color);
    void DrawCellBox(const VoxelCoord& cell, f32 margin, const KZColor& color);
    // With a normal of zero, no face is drawn.
    void DrawCellBoxWithFace(const VoxelCoord& cell, f32 margin, const KZColor& color,
                             const KZVector3& normal, const KZColor& faceColor);
    void DrawBlockCellOutlines(const BlockList& blocks, const KZColor& color);
    // Draws translucent boxes at the block's voxels, even if the block is off the grid.
    void DrawBlockVoxels(const Block& block, const KZColor& color);
    // Draws a star in the highlight colour, in front of everything.
    void DrawMarker(const KZVector3& centre, f32 radius);
    // The corners are in screen space.
    void DrawRectangle(const KZVector2& first, const KZVector2& second, const KZColor& color);

    static KZVector3 GetGizmoTip(const KZGameCamera& camera, const KZVector3& origin, i32 axis);
    // Returns the axis whose tip is under the cursor, or -1.
    static i32 PickGizmoAxis(KZGameCamera& camera, const KZVector3& origin, const KZVector2& cursor);
    void DrawGizmo(const KZGameCamera& camera, const KZVector3& origin, i32 hoveredAxis);

private:
    // These take the centre of a cube and half the length of its edge.
    void DrawBox(const KZVector3& centre, f32 half, const KZColor& color);
    void DrawBoxFace(const KZVector3& centre, f32 half, const KZVector3& normal, const KZColor& color);

    KZSafePtr<KZDebugPrimitiveDrawable> mDepthTestedLines, mOverlayLines; // owned

    GridExtents mExtents;
    f64 mLastFitTime = 0.0; // when the extents last matched the level
    i32 mStep = 1;
    i32 mMajorInterval = 0; // 0 switches the grids off
};

constexpr KZVector3 cAxes[] = {KZVector3::cUnitX, KZVector3::cUnitY, KZVector3::cUnitZ};
