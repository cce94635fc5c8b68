#pragma once

// Runs a program of ours that lies beside the running one, for work that may break it.

#include "host/types.h"

#include <string>
#include <string_view>
#include <vector>

namespace host::graphics {

struct ProgramResult {
    std::string output; // what it wrote to standard output, or why it could not be run
    int status = -1;    // its exit status; -1 when it could not be run or did not live to give one
};

// Gives it the input and waits for its end.
ProgramResult RunProgram(const char* name, std::vector<std::string> arguments, std::string_view input);

} // namespace host::graphics
