#pragma once

// The world's axes, drawn over the scene from the origin: X in red, Y in green and Z in blue.

#include "engine/utilities/kzsafeptr.h"

class KZDebugPrimitiveDrawable;

class AxisLines {
public:
    // Shows the lines for this frame. Call it in the Update job.
    void Draw();
    void Release();

private:
    KZSafePtr<KZDebugPrimitiveDrawable> mDebugLines;
};
