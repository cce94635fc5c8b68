#pragma once

// Screens whose movies need next to nothing from the game.

#include "game/ui/vluiscenescaleform.h"

// The picture behind all menus.
class ShellBackground : public VLUISceneScaleform {
    KZ_CLASS(ShellBackground, VLUISceneScaleform)
};
