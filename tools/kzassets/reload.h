#pragma once

#include "tools/kzassets/database.h"

#include <set>

// Tells the game whose debug channel listens on the port to reload the named assets and to register new ones. Prints
// the reason and returns false if that fails.
bool ReloadInGame(const Database& database, const std::set<std::string>& names, u16 port);
