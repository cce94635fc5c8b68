#pragma once

// Shows what each job thread did during the last frame, and for how long.

#include "engine/fileio/kzserializable.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/kzcriticalsection.h"

#include <span>

class KZJobProfiler : public KZTypedClass {
public:
    // Names a job function. A known one only gets the new name.
    void RegisterJob(KZJobFunction function, const char* name);

    // From the job queue after each job, on its thread; times as KZTimer counts.
    void AddRun(u32 threadIndex, KZJobFunction function, i64 begin, i64 end);

    bool IsShown() const { return mIsShown; }
    // Showing it also logs the runs and the time of each function in that frame.
    void Show(bool isShown);

    // Once a frame, from End Frame, where no job runs. It forgets the frame's runs.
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
