#include "engine/core/kzobjectmanager.h"
#include "game/ui/gameui.h"
#include "game/ui/hud/hudpanels.h"
#include "game/ui/hud/hudpause.h"
#include "game/ui/hud/hudtowerpanels.h"
#include "game/ui/hud/mobinfopanel.h"
#include "game/ui/loadscreens.h"
#include "game/ui/messagebox.h"
#include "game/ui/multiplayer/multiplayerscreens.h"
#include "game/ui/uiparams.h"

void InstallMenuFactories();

void InstallGameUIFactories() {
    KZUIHub::sCreate = []() -> KZUIHub* { return KZCreate<GameUI>(); };
    KZClassTypes::InstallFactories<GameUI, VLUISceneScaleform, TowerUIParams, MessageBoxUIParams,
                                   TimelineGraph, MissionLoad, CheckpointLoad, Intro, MessageBox,
                                   MultiplayerReadyCheck, HudStatusPanel, HudReconPanel, HudScorePanel,
                                   HudSubtitlePanel, TooltipCanvasUI, ChatPanel, HudTowerBuildPanel,
                                   HudTowerUpgradePanel, HudMasterKeyPanel, MobInfoPanel, HudPause>();
    KZClassTypes::InstallFactories<MultiplayerChat, MultiplayerJoinQueue, MultiplayerQueueStatus>();
    InstallMenuFactories();
}
