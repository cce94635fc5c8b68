#pragma once

// The number types and assertions that every engine file uses.
//
// A failed assertion is reported and execution continues, so the code after it must handle the failure:
//     if (!KZ_ASSERT(stream, "pStream must be set to a valid stream!"))
//         return false;

#include "host/types.h"

// This is true in sanitizer builds. A sanitizer must see every allocation, and it reports crashes itself.
#ifdef KZ_SANITIZER
constexpr bool cIsSanitized = true;
#else
constexpr bool cIsSanitized = false;
#endif

// Formats the text and passes it to the assertion handler. Returns true if the caller should break into the
// debugger. Each assertion has its own counter and flag.
bool KZAssertMessage(const char* sourceFile, u32 line, u32* hitCounter, bool* ignoreFlag, const char* format,
                     ...) __attribute__((format(printf, 5, 6)));

// The observer is told of every failed assertion, on the thread where it failed. Tests use it to fail.
using KZAssertObserver = void (*)(const char* text, const char* sourceFile, u32 line);
void KZSetAssertObserver(KZAssertObserver observer);

// Reports a failure here and evaluates to false.
#define KZ_FAIL(...)                                                                    \
    ([&]() -> bool {                                                                    \
        static u32 hitCounter = 0;                                                      \
        static bool ignoreFlag = false;                                                 \
        if (KZAssertMessage(__FILE__, __LINE__, &hitCounter, &ignoreFlag, __VA_ARGS__)) \
            __builtin_trap();                                                           \
        return false;                                                                   \
    }())

// Reports a failure if the condition is false, and evaluates to the condition.
#define KZ_ASSERT(condition, ...) (static_cast<bool>(condition) || KZ_FAIL(__VA_ARGS__))
