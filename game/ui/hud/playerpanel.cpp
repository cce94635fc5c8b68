#include "game/ui/hud/playerpanel.h"

#include "engine/networking/kzplayers.h"
#include "game/ui/uiparams.h"

void PlayerPanel::RegisterCallbacks(const KZSceneParams& params) {
    constexpr i32 cUpperLeft = 7;
    constexpr i32 cUpperRight = 9;
    VLUISceneScaleform::RegisterCallbacks(params);
    if (const auto* record = params.GetRecord<TowerUIParams>())
        SetPlayerFilter(static_cast<u32>(record->mPlayer));
    if (IsOfflineMultiplayerMission() && (GetPlayer() == 1 || GetPlayer() == 2))
        SetPinPosition(GetPlayer() == 1 ? cUpperLeft : cUpperRight);
}
