#pragma once

// Leaves a readable text file when the program dies: what happened and where, the registers, the call stack.
// None of it allocates or waits for a lock of the engine, since the fault may have come while one was held.

#include "engine/utilities/kzstring.h"

class KZCrashHandler {
public:
    // Handles signals and exceptions that nobody catches, from now on. The dump goes into the working folder.
    static void Install(const KZString& dumpName, i32 dumpSize, u32 flag);

    // The dump says which build it is of.
    static void SetBuild(const KZString& build);

    // Threads call this first, so that a fault by their overflowing stack is handled too.
    static void PrepareThread();

    // 0 gives the short dump; all others add the memory map.
    static void SetMinidumpType(i32 dumpSize);
    static void SetDumpFolder(const KZString& name, u32 flag);

    // Ends the program as a fault does, for this reason.
    [[noreturn]] static void Crash(const char* reason);
};
