#pragma once

// Creates and deletes the game's systems, each of which is reached through its global.

// The last step of the start-up. It also decides whether the launcher comes first.
void InitializeGameSystems();
// Leaves every global null.
void ShutdownGameSystems();
