#pragma once

// Looks at the running game's screens as the player would.

#include "tests/game/gameplaymode/devices.h"
#include "tests/game/gameplaymode/landfall.h"

// Runs the body of a function in the root movie. It may use the functions of inspect.js.
KZFlashValue RunInMovie(const std::string& code);

// Waits until the scene has faded in and can be used, or until it has gone.
Until UntilShown(const char* sceneName);
Until UntilGone(const char* sceneName);

// Everything that can be read on the screen, one text to a line.
std::string GetShownTexts();

// Fails for a text that is untranslated, undefined, cut off or covered by another, and for a control that the keys cannot
// reach. If the variable KZ_PICTURES names a folder, it also saves a picture there.
GameScript CheckScreen(std::string name);

enum class Device { Keys, Pad, Mouse };

// Moves the mouse to the middle of the object that the code yields, or some pixels to the right of it.
void PointAt(const std::string& object, f32 aside = 0.0f);
// Clicks there.
Until ClickOn(const std::string& object);
// Turns the wheel there by one notch, downwards.
Until TurnWheelOn(const std::string& object);
// Reaches the control with the label and presses it.
GameScript Choose(Device device, std::string label);
Until GoBack(Device device);

// Plays as a new player, until the first failure. A warning of the user interface is one.
void PlayWithoutWarnings(const std::function<GameScript()>& script, std::vector<std::string> arguments = {});
