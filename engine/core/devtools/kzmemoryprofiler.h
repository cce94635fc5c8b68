#pragma once

#include "engine/fileio/kzserializable.h"

// Shows how much memory each category holds, and the process as a whole.
class KZMemoryProfiler : public KZTypedClass {
public:
    bool IsShown() const { return mIsShown; }
    // Showing the profiler also writes its table to the log.
    void Show(bool isShown);

    // Draws a bar with the number and size of each category in use, and one for the process. Call it once per
    // frame from End Frame.
    void Draw();

private:
    bool mIsShown = false;

    KZ_CLASS(KZMemoryProfiler, KZTypedClass)
};

extern KZMemoryProfiler* gpMemoryProfiler;
