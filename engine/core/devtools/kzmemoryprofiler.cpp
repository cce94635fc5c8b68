#include "engine/core/devtools/kzmemoryprofiler.h"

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
                KZLogPrintf(KZLogCategory::Allocator, KZLogLevel::Info, "%-20s %2u %12lu",
                            KZGetCategoryName(category), category, bytes);
        }
        KZLogPrintf(KZLogCategory::Allocator, KZLogLevel::Info, "%-23s %12lu", "Process", GetResidentBytes());
    }
    mIsShown = isShown;
}

void KZMemoryProfiler::Draw() {
    constexpr f32 cTop = 0.8f;
    constexpr f32 cRowHeight = 1.7f / (cAllocationCategoryCount + 1);
    constexpr f32 cTextHeight = cRowHeight * 0.7f;
    constexpr f32 cTextLeft = 0.2f;
    constexpr f32 cBarLeft = 0.55f;
    constexpr f32 cBarWidth = 0.4f;
    KZDebugPrimitiveDrawable* drawable = gpGraphicsManager->GetDebugScreenDrawable();
    if (!mIsShown || !drawable)
        return;
    const u64 processBytes = std::max<u64>(GetResidentBytes(), 1);
    f32 top = cTop;
    const auto addRow = [&](u64 bytes, const KZString& text, const KZColor& color) {
        const f32 width = cBarWidth * static_cast<f32>(bytes) / static_cast<f32>(processBytes);
        drawable->BeginQuads(cScreenSpace, cFillSolid);
        drawable->AddRect({cBarLeft, top}, {cBarLeft + width, top - cTextHeight}, color);
        drawable->EndQuads();
        drawable->AddScreenText({cTextLeft, top}, cTextHeight, text, KZColor::cWhite);
        top -= cRowHeight;
    };
    for (u32 category = 0; category < cAllocationCategoryCount; ++category)
        if (const u64 bytes = gpAllocTopLevel->GetAllocatedBytes(category))
            addRow(bytes, KZFormat("%2u/%lu", category, bytes), {0.18f, 0.71f, 0.65f, 0.8f});
    addRow(processBytes, KZFormat("   %lu", processBytes), {0.95f, 0.64f, 0.24f, 0.8f});
}
