#pragma once

// How the mouse cursor shows and where it may go. The device manager keeps a stack of these; the top one
// holds.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzrect.h"

struct KZCursorParams : KZSerializable {
    bool mCaptureMouse = false; // to the window
    bool mClipToCustomBounds = false;
    bool mClipToWindowBounds = false; // wins over the custom bounds
    KZRectInt mCustomClipRect;        // on the screen
    bool mShow = true;

    KZ_RECORD(KZCursorParams, KZSerializable, 0, 0xDA2E8020, mCaptureMouse, mClipToCustomBounds,
              mClipToWindowBounds, mCustomClipRect, mShow)
};
