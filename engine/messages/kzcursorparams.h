#pragma once

// How the mouse cursor is shown and where it may move. The device manager keeps a stack of these and applies
// the top one.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzrect.h"

struct KZCursorParams : KZSerializable {
    bool mCaptureMouse = false; // the window captures the mouse
    bool mClipToCustomBounds = false;
    bool mClipToWindowBounds = false; // takes priority over the custom bounds
    KZRectInt mCustomClipRect;        // in screen coordinates
    bool mShow = true;

    KZ_RECORD(KZCursorParams, KZSerializable, 0, 0xDA2E8020, mCaptureMouse, mClipToCustomBounds,
              mClipToWindowBounds, mCustomClipRect, mShow)
};
