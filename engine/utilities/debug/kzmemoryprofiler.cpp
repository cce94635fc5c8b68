#include "engine/utilities/debug/kzmemoryprofiler.h"

#include "engine/utilities/debug/kzlog.h"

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
                KZLogPrintf(KZLogCategory::Allocator, KZLogLevel::Info, "%-20s %12lu",
                            KZGetCategoryName(category), bytes);
        }
        KZLogPrintf(KZLogCategory::Allocator, KZLogLevel::Info, "%-20s %12lu", "Process", GetResidentBytes());
    }
    mIsShown = isShown;
}
