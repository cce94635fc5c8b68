#pragma once

// The base of the panels that belong to one local player. Its parameters are TowerUIParams. When two players
// share the machine, it pins the panel to its player's side of the screen.

#include "game/ui/vluiscenescaleform.h"

class PlayerPanel : public VLUISceneScaleform {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;

protected:
    u32 GetPlayer() const { return static_cast<u32>(GetPlayerFilter()); }
};
