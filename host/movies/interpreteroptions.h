#pragma once

// Only the interpreter's own source includes this, before anything else.

#define DUK_COMPILING_DUKTAPE
#include <duk_config.h>

#include <stdexcept>

#define DUK_USE_CPP_EXCEPTIONS
#define DUK_USE_FASTINT
#define DUK_USE_INTERRUPT_COUNTER
#define DUK_USE_EXEC_TIMEOUT_CHECK(machine) ((machine) && MoviesScriptIsOverdue(machine))

// The interpreter calls this periodically while a script runs. Returning true aborts the script.
extern "C" int MoviesScriptIsOverdue(void* machine);
