#pragma once

// Installs the factories of the engine's classes, so that files and messages can create them. The game
// manager calls this at start-up. A program without a game manager must call it before it reads a record.
void InstallEngineFactories();
