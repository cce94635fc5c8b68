#pragma once

// Makes the game's classes known to the class registry, so that files and messages can hold them. Call it
// before KZClassTypes::Create.
void InstallGameFactories();
