#include "engine/utilities/debug/kzcrashhandler.h"

#include <cstdio>
#include <cstdlib>

void KZCrashHandler::Crash(const char* reason) {
    std::fprintf(stderr, "%s\n", reason);
    std::abort();
}
