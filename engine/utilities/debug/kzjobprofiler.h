#pragma once

// Shows what each job thread did during the last frame, and for how long.

#include "engine/fileio/kzserializable.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/kzcriticalsection.h"

class KZJobProfiler : public KZTypedClass {
public:
    KZJobProfiler();

    // Names a job function. A known one only gets the new name.
    void RegisterJob(KZJobFunction function, const char* name);

    // From the job queue after each job, on its thread; times as KZTimer counts.
    void AddRun(u32 threadIndex, KZJobFunction function, i64 begin, i64 end);

    // Once a frame from End Frame: shows the frame's runs while the player has them shown, and forgets them.
    void Draw();

private:
    struct Run {
        KZJobFunction mFunction;
        i64 mBegin;
        i64 mEnd;
    };

    KZCriticalSection mLock{"KZJobProfiler"}; // of the names
    KZHashMap<void*, KZString> mNames;
    KZArray<KZArray<Run>> mRuns; // by thread; each thread writes its own

    KZ_CLASS(KZJobProfiler, KZTypedClass)
};

extern KZJobProfiler* gpJobProfiler;
