#pragma once

// kzassets pack CONTENT MOD FOLDER: compiles a mod into packs that carry their own database entries, so that a
// game can mount them without being rebuilt.
//
// MOD is laid out like the game's content tree, CONTENT, and its sources may name the game's assets. Only the
// mod's own assets are packed. If any source has a mistake, nothing is written.

#include <filesystem>

// Returns the program's exit code.
int BuildModPack(const std::filesystem::path& contentFolder, const std::filesystem::path& modFolder,
                 const std::filesystem::path& packFolder);
