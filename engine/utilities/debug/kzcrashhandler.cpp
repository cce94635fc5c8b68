/*
 * Turns fatal signals and uncaught exceptions into a text report, written to the dump file and to
 * standard error. Install fills the static buffers and opens the symbol state beforehand, so that
 * OnFault only has to read them. OnTerminate and Crash store a reason and abort, so they reach the
 * same handler through SIGABRT. OnFault captures the stack, writes the report and raises the
 * signal again with its default action.
 */
#include "engine/utilities/debug/kzcrashhandler.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <sys/mman.h>
#include <ucontext.h>
#include <unistd.h>
#include <unwind.h>

#ifdef KZ_HAS_BACKTRACE
#include <backtrace.h>
#define HAVE_DECL_BASENAME 1 // the header's own declaration conflicts with the C library's
#include <libiberty/demangle.h>
#endif

namespace {

// This is enough time to read the symbols of a large program. If the handler hangs for longer, the program is
// ended.
constexpr u32 cMostSeconds = 30;
constexpr std::size_t cSignalStackSize = 512 * 1024;
constexpr int cFaults[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP};

// Return addresses, innermost first.
class KZCallStack {
public:
    void Capture();
    // Writes one line for each frame, with the module, offset, functions, source files and lines. It starts
    // at `fromAddress` if that is on the stack.
    void Write(int file, u64 fromAddress) const;

private:
    // The array has a fixed size so that capturing needs no allocation. A deeper stack loses its
    // outermost frames.
    static constexpr u32 cMostFrames = 128;

