#pragma once

// Identifies this build of the program in logs, crash dumps and network games.

#include "engine/utilities/kzstring.h"

constexpr const char* cBuildNumber = "111043";

// The build number, the date and time of the program's file, and the platform.
KZString GetBuildString();
