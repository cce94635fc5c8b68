/*
 * Crashes a child process in five ways and checks the signal that ends it, the reason it prints
 * and the dump it leaves. EXPECT_EXIT runs the handler's installation and the fault in the child,
 * while the parent reads the dump afterwards.
 */
#include "engine/utilities/debug/kzcrashhandler.h"

#include "tests/files.h"

#include <gmock/gmock.h>

#include <csignal>
#include <stdexcept>
#include <thread>

#ifndef KZ_SANITIZER // sanitizers report faults themselves

namespace {

using testing::AnyOf;
using testing::HasSubstr;
using testing::KilledBySignal;

// Static memory that never came from malloc, so free aborts on it.
char sGarbage[64];

struct Tower {
    // Without inlining the function keeps a frame of its own, which the call stack in the dump can
    // name.
    [[gnu::noinline]] static int Aim(volatile int* target) { return *target + 1; }
    [[gnu::noinline]] static int Circle(int depth) {
        volatile char room[4096];
        room[0] = static_cast<char>(depth);
        // Depth starts at 0 and only grows, so the recursion ends when the stack runs out. Reading
        // room after the call keeps each frame of over 4096 bytes alive.
        return depth < 0 ? 0 : Circle(depth + 1) + room[0];
    }
};

TEST(CrashHandler, LeavesADumpWithACallStack) {
    const struct {
        void (*mpFault)();
        int mSignal;
        const char* mReason;
        const char* mFunction;
    } cases[] = {
        {[] { Tower::Aim(nullptr); }, SIGSEGV, "SIGSEGV: Segmentation fault\nAddress (nil)",
         "Tower::Aim(int volatile*)"},
        {[] { std::thread([] { throw std::runtime_error("no such tower"); }).join(); }, SIGABRT,
         "SIGABRT: no such tower", "__cxa_throw"},
        {[] { KZNew(std::size_t{1} << 60, 0, "", 0); }, SIGABRT, "SIGABRT: Out of memory",
         "KZNew(unsigned long"},
        {[] {
             std::thread([] {
                 // Has to run on the new thread itself, before the overflow leaves no stack to
                 // work with.
                 KZCrashHandler::PrepareThread();
                 Tower::Circle(0);
             }).join();
         },
         SIGSEGV, "SIGSEGV", "Tower::Circle(int)"},
        {[] { // inside the C library's heap, which may hold its locks
             void (*volatile release)(void*) = std::free;
             release(sGarbage);
         },
         SIGABRT, "SIGABRT", "main"},
    };
    const TemporaryFolder folder;
    const std::string dump = folder / "crash.dmp";
    KZCrashHandler::SetBuild("42 test");
    for (const auto& test : cases) {
        const auto crash = [&] {
            KZCrashHandler::Install(dump.c_str(), 2, 1);
            test.mpFault();
        };
        EXPECT_EXIT(crash(), KilledBySignal(test.mSignal), HasSubstr(test.mReason));
        const std::string text = ReadFile(dump);
        for (const char* part :
             {"Build 42 test\n", test.mReason, "\nrip 0", "test_engine_utilities+0x", "[stack]"})
            EXPECT_THAT(text, HasSubstr(part));
        // A build without libbacktrace cannot give names, so its notice in the dump is accepted
        // instead.
        for (const char* name : {test.mFunction, "crash.cpp:"})
            EXPECT_THAT(text, AnyOf(HasSubstr(name), HasSubstr("built without libbacktrace")));
        // Otherwise the next case could pass on the dump of this one.
        std::filesystem::remove(dump);
    }
}

} // namespace

#endif
