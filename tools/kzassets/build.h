#pragma once

// kzassets build CONTENT PROGRAM: compiles what changed in the content tree for the program in the folder
// PROGRAM.
//
// The database (rad.radbin) goes beside the program, the assets go where it looks for loose ones:
// compiledassets/win32, two folders above. With packs, everything is also packed beside the program, which
// then needs nothing else.
//
// A source with mistakes is reported and keeps its last good asset; all others are built.
//
// With a port, the game that has its debug channel there loads what was built, at once.

#include "host/types.h"

#include <filesystem>

// The program's exit code: 0 when every source could be compiled.
int BuildContent(const std::filesystem::path& contentFolder, const std::filesystem::path& programFolder,
                 bool packs, u16 gamePort = 0);
