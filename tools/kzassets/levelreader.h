#pragma once

// Reads the text of a level (content/levels.md) into a world.

#include "engine/math/kzcolor.h"
#include "tools/kzassets/levelcatalog.h"

class GameWorld;
struct CameraZoomSettings;

// Returns the line that made each block, in the order of the world's blocks. Mistakes are added as
// "FILE:LINE: TEXT", and the reading goes on.
std::vector<u32> ReadLevel(const std::filesystem::path& path, GameWorld* world, LevelCatalog& catalog,
                           std::vector<std::string>* errors);

// In levelsettings.cpp. Each throws a modelmaker::Mistake for a wrong line.

// Reads the rest of a line about light, sky, water, terrain or the camera. Returns false for any other first word.
bool ReadWorldSetting(const std::string& word, modelmaker::Line& line, GameWorld* world,
                      LevelCatalog& catalog);
// The camera must look down at the level, and see some of it.
void CheckZoom(const CameraZoomSettings& zoom);
KZColor ReadColor(modelmaker::Line& line);
// Two or three numbers.
KZVector3 ReadPoint(modelmaker::Line& line);