    u64 mFrames[cMostFrames];
    u32 mCount = 0;
};

// Both texts are converted ahead of time, so the handler need not touch a KZString. Text that does
// not fit is cut.
char sDumpName[512];
char sBuild[256];
std::atomic<i32> sMinidumpType = 0;
// Stays null for a signal that did not come through Crash. The report then shows the signal's own
// description.
std::atomic<const char*> sReason = nullptr;
std::atomic<bool> sHasFault = false;
// Static, as it takes more than 1024 bytes (128 addresses of 8 bytes). Only the first thread that
// faults gets as far as using it.
KZCallStack sCallStack;

void Print(int file, const char* format, ...) __attribute__((format(printf, 2, 3)));
void Print(int file, const char* format, ...) {
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    // vsnprintf returns the length before cutting. For a text of 2000 characters it returns 2000,
    // but only 1023 were stored, so the length is capped.
    if (write(file, text, std::min<std::size_t>(static_cast<std::size_t>(length), sizeof text - 1)) < 0)
        return; // there is nowhere left to report the error
}

// A stack for the handler, since the thread's own may be what overflowed.
class SignalStack {
public:
    SignalStack()
        : mpMemory(
              mmap(nullptr, cSignalStackSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)) {
        const stack_t stack = {.ss_sp = mpMemory, .ss_flags = 0, .ss_size = cSignalStackSize};
        if (mpMemory != MAP_FAILED)
            sigaltstack(&stack, nullptr);
    }
    // The alternate stack is disabled before its memory goes away, or a later signal on this
    // thread would run on unmapped pages.
    ~SignalStack() {
        const stack_t none = {.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
        sigaltstack(&none, nullptr);
        munmap(mpMemory, cSignalStackSize);
    }

private:
    void* mpMemory;
};

// These are the registers saved at the moment of the fault, not those of the running handler.
void WriteRegisters(int file, const greg_t* registers) {
    constexpr struct {
        const char* mName;
        int mIndex;
    } cRegisters[] = {{"rip", REG_RIP}, {"rsp", REG_RSP}, {"rbp", REG_RBP}, {"rax", REG_RAX},
                      {"rbx", REG_RBX}, {"rcx", REG_RCX}, {"rdx", REG_RDX}, {"rsi", REG_RSI},
                      {"rdi", REG_RDI}, {"r8", REG_R8},   {"r9", REG_R9},   {"r10", REG_R10},
                      {"r11", REG_R11}, {"r12", REG_R12}, {"r13", REG_R13}, {"r14", REG_R14},
                      {"r15", REG_R15}, {"efl", REG_EFL}};
    Print(file, "\nRegisters\n");
    for (const auto& entry : cRegisters)
        Print(file, "%-3s %016llx\n", entry.mName, static_cast<unsigned long long>(registers[entry.mIndex]));
}

void WriteMemoryMap(int file) {
    Print(file, "\nMemory map\n");
    const int map = open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    char text[4096];
    // The kernel makes this text while it is read, so it is copied in pieces until read gives 0 or
    // an error. If open failed, read fails on -1 and the loop ends at once.
    for (ssize_t length; (length = read(map, text, sizeof text)) > 0;) {
        if (write(file, text, static_cast<std::size_t>(length)) < 0)
            break;
    }
    close(map);
}

#ifdef KZ_HAS_BACKTRACE

constexpr const char* cCallStackTitle = "Call stack";
backtrace_state* sSymbols = nullptr;

// A failed lookup must not stop the report. The frame then has just its module and offset.
void IgnoreError(void*, const char*, int) {}

void OpenSymbols() {
    sSymbols = backtrace_create_state(nullptr, true, IgnoreError, nullptr);
}

// Demangles without allocating.
void PrintSymbol(int file, const char* symbol) {
    struct Text {
        char mBuffer[768];
        std::size_t mLength = 0;
    } text;
    // The demangler delivers the name in pieces. What does not fit is cut: with 760 of the 768
    // bytes used, a piece of 20 adds 8.
    const auto append = [](const char* piece, std::size_t length, void* data) {
        Text* out = static_cast<Text*>(data);
        length = std::min(length, sizeof out->mBuffer - out->mLength);
        std::memcpy(out->mBuffer + out->mLength, piece, length);
        out->mLength += length;
    };
    // This fails for a name that is not mangled, such as that of a C function, which is then
    // printed as it is.
    if (cplus_demangle_v3_callback(symbol, DMGL_PARAMS | DMGL_ANSI, append, &text))
        Print(file, "  %.*s", static_cast<int>(text.mLength), text.mBuffer);
    else
        Print(file, "  %s", symbol);
}

void WriteFunctions(int file, u64 address) {
    // The compiler may have inlined several functions at this address. They are reported innermost first. The
    // last one is in the symbol table, which has its full name.
    struct Line {
        int mFile;
        const char* mFunction = nullptr;
        const char* mSourceFile = nullptr;
        int mNumber = 0;

        void Write(const char* function) const {
            if (function)
                PrintSymbol(mFile, function);
            if (mSourceFile)
                Print(mFile, " (%s:%d)", mSourceFile, mNumber);
        }
    } last{file};
    // Each call prints the entry before it and holds back the new one. On the first call the held
    // entry is empty and prints nothing. If f is inlined into g, the calls bring f and then g: the
    // second call prints f, and writeLast prints g.
    const auto addLine = [](void* data, uintptr_t, const char* sourceFile, int number, const char* function) {
        Line* line = static_cast<Line*>(data);
        line->Write(line->mFunction);
        *line = {line->mFile, function, sourceFile, number};
        // Zero asks for the next enclosing function.
        return 0;
    };
    // Joins the name from the symbol table with the source line still held in `last`, so it has to
    // run after the lookup that fills it.
    const auto writeLast = [](void* data, uintptr_t, const char* symbol, uintptr_t, uintptr_t) {
        const Line* line = static_cast<Line*>(data);
        line->Write(symbol ? symbol : line->mFunction);
    };
    backtrace_pcinfo(sSymbols, address, addLine, IgnoreError, &last);
    backtrace_syminfo(sSymbols, address, writeLast, IgnoreError, &last);
}

#else

constexpr const char* cCallStackTitle =
    "Call stack (built without libbacktrace; \"addr2line -Cfie MODULE OFFSET\" names the functions)";

void OpenSymbols() {}
void WriteFunctions(int, u64) {}

#endif

void WriteFrame(int file, u64 address) {
    dl_find_object object;
    // This lookup may be used in a signal handler and takes no loader lock.
    if (_dl_find_object(reinterpret_cast<void*>(address), &object) == 0) {
        // The main program has an empty name in the link map, so its invocation name is printed
        // instead.
        const char* module = object.dlfo_link_map->l_name;
        // Without the load address, the offset is the same in every run. Address 0x7f0000001234 in
        // a module loaded at 0x7f0000000000 gives +0x1234.
        Print(file, "%s+0x%llx", *module ? module : program_invocation_name,
              static_cast<unsigned long long>(address - object.dlfo_link_map->l_addr));
    } else {
        Print(file, "0x%llx", static_cast<unsigned long long>(address));
    }
    WriteFunctions(file, address);
    Print(file, "\n");
}

void KZCallStack::Capture() {
    mCount = 0;
    const auto add = [](_Unwind_Context* context, void* data) {
        KZCallStack* stack = static_cast<KZCallStack*>(data);
        int isAtFault = 0; // Other frames hold the address after their call.
        const u64 next = _Unwind_GetIPInfo(context, &isAtFault);
        // One byte less lies inside the call, so the lookup finds the line of the call and not the
        // code after it. A return address of 0x1005 is stored as 0x1004, while a faulting address
        // is kept unchanged.
        if (next != 0 || isAtFault) // the unwinder's end marker
            stack->mFrames[stack->mCount++] = isAtFault ? next : next - 1;
        // Ends the walk once the 128th frame is stored, so mCount cannot pass the end of the
        // array.
        return stack->mCount == cMostFrames ? _URC_END_OF_STACK : _URC_NO_REASON;
    };
    _Unwind_Backtrace(add, this);
}

// The stack is captured inside the handler, so the first frames are the handler's own. Starting at
// the faulting address skips them. If it is not found, the whole stack is written rather than
// nothing.
void KZCallStack::Write(int file, u64 fromAddress) const {
    const u64* end = mFrames + mCount;
    const u64* first = std::find(mFrames, end, fromAddress);
    for (const u64* frame = first == end ? mFrames : first; frame != end; ++frame)
        WriteFrame(file, *frame);
}

// Runs with all fault signals blocked, so that a fault inside the handler ends the program at once.
void OnFault(int signal, siginfo_t* info, void* context) {
    alarm(cMostSeconds);
    if (sHasFault.exchange(true)) {
        for (;;)
            pause(); // another thread crashed first and will end the program
    }
    // Standard error may be a pipe that nobody reads any more. Its write then fails instead of
    // ending the program with the wrong signal.
    std::signal(SIGPIPE, SIG_IGN);

    const greg_t* registers = static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
    const char* reason = sReason;
    sCallStack.Capture();
    // If this fails, the descriptor is -1 and the writes to it do nothing, while standard error
    // still gets its report.
    const int dump = open(sDumpName, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
    for (int file : {dump, STDERR_FILENO}) {
        Print(file, "Build %s\nSIG%s: %s\n", sBuild, sigabbrev_np(signal),
              reason ? reason : sigdescr_np(signal));
        // An abort is raised by the program itself and has no faulting address.
        if (signal != SIGABRT)
            Print(file, "Address %p\n", info->si_addr);
        if (file == dump)
            WriteRegisters(file, registers);
        Print(file, "\n%s\n", cCallStackTitle);
        sCallStack.Write(file, static_cast<u64>(registers[REG_RIP]));
        if (file == dump && sMinidumpType != 0)
            WriteMemoryMap(dump);
    }
    close(dump);
    // Without the default action, the raised signal would enter this handler again. With it, the
    // program ends with the status of the original signal.
    std::signal(signal, SIG_DFL);
    raise(signal); // takes effect when this returns
}

[[noreturn]] void OnTerminate() {
    // Terminate can also be called without an exception, for example when a joinable std::thread
    // is destroyed.
    if (!std::current_exception())
        KZCrashHandler::Crash("std::terminate");
    // Throwing the current exception again is the way to get at its type. Crash does not return
    // from the catch block, so the text of what() stays alive while the handler prints it.
    try {
        throw;
    } catch (const std::exception& exception) {
        KZCrashHandler::Crash(exception.what());
    } catch (...) {
        KZCrashHandler::Crash("An exception of an unknown type");
    }
}

} // namespace

// What the handler reads is set up before the signals are bound to it. When cIsSanitized is set,
// the signals are left alone, but the terminate handler is still in place.
void KZCrashHandler::Install(const KZString& dumpName, i32 dumpSize, u32 flag) {
    SetDumpFolder(dumpName, flag);
    SetMinidumpType(dumpSize);
    OpenSymbols();
    PrepareThread();
    std::set_terminate(OnTerminate);
    if (cIsSanitized)
        return;
    struct sigaction action = {};
    action.sa_sigaction = OnFault;
    // SA_ONSTACK has an effect only on threads that have called PrepareThread. Others run the
    // handler on their normal stack.
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (int fault : cFaults)
        sigaddset(&action.sa_mask, fault);
    for (int fault : cFaults)
        sigaction(fault, &action, nullptr);
}

void KZCrashHandler::PrepareThread() {
    // Built on the first call in each thread and destroyed when that thread ends. Further calls do
    // nothing.
    thread_local const SignalStack stack;
}

void KZCrashHandler::SetMinidumpType(i32 dumpSize) {
    constexpr i32 cTypes[] = {0, 0x40, 0x41};
    // OnFault only tests this for zero. A size of 0 gives 0, while 1, 2 and values out of range,
    // such as -1 or 3, give something else and so the memory map.
    sMinidumpType = dumpSize >= 0 && dumpSize < 3 ? cTypes[dumpSize] : 2;
}

// The file is opened only at the crash, so a relative name refers to the working directory of that
// moment.
void KZCrashHandler::SetDumpFolder(const KZString& name, u32 /*flag*/) {
    std::snprintf(sDumpName, sizeof sDumpName, "%s", name.GetUtf8Ptr());
}

void KZCrashHandler::SetBuild(const KZString& build) {
    std::snprintf(sBuild, sizeof sBuild, "%s", build.GetUtf8Ptr());
}

// Keeps the pointer and not the text, so the reason has to stay valid until the handler has
// printed it.
void KZCrashHandler::Crash(const char* reason) {
    sReason = reason;
    std::abort();
}
