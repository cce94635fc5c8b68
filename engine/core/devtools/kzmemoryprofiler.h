#pragma once

#include "engine/fileio/kzserializable.h"

// Shows how much memory each category holds, and the process as a whole.
class KZMemoryProfiler : public KZTypedClass {
public:
    bool IsShown() const { return mIsShown; }
    // Showing it also logs the table.
    void Show(bool isShown);

    // Once a frame, from End Frame: a bar for each category in use, with its number and bytes, and one for the process.
    void Draw();

private:
    bool mIsShown = false;

    KZ_CLASS(KZMemoryProfiler, KZTypedClass)
};

extern KZMemoryProfiler* gpMemoryProfiler;
