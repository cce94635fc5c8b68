#pragma once

// Gives the game's classes their factories, so that files and messages can hold them. Call it before anything
// reads a record.
void InstallGameFactories();
