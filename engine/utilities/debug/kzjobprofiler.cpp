#include "engine/utilities/debug/kzjobprofiler.h"

#include "engine/threads/kztimer.h"
#include "engine/utilities/debug/kzlog.h"

KZJobProfiler* gpJobProfiler = nullptr;

KZJobProfiler::KZJobProfiler() : mRuns(KZJobQueue::GetNumJobThreads()) {}

void KZJobProfiler::RegisterJob(KZJobFunction function, const char* name) {
    KZScopedLock lock(mLock);
    mNames[reinterpret_cast<void*>(function)] = name;
}

void KZJobProfiler::AddRun(u32 threadIndex, KZJobFunction function, i64 begin, i64 end) {
    mRuns[threadIndex].push_back({function, begin, end});
}

void KZJobProfiler::Draw() {
    for (KZArray<Run>& runs : mRuns)
        runs.clear();
}
