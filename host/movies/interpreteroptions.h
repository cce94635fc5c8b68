#pragma once

// Only the interpreter's own source includes this, before anything else.

#define DUK_COMPILING_DUKTAPE
#include <duk_config.h>

#include <stdexcept>

#define DUK_USE_CPP_EXCEPTIONS
#define DUK_USE_FASTINT
#define DUK_USE_INTERRUPT_COUNTER
#define DUK_USE_EXEC_TIMEOUT_CHECK(machine) ((machine) && MoviesScriptIsOverdue(machine))
#define DUK_USE_NATIVE_STACK_CHECK() MoviesNativeCodeIsOverdue()
#undef DUK_MEMCMP
#define DUK_MEMCMP MoviesCompare

// The interpreter calls this periodically while a script runs. Returning true aborts the script.
extern "C" int MoviesScriptIsOverdue(void* machine);

// The interpreter's own functions, such as forEach and join, may loop for hours on a short script. They call this for each
// property that they look up and for each step back in a regular expression. Returning true aborts the script.
extern "C" int MoviesNativeCodeIsOverdue();

// Compares bytes like memcmp. Searching text takes most of its time here, so this aborts a script too.
extern "C" int MoviesCompare(const void* first, const void* second, size_t size);
