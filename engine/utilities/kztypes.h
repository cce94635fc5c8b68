#pragma once

// What every file of the engine may count on: the number types and the assertions.
//
// An assertion reports and goes on; the code behind it must be sound also when the check has failed:
//     if (!KZ_ASSERT(stream, "pStream must be set to a valid stream!"))
//         return false;

#include "host/types.h"

// Whether a sanitizer watches the program. It must see every block of memory, and reports faults itself.
#ifdef KZ_SANITIZER
constexpr bool cIsSanitized = true;
#else
constexpr bool cIsSanitized = false;
#endif

// Formats the text and hands it to the assertion handler; true asks the caller to break into the debugger.
// Counter and flag belong to the place that asserts.
bool KZAssertMessage(const char* sourceFile, u32 line, u32* hitCounter, bool* ignoreFlag, const char* format,
                     ...) __attribute__((format(printf, 5, 6)));

// The observer is told of every failed assertion, on the thread where it failed. Tests use it to fail.
using KZAssertObserver = void (*)(const char* text, const char* sourceFile, u32 line);
void KZSetAssertObserver(KZAssertObserver observer);

// Reports a failure at this place. Its value is false.
#define KZ_FAIL(...)                                                                    \
    ([&]() -> bool {                                                                    \
        static u32 hitCounter = 0;                                                      \
        static bool ignoreFlag = false;                                                 \
        if (KZAssertMessage(__FILE__, __LINE__, &hitCounter, &ignoreFlag, __VA_ARGS__)) \
            __builtin_trap();                                                           \
        return false;                                                                   \
    }())

// Reports a failure unless the condition holds. Its value is whether it holds.
#define KZ_ASSERT(condition, ...) (static_cast<bool>(condition) || KZ_FAIL(__VA_ARGS__))
