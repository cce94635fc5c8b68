/*
 * Holds the saved start values for the orbit camera and the look of the editor's grids, which
 * CreateView and DrawOverlays read.
 */
#pragma once

// The level editor's camera and grid.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzcolor.h"

struct EditorModeSettings : KZSerializable {
    f32 mCameraInitialDist = 0.0f;
    f32 mCameraInitialPhi = 0.0f;
    f32 mCameraInitialTheta = 0.0f;
    KZColor mGridColorMajor;
    KZColor mGridColorMinor;
    // In steps; zero makes FitGrid and DrawGrid return early, so no grid appears.
    u32 mGridIntervalMajor = 0;
    KZColor mVisibilityGridColorMajor;
    KZColor mVisibilityGridColorMinor;

    KZ_RECORD(EditorModeSettings, KZSerializable, 1, 0xD7DE6D23, mCameraInitialDist, mCameraInitialPhi,
              mCameraInitialTheta, mGridColorMajor, mGridColorMinor, mGridIntervalMajor,
              mVisibilityGridColorMajor, mVisibilityGridColorMinor)
};
