#pragma once

// A program without a log, such as a tool or a test, prints every line to standard error. A thread that uses the
// engine heavily can limit that to the lines that matter.

#include "engine/utilities/debug/kzlog.h"

inline thread_local KZLogLevel gLogLevelWithoutLog = KZLogLevel::Verbose;
