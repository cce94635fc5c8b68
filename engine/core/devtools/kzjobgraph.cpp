#include "engine/core/devtools/kzjobgraph.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/threads/kztimer.h"
#include "engine/utilities/debug/kzjobprofiler.h"

#include <algorithm>
#include <limits>

void KZDrawJobGraph(const KZJobProfiler& profiler) {
    constexpr f32 cTop = 0.95f;
    constexpr f32 cRowHeight = 0.04f;
    constexpr f64 cShortestFrame = 1.0 / 60;
    constexpr u32 cHashStep = 2654435761u; // gives functions at nearby addresses distinct colours
    KZDebugPrimitiveDrawable* drawable = gpGraphicsManager->GetDebugScreenDrawable();
    i64 begin = std::numeric_limits<i64>::max();
    i64 end = 0;
    for (const auto& thread : profiler.GetThreads()) {
        for (const auto& run : thread.mRuns) {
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
        for (const auto& run : profiler.GetThreads()[i].mRuns) {
            const u32 hash = static_cast<u32>(reinterpret_cast<u64>(run.mFunction) >> 4) * cHashStep;
            KZColor color = KZColor::FromARGB(hash | 0xFF404040);
            drawable->AddRect({getX(run.mBegin), top}, {getX(run.mEnd), top - cRowHeight * 0.8f}, color);
        }
    }
    drawable->EndQuads();
    drawable->AddScreenText({-0.95f, cTop - cMaxJobThreads * cRowHeight}, cRowHeight,
                            KZFormat("%.1f", duration * 1000.0), KZColor::cWhite);
}
