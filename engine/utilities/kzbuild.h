#pragma once

// Identifies this build of the program in logs, crash dumps and network games.

#include "engine/utilities/kzstring.h"

constexpr const char* cBuildNumber = "111043";

// Returns the build number, the modification time of the executable, and the platform.
KZString GetBuildString();
