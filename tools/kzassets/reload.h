#pragma once

#include "tools/kzassets/database.h"

#include <map>

// Tells the game whose debug channel listens on the port to reload the assets, and to register new ones. The changes
// are the write times of the compiled files, by the asset's name. Prints the reason and returns false if that fails.
bool ReloadInGame(const Database& database, const std::map<std::string, u64>& changes, u16 port);
