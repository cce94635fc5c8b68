/*
 * Reports failed assertions and decides whether to break into the debugger. KZAssertMessage
 * formats the text, and KZHandleAssert counts the hit, tells the observer, writes to the log and
 * may ask the user. The caller supplies the hit counter and ignore flag, which are accessed
 * atomically because several threads can fail the same assertion.
 */
#include "engine/utilities/kztypes.h"

#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "host/window/messagebox.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

namespace {

constexpr u32 cTextSize = 2048;

std::atomic<KZAssertObserver> sObserver = nullptr;
// Kept per thread, so an assertion raised while another is being handled is noticed without
// silencing other threads.
thread_local bool tIsHandling = false;

// Returns true if the user wants to break into the debugger. Sets the flag if the user chooses to ignore this
// assertion from now on.
bool AskUser(const char* text, const char* sourceFile, u32 line, u32 hits, bool* ignoreFlag) {
    char question[cTextSize + 512];
    std::snprintf(question, sizeof question,
                  "We have encountered an unexpected error ( %u time%s ):\n\n%s\n%s( %u )\n\n"
                  "Do you want to debug it? Cancel ignores it from now on.",
                  hits, hits == 1 ? "" : "s", text, sourceFile, line);
    switch (host::window::ShowMessageBox("Assertion", question, host::window::Buttons::YesNoCancel)) {
        case host::window::Answer::Yes:
            return true;
        case host::window::Answer::Cancel:
            std::atomic_ref(*ignoreFlag).store(true);
            return false;
        default:
            return false;
    }
}

bool KZHandleAssert(const char* text, const char* sourceFile, u32 line, u32* hitCounter, bool* ignoreFlag) {
    // An ignored assertion is not even counted or passed to the observer.
    if (std::atomic_ref(*ignoreFlag))
        return false;
    const u32 hits = ++std::atomic_ref(*hitCounter);
    // The local copy keeps the test and the call on the same observer if another thread changes it
    // in between.
    if (const KZAssertObserver observer = sObserver)
        observer(text, sourceFile, line);
    // Logging or asking again from here could recurse without end, so the text goes to stderr
    // instead.
    if (tIsHandling || KZLog::IsLogging()) {
        std::fprintf(stderr, "ASSERT: %s \n%s( %u )\n\n", text, sourceFile, line);
        return false;
    }
    tIsHandling = true;
    KZLogPrintf(KZLogCategory::General, KZLogLevel::Error, "ASSERT: %s \n%s( %u )\n\n", text, sourceFile,
                line);
    // Without the option, no question appears and the result is false.
    const bool wantsDebugger =
        gpCommandLineArgs->GetBool(KZOption::Assert) && AskUser(text, sourceFile, line, hits, ignoreFlag);
    tIsHandling = false;
    return wantsDebugger;
}

} // namespace

void KZSetAssertObserver(KZAssertObserver observer) {
    sObserver = observer;
}

bool KZAssertMessage(const char* sourceFile, u32 line, u32* hitCounter, bool* ignoreFlag, const char* format,
                     ...) {
    char text[cTextSize];
    va_list arguments;
    va_start(arguments, format);
    // Longer texts are cut to 2047 characters and a terminator.
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return KZHandleAssert(text, sourceFile, line, hitCounter, ignoreFlag);
}
