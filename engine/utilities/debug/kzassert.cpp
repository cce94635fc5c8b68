#include "engine/core/kztypes.h"

#include <cstdarg>
#include <cstdio>

bool KZAssertMessage(const char* sourceFile, u32 line, u32* hitCounter, bool* ignoreFlag, const char* format, ...) {
    if (*ignoreFlag)
        return false;
    ++*hitCounter;
    char text[2048];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    std::fprintf(stderr, "ASSERT: %s \n%s( %u )\n\n", text, sourceFile, line);
    return false;
}
