#pragma once

// kzassets build CONTENT PROGRAM: compiles what changed in the content tree for the program in the folder
// PROGRAM.
//
// The database (rad.radbin) goes beside the program, as does the version that rivals compare (match.version). The
// assets go where the program looks for loose ones: compiledassets/win32, two folders above. With packs, everything is
// also packed beside the program, which then needs nothing else.
//
// A source with mistakes is reported and keeps its last good asset; all others are built.
//
// If a port is given, the game whose debug channel listens there reloads the rebuilt assets at once.

#include "host/types.h"

#include <filesystem>

// Only the game's own content has this source.
inline constexpr const char* cRootSource = "Gameplay/settings.global.json";

// Returns the program's exit code, which is 0 if every source compiled.
int BuildContent(const std::filesystem::path& contentFolder, const std::filesystem::path& programFolder,
                 bool packs, u16 gamePort = 0);
