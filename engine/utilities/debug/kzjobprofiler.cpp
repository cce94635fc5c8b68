#include "engine/utilities/debug/kzjobprofiler.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/threads/kztimer.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>
#include <limits>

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

void KZJobProfiler::Draw() {
    if (mIsShown)
        DrawRuns();
    if (mIsLogWanted)
        LogRuns();
    mIsLogWanted = false;
    for (ThreadRuns& thread : mThreads)
        thread.mRuns.clear();
}

void KZJobProfiler::DrawRuns() {
    constexpr f32 cTop = 0.95f;
    constexpr f32 cRowHeight = 0.04f;
    constexpr f64 cShortestFrame = 1.0 / 60;
    constexpr u32 cHashStep = 2654435761u; // spreads neighbouring functions over all colours
    KZDebugPrimitiveDrawable* drawable = gpGraphicsManager->GetDebugScreenDrawable();
    i64 begin = std::numeric_limits<i64>::max();
    i64 end = 0;
    for (const ThreadRuns& thread : mThreads) {
        for (const Run& run : thread.mRuns) {
            begin = std::min(begin, run.mBegin);
            end = std::max(end, run.mEnd);
        }
    }
    if (!drawable || end == 0)
        return;
    const f64 duration =
        std::max(static_cast<f64>(end - begin) * KZTimer::GetSecondsPerTick(), cShortestFrame);
    const auto getX = [&](i64 time) {
        return static_cast<f32>(static_cast<f64>(time - begin) * KZTimer::GetSecondsPerTick() / duration) *
                   1.9f -
               0.95f;
    };
    drawable->BeginQuads(cScreenSpace, cFillSolid);
    for (u32 i = 0; i < cMaxJobThreads; ++i) {
        const f32 top = cTop - static_cast<f32>(i) * cRowHeight;
        for (const Run& run : mThreads[i].mRuns) {
            const u32 hash = static_cast<u32>(reinterpret_cast<u64>(run.mFunction) >> 4) * cHashStep;
            KZColor color = KZColor::FromARGB(hash | 0xFF404040);
            drawable->AddRect({getX(run.mBegin), top}, {getX(run.mEnd), top - cRowHeight * 0.8f}, color);
        }
    }
    drawable->EndQuads();
    drawable->AddScreenText({-0.95f, cTop - cMaxJobThreads * cRowHeight}, cRowHeight,
                            KZFormat("%.1f", duration * 1000.0), KZColor::cWhite);
}

void KZJobProfiler::LogRuns() {
    struct Total {
        u32 mNumRuns = 0;
        i64 mTicks = 0;
    };
    KZHashMap<KZJobFunction, Total> totals;
    for (const ThreadRuns& thread : mThreads) {
        for (const Run& run : thread.mRuns) {
            Total& total = totals[run.mFunction];
            ++total.mNumRuns;
            total.mTicks += run.mEnd - run.mBegin;
        }
    }
    KZScopedLock lock(mLock);
    for (const auto& [function, total] : totals) {
        const auto name = mNames.find(function);
        KZLogPrintf(KZLogCategory::Jobs, KZLogLevel::Info, "%s: %u runs, %.3f ms",
                    name == mNames.end() ? "unnamed job" : name->second.GetUtf8Ptr(), total.mNumRuns,
                    static_cast<f64>(total.mTicks) * KZTimer::GetSecondsPerTick() * 1000.0);
    }
}
