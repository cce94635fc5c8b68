#pragma once

// Runs one of our helper programs from the folder of the running one, for work that might crash.

#include "host/types.h"

#include <string>
#include <string_view>
#include <vector>

namespace host::graphics {

struct ProgramResult {
    std::string output; // what it wrote to standard output, or why it could not be run
    int status = -1;    // its exit status, or -1 if it could not be run or was killed
};

// Passes the input to the program and waits for it to exit.
ProgramResult RunProgram(const char* name, std::vector<std::string> arguments, std::string_view input);

} // namespace host::graphics
