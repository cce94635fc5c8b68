/*
 * Reports allocated bytes per category beside the resident memory of the whole process. Show
 * writes the figures to the log once, when the display changes from hidden to shown. Draw reads
 * them anew on each call and draws a bar for each category in use, then one for the process.
 */
#include "engine/utilities/debug/kzmemoryprofiler.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>
#include <cstdio>

#include <unistd.h>

KZMemoryProfiler* gpMemoryProfiler = nullptr;

namespace {

u64 GetResidentBytes() {
    unsigned long pages = 0;
    if (std::FILE* file = std::fopen("/proc/self/statm", "r")) {
        // The second field is the number of resident pages, so the first is skipped. On failure
        // the result is 0.
        if (std::fscanf(file, "%*u %lu", &pages) != 1)
            pages = 0;
        std::fclose(file);
    }
    return pages * static_cast<u64>(sysconf(_SC_PAGESIZE));
}

} // namespace

void KZMemoryProfiler::Show(bool isShown) {
    if (isShown && !mIsShown) {
        for (u32 category = 0; category < cAllocationCategoryCount; ++category) {
            if (const u64 bytes = gpAllocTopLevel->GetAllocatedBytes(category))
                KZLogPrintf(KZLogCategory::Allocator, KZLogLevel::Info, "%-20s %12lu",
                            KZGetCategoryName(category), bytes);
        }
        KZLogPrintf(KZLogCategory::Allocator, KZLogLevel::Info, "%-20s %12lu", "Process", GetResidentBytes());
    }
    mIsShown = isShown;
}

void KZMemoryProfiler::Draw() {
    constexpr f32 cRowHeight = 0.045f;
    constexpr f32 cWidth = 0.7f;
    KZDebugPrimitiveDrawable* drawable = gpGraphicsManager->GetDebugScreenDrawable();
    if (!mIsShown || !drawable)
        return;
    const u64 processBytes = GetResidentBytes();
    f32 top = 0.5f;
    const auto addRow = [&](u64 bytes, const KZColor& color) {
        // The process is the full width: a category with half its bytes gets 0.35 and ends at x =
        // -0.25. The maximum prevents a division by zero when the process size could not be read.
        const f32 length =
            cWidth * static_cast<f32>(bytes) / static_cast<f32>(std::max<u64>(processBytes, 1));
        drawable->BeginQuads(cScreenSpace, cFillSolid);
        drawable->AddRect({-0.6f, top}, {-0.6f + length, top - cRowHeight * 0.7f}, color);
        drawable->EndQuads();
        drawable->AddScreenText({-0.95f, top}, cRowHeight * 0.7f, KZFormat("%lu", bytes), KZColor::cWhite);
        // Bars fill 0.7 of a row, which leaves a gap before the next.
        top -= cRowHeight;
    };
    for (u32 category = 0; category < cAllocationCategoryCount; ++category)
        if (const u64 bytes = gpAllocTopLevel->GetAllocatedBytes(category))
            addRow(bytes, {0.18f, 0.71f, 0.65f, 0.8f});
    addRow(processBytes, {0.95f, 0.64f, 0.24f, 0.8f});
}
