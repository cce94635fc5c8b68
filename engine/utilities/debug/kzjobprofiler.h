#pragma once

// Shows what each job thread did during the last frame, and for how long.

#include "engine/fileio/kzserializable.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/kzcriticalsection.h"

#include <span>

class KZJobProfiler : public KZTypedClass {
public:
    // Sets or replaces the name of a job function.
    void RegisterJob(KZJobFunction function, const char* name);

    // The job queue calls this after each job, on the job's thread. The times are KZTimer ticks.
    void AddRun(u32 threadIndex, KZJobFunction function, i64 begin, i64 end);

    bool IsShown() const { return mIsShown; }
    // Showing the profiler also logs that frame's runs and the time spent in each function.
    void Show(bool isShown);

    // Clears the frame's runs. Call it once per frame from End Frame, while no other job is running.
    void EndFrame();

    struct Run {
        KZJobFunction mFunction;
        i64 mBegin;
        i64 mEnd;
    };
    struct alignas(64) ThreadRuns {
        KZArray<Run> mRuns;
    };

    std::span<const ThreadRuns> GetThreads() const { return mThreads; }

private:
    void LogRuns();

    bool mIsShown = false;
    bool mIsLogWanted = false;
    ThreadRuns mThreads[cMaxJobThreads];      // each written by its own thread
    KZCriticalSection mLock{"KZJobProfiler"}; // guards the names
    KZHashMap<KZJobFunction, KZString> mNames;

    KZ_CLASS(KZJobProfiler, KZTypedClass)
};

extern KZJobProfiler* gpJobProfiler;
