/*
 * Collects job runs in one list per thread, so that AddRun needs no lock, and discards them at
 * each EndFrame. Show only requests a log, which EndFrame writes before it clears the lists. The
 * lock covers just the names.
 */
#include "engine/utilities/debug/kzjobprofiler.h"

#include "engine/threads/kztimer.h"
#include "engine/utilities/debug/kzlog.h"

KZJobProfiler* gpJobProfiler = nullptr;

void KZJobProfiler::RegisterJob(KZJobFunction function, const char* name) {
    KZScopedLock lock(mLock);
    mNames[function] = name;
}

void KZJobProfiler::AddRun(u32 threadIndex, KZJobFunction function, i64 begin, i64 end) {
    mThreads[threadIndex].mRuns.push_back({function, begin, end});
}

void KZJobProfiler::Show(bool isShown) {
    mIsLogWanted = isShown && !mIsShown;
    mIsShown = isShown;
}

void KZJobProfiler::EndFrame() {
    if (mIsLogWanted)
        LogRuns();
    mIsLogWanted = false;
    for (ThreadRuns& thread : mThreads)
        thread.mRuns.clear();
}

void KZJobProfiler::LogRuns() {
    struct Total {
        u32 mNumRuns = 0;
        i64 mTicks = 0;
    };
    KZHashMap<KZJobFunction, Total> totals;
    for (const ThreadRuns& thread : mThreads) {
        for (const Run& run : thread.mRuns) {
            // The sum spans all threads, so it can exceed the frame's length: 4 ms on each of two
            // threads give 8 ms.
            Total& total = totals[run.mFunction];
            ++total.mNumRuns;
            total.mTicks += run.mEnd - run.mBegin;
        }
    }
    // This is held while logging, so a log listener must not wait for it.
    KZScopedLock lock(mLock);
    for (const auto& [function, total] : totals) {
        const auto name = mNames.find(function);
        KZLogPrintf(KZLogCategory::Jobs, KZLogLevel::Info, "%s: %u runs, %.3f ms",
                    name == mNames.end() ? "unnamed job" : name->second.GetUtf8Ptr(), total.mNumRuns,
                    static_cast<f64>(total.mTicks) * KZTimer::GetSecondsPerTick() * 1000.0);
    }
}
