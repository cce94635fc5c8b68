#pragma once

// Gives the engine's classes their factories, so that files and messages can hold them. The game manager
// calls it at start-up; a program without one calls it before it reads a record.
void InstallEngineFactories();
