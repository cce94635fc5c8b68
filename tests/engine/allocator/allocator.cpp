#include "engine/allocator/kzcontainers.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <cstring>
#include <thread>

namespace {

using testing::HasSubstr;

constexpr u32 cAudio = static_cast<u32>(KZAllocationCategory::Audio);
constexpr u32 cCamera = static_cast<u32>(KZAllocationCategory::Camera);

void* Allocate(std::size_t size, u32 flags) {
    return gpAllocTopLevel->Allocate(size, flags, __FILE__, __LINE__);
}
void Free(void* block, u32 flags) {
    gpAllocTopLevel->Free(block, flags, __FILE__, __LINE__);
}

// Its memory is allocated before main, and freed after the last Stop.
struct StaticObject {
    int* mpBlock = new int(7);
    ~StaticObject() { delete mpBlock; }
} sStaticObject;

int sEarlyReports = 0;
const bool sIsFirstStartDone = [] {
    gpAllocTopLevel->SetHooks(nullptr, nullptr, [](const char*) { ++sEarlyReports; });
    gpAllocTopLevel->Start();
    gpAllocTopLevel->Stop();
    return true;
}();

class Allocator : public testing::Test {
protected:
    void SetUp() override { gpAllocTopLevel->Start(); }
    void TearDown() override { gpAllocTopLevel->Stop(); }
};

TEST_F(Allocator, BlocksKeepTheirBytesAndCountersReturnWhenOtherThreadsFree) {
    constexpr u32 cThreadCount = 4;
    constexpr std::size_t cSizes[] = {0, 1, 16, 17, 300, 2048, 2049};
    constexpr std::size_t cLargeSize = 70000; // for a few only, because these take long
    const u64 bytes = gpAllocTopLevel->GetAllocatedBytes(cAudio);
    const u64 smallObjects = gpAllocTopLevel->GetSmallObjectCount();

    struct Block {
        u8* mpBytes;
        std::size_t mSize;
    };
    std::vector<Block> blocks[cThreadCount];
    for (int round = 0; round < 3; ++round) {
        std::vector<std::thread> threads;
        for (u32 thread = 0; thread < cThreadCount; ++thread) {
            threads.emplace_back([&, thread] {
                for (u32 i = 0; i < 4000; ++i) {
                    const std::size_t size = i % 100 ? cSizes[i % std::size(cSizes)] : cLargeSize;
                    u8* block = static_cast<u8*>(Allocate(size, cAudio));
                    ASSERT_EQ(reinterpret_cast<std::size_t>(block) % 16, 0u);
                    std::memset(block, static_cast<int>(thread + i), size);
                    blocks[thread].push_back({block, size});
                }
            });
        }
        for (std::thread& thread : threads)
            thread.join();
        EXPECT_GT(gpAllocTopLevel->GetAllocatedBytes(cAudio), bytes + 3 * cLargeSize * cThreadCount);

        threads.clear();
        for (u32 thread = 0; thread < cThreadCount; ++thread) {
            threads.emplace_back([&, thread] {
                const u32 owner = (thread + 1) % cThreadCount;
                for (u32 i = 0; i < blocks[owner].size(); ++i) {
                    const Block& block = blocks[owner][i];
                    const u8 mark = static_cast<u8>(owner + i);
                    if (block.mSize) {
                        ASSERT_TRUE(block.mpBytes[0] == mark && block.mpBytes[block.mSize - 1] == mark);
                    }
                    Free(block.mpBytes, cAudio);
                }
                blocks[owner].clear();
            });
        }
        for (std::thread& thread : threads)
            thread.join();
    }
    EXPECT_EQ(gpAllocTopLevel->GetAllocatedBytes(cAudio), bytes);
    EXPECT_EQ(gpAllocTopLevel->GetSmallObjectCount(), smallObjects);
}

TEST_F(Allocator, FullRegionGoesOnWithTheFallback) {
    if (cIsSanitized)
        GTEST_SKIP() << "there is no region";
    std::vector<void*> blocks;
    for (u32 i = 0; i < 190000; ++i) { // a little more than the region
        blocks.push_back(Allocate(2048, cAudio));
        ASSERT_NE(blocks.back(), nullptr);
    }
    for (void* block : blocks)
        Free(block, cAudio);
    EXPECT_EQ(gpAllocTopLevel->GetAllocatedBytes(cAudio), 0u);
}

TEST_F(Allocator, ServesAlignedAndZeroFilledBlocks) {
    struct alignas(64) Wide {
        KZ_MEMORY(Camera);
        char mBytes[100];
    };
    Wide* wide = new Wide;
    KZArray<Wide> array(3);
    EXPECT_EQ(reinterpret_cast<std::size_t>(wide) % 64, 0u);
    EXPECT_EQ(reinterpret_cast<std::size_t>(array.data()) % 64, 0u);
    EXPECT_GE(gpAllocTopLevel->GetAllocatedBytes(cCamera), sizeof(Wide));
    delete wide;
    // Graphics drivers ask for small alignments too. The address sanitizer reports a write outside the block.
    for (const std::size_t alignment : {1u, 2u, 4u})
        gpAllocTopLevel->FreeAligned(
            gpAllocTopLevel->AllocateAligned(3, alignment, cCamera, __FILE__, __LINE__), cCamera, __FILE__,
            __LINE__);
    EXPECT_EQ(gpAllocTopLevel->GetAllocatedBytes(cCamera), 0u);

    for (int round = 0; round < 2; ++round) {
        char* zeros = static_cast<char*>(Allocate(500, cAudio | cAllocateZeroFilled | 0x40000));
        EXPECT_EQ(std::count(zeros, zeros + 500, 0), 500);
        std::memset(zeros, 1, 500);
        Free(zeros, cAudio);
    }
}

TEST_F(Allocator, ReportsWhatGoesWrong) {
    EXPECT_GT(sEarlyReports, 0);
    if (!cIsSanitized) { // which ends the program instead
        EXPECT_THAT(ReportsOf([] { EXPECT_EQ(Allocate(std::size_t{1} << 60, cAudio), nullptr); }),
                    HasSubstr("Failed to allocate memory ( 1152921504606846976 bytes requested"));
    }

    void* block = Allocate(100, cCamera);
    EXPECT_THAT(ReportsOf([] { EXPECT_TRUE(gpAllocTopLevel->CheckForLeaks()); }),
                HasSubstr("Camera holds 1"));
    Free(block, cAudio); // the wrong category
    EXPECT_THAT(ReportsOf([] { EXPECT_EQ(gpAllocTopLevel->GetAllocatedBytes(cAudio), 0u); }),
                HasSubstr("We just tried to free more memory then we allocated by 1"));
    EXPECT_EQ(ReportsOf([] { EXPECT_EQ(gpAllocTopLevel->GetAllocatedBytes(cAudio), 0u); }), "");
    Free(Allocate(100, 0), cCamera); // the opposite mistake, so that the counters are right again
    EXPECT_FALSE(gpAllocTopLevel->CheckForLeaks());
}

} // namespace
