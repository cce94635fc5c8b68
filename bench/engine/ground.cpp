// What runs everywhere, thousands of times a frame: small blocks, safe pointers, log lines that nobody wants.

#include "bench/ratio.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzsafeptr.h"

#include <barrier>
#include <filesystem>
#include <memory>
#include <thread>

namespace {

constexpr int cThreadCount = 8;

void* AllocateBlock(std::size_t size) {
    return gpAllocTopLevel->Allocate(size, static_cast<u32>(KZAllocationCategory::Core), __FILE__, __LINE__);
}
void FreeBlock(void* block) {
    gpAllocTopLevel->Free(block, static_cast<u32>(KZAllocationCategory::Core), __FILE__, __LINE__);
}

template <class Code>
void RunOnThreads(Code&& code) {
    std::thread threads[cThreadCount];
    for (int i = 0; i < cThreadCount; ++i)
        threads[i] = std::thread([&code, i] { code(i); });
    for (std::thread& thread : threads)
        thread.join();
}

// Blocks of the sizes that game objects have, freed in another order.
template <auto AllocateFunction, auto FreeFunction>
void UseBlocks() {
    void* blocks[512];
    for (int round = 0; round < 2000; ++round) {
        for (std::size_t i = 0; i < 512; ++i)
            blocks[i] = AllocateFunction(16 + i * 37 % 480);
        for (std::size_t i = 0; i < 512; ++i)
            FreeFunction(blocks[i * 5 % 512]);
    }
}

// Every thread frees what its neighbour allocated.
template <auto AllocateFunction, auto FreeFunction>
void TradeBlocks() {
    constexpr std::size_t cBlockCount = 32768; // many, so that waiting for each other costs little
    static void* blocks[cThreadCount][cBlockCount];
    std::barrier barrier(cThreadCount);
    RunOnThreads([&](int thread) {
        for (int round = 0; round < 10; ++round) {
            for (std::size_t i = 0; i < cBlockCount; ++i)
                blocks[thread][i] = AllocateFunction(16 + i * 37 % 480);
            barrier.arrive_and_wait();
            for (void* block : blocks[(thread + 1) % cThreadCount])
                FreeFunction(block);
            barrier.arrive_and_wait();
        }
    });
}

struct Object : KZSafePtrType {};

} // namespace

int main() {
    gpAllocTopLevel->Start();
    bench::Ratio("small blocks, one thread, to malloc", 1, UseBlocks<std::malloc, std::free>,
                 UseBlocks<AllocateBlock, FreeBlock>);
    bench::Ratio("small blocks, eight threads, freed on others, to malloc", 0.5,
                 TradeBlocks<std::malloc, std::free>, TradeBlocks<AllocateBlock, FreeBlock>);

    // Each thread points at objects of its own and, now and then, at one that all share.
    constexpr int cAssignmentCount = 400000;
    const auto shared = std::make_shared<int>();
    bench::Ratio(
        "safe pointers, eight threads assign and clear, to std::weak_ptr", 2,
        [&] {
            RunOnThreads([&](int) {
                const std::weak_ptr<int> everybodys = shared;
                const auto object = std::make_shared<int>();
                const std::weak_ptr<int> own = object;
                std::weak_ptr<int> pointer;
                for (int i = 0; i < cAssignmentCount; ++i) {
                    pointer = i % 16 ? own : everybodys;
                    bench::Keep(pointer);
                    pointer.reset();
                }
            });
        },
        [&, everybodys = std::make_unique<Object>()] {
            RunOnThreads([&](int) {
                Object own;
                KZSafePtr<Object> pointer;
                for (int i = 0; i < cAssignmentCount; ++i) {
                    pointer = i % 16 ? &own : everybodys.get();
                    bench::Keep(pointer);
                    pointer = nullptr;
                }
            });
        });

    // An addition that other threads see takes a few nanoseconds.
    char folder[] = "/tmp/benchXXXXXX"; // for the log's file
    std::filesystem::current_path(mkdtemp(folder));
    KZLog::InitializeGlobalLog();
    std::atomic<int> sum = 0;
    bench::Ratio(
        "filtered log line, to an atomic addition", 1,
        [&] {
            for (int i = 0; i < 1000000; ++i)
                ++sum;
        },
        [] {
            for (int i = 0; i < 1000000; ++i)
                KZLogPrintf(KZLogCategory::Jobs, KZLogLevel::Verbose, "Job %d of %s", i, "a frame");
        });
    KZLog::ShutdownGlobalLog();
    std::filesystem::remove_all(folder);
}
