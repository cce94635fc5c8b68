#pragma once

// Leaves a readable text file when the program dies: what happened and where, the registers and the call
// stack.

#include "engine/utilities/kzcriticalsection.h"
#include "engine/utilities/kzstring.h"

class KZCrashHandler {
public:
    // Handles signals and exceptions that nobody catches, from now on. The dump goes into the working folder.
    static void Install(const KZString& dumpName, i32 dumpSize, u32 flag);

    // 0 gives the short dump; all others add the memory map.
    static void SetMinidumpType(i32 dumpSize);
    static void SetDumpFolder(const KZString& name, u32 flag);

    // Ends the program as a fault does, with this text as the reason.
    [[noreturn]] static void Crash(const char* reason);
};

// Return addresses, innermost first.
class KZCallStack {
public:
    void Capture();
    // One line a frame: module, offset and function.
    void Write(int file);

private:
    static constexpr u32 cMostFrames = 64;

    KZCriticalSection mLock{"KZCallStack"};
    void* mFrames[cMostFrames] = {};
    u32 mCount = 0;
};
