#pragma once

// Writes a readable text file when the program crashes, with the cause, the registers and the call stack. The
// handler neither allocates nor takes an engine lock, because the crash may have happened while one was held.

#include "engine/utilities/kzstring.h"

class KZCrashHandler {
public:
    // Installs the handlers for signals and uncaught exceptions. The dump is written to the working
    // directory.
    static void Install(const KZString& dumpName, i32 dumpSize, u32 flag);

    // Sets the build string that the dump includes.
    static void SetBuild(const KZString& build);

    // Each thread calls this first, so that an overflow of its stack can be handled too.
    static void PrepareThread();

    // A size of 0 gives a short dump. Any other size adds the memory map.
    static void SetMinidumpType(i32 dumpSize);
    static void SetDumpFolder(const KZString& name, u32 flag);

    // Ends the program like a crash, and records the reason in the dump.
    [[noreturn]] static void Crash(const char* reason);
};
