#pragma once

// The functions through which any movie asks for the player's choices and for the game's descriptions. They
// change nothing. content/UI/README.md lists them with their results.

#include "engine/ui/kzflash.h"

// The argument is the root movie's class KZW.KZGameSpecificInterface.
void RegisterGameSpecificGlobalFlashCallbacks(const KZFlashValue& gameInterface);
