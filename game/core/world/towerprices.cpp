#include "game/core/world/towerprices.h"

#include "game/core/blocks/buildableblock.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/core/towers/boosttower.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"

#include <algorithm>

namespace {

f32 GetPrice(const BoostTower* boostTower) {
    const BoostTowerDescription* description = boostTower ? boostTower->GetBoostTowerDescription() : nullptr;
    return description ? description->mCost : 0.0f;
}

} // namespace

f32 GetTotalPrice(const TowerDescription* description) {
    f32 total = 0.0f;
    for (i32 level = description ? description->mUpgrade : -1; level >= 0; --level) {
        if (const TowerDescription* step =
                gTowerSystem->GetTowerDescription(description->mTowerTypeName, static_cast<u16>(level)))
            total += step->mCost;
    }
    return total;
}

f32 GetRefund(const BuildableBlock& pad, bool sellAll) {
    const Tower* tower = pad.GetOccupantTower();
    const f32 price = tower ? GetTotalPrice(tower->GetTowerDescription()) +
                                  (sellAll ? GetPrice(pad.GetAttachedBoostTower()) : 0.0f)
                            : GetPrice(pad.GetOccupantBoostTower());
    return std::max(price, 0.0f) * GetGameSettings().mGeneralGameSettings.mTowerResellMultiplier;
}
