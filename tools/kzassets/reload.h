#pragma once

#include "tools/kzassets/database.h"

#include <set>

// Has the game whose debug channel is at this port load the assets of these names again, and learn of new
// ones. False, after a line about it, when it does not.
bool ReloadInGame(const Database& database, const std::set<std::string>& names, u16 port);
