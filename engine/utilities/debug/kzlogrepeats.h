#pragma once

// Recognises log lines that differ only in their numbers, so that a fault which occurs thousands of times a second
// does not fill the disk. Of each kind, the first lines in every period pass, and the others are only counted. The log
// uses this with its lock held.

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/debug/kzlog.h"

#include <string_view>

class KZLogRepeats {
public:
    static constexpr u32 cMostAlike = 100;
    static constexpr f64 cPeriod = 10.0; // in seconds

    // Returns true if the line passes.
    bool Pass(KZLogCategory category, KZLogLevel level, const char* text, f64 now);
    // Returns a line for each kind of which some were left out in a period that is over by now. At the end of the log,
    // all periods are over.
    KZArray<KZLogLine> TakeSummaries(f64 now, bool isEnd = false);

private:
    struct Kind {
        f64 mStart;
        u32 mCount = 0;
        KZLogLine mFirstLeftOut;
    };

    KZMap<u64, Kind> mKinds;
    f64 mNextLook = 0.0;
};
