#pragma once

// Read before the interpreter's own source, and by nothing else.

#define DUK_COMPILING_DUKTAPE
#include <duk_config.h>

#include <stdexcept>

#define DUK_USE_CPP_EXCEPTIONS
#define DUK_USE_FASTINT
#define DUK_USE_INTERRUPT_COUNTER
#define DUK_USE_EXEC_TIMEOUT_CHECK(machine) ((machine) && MoviesScriptIsOverdue(machine))

// Asked now and then while a script runs; true breaks it off.
extern "C" int MoviesScriptIsOverdue(void* machine);
