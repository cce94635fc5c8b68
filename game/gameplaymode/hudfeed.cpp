#include "game/gameplaymode/hudfeed.h"

#include "engine/core/kzstatsmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kzplayers.h"
#include "engine/threads/kzframeclock.h"
#include "game/core/descriptions/specialweapondescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/progress/scoresystem.h"
#include "game/core/towers/towersystem.h"
#include "game/core/weapons/specialweapon.h"
#include "game/ui/gameui.h"
#include "game/ui/hud/hudpanels.h"
#include "game/ui/hud/hudtowerpanels.h"

#include <algorithm>

namespace {

template <class Panel>
const Panel* IfOpen(const Panel* panel) {
    return panel && panel->IsOpen() ? panel : nullptr;
}

f32 GetResources(u32 user) {
    return gpStatsManager->GetStatValue(MapPlayerIdToLocal(GetInputPlayerId(user)), KZStat::Resources);
}

void SetCoreStats(u32 playerId, f32 inHousing, f32 lost, f32 starting) {
    const u32 id = MapPlayerIdToLocal(playerId);
    gpStatsManager->SetStatValue(id, KZStat::NumPowerCoresInHousing, inHousing);
    gpStatsManager->SetStatValue(id, KZStat::NumPowerCoresLost, lost);
    gpStatsManager->SetStatValue(id, KZStat::NumPowerCoresStarting, starting);
}

// A player who has lost the last core can still go back in time, until the defeat is announced. Once they do, the game
// stands still.
bool CanUndoDefeat() {
    const f32 starting = gpStatsManager->GetStatValue(1, KZStat::NumPowerCoresStarting);
    return !IsTwoPlayerGame() && gTimeScale > 0.0f && starting > 0.0f &&
           gpStatsManager->GetStatValue(1, KZStat::NumPowerCoresLost) == starting;
}

void UpdateReconPanel(const HudReconPanel& panel, const MissionSystem& mission, f32 step) {
    panel.SetWaveTime(mission.GetElapsedTime(), step);
    const bool isWayBlocked = gPathSystem->IsPathBlocked(0) || gPathSystem->IsPathBlocked(1);
    panel.SetPace(mission.CountMissingTowers(), isWayBlocked, IsOnline() && KZGetNetworkGame()->mIsPeerSilent,
                  CanUndoDefeat(), IsOnline() ? 1.0f : gTimeScale);
    const KZViewport rival = gpGraphicsManager->GetScreenSegmentCount() > 1
                                 ? gpGraphicsManager->GetScreenSegment(1)->GetViewport()
                                 : KZViewport{0.0f, 0.0f, 0.0f, 0.0f};
    panel.SetRivalView(rival.mX, rival.mY, rival.mWidth, rival.mHeight);
    const SpecialWeapon* weapon = gTowerSystem->GetActiveSpecialWeapon();
    if (!weapon || !weapon->GetDescription())
        return;
    bool isIdle = false;
    f32 fraction = 0.0f;
    KZString timeText;
    weapon->GetHudProgress(&isIdle, &fraction, &timeText);
    panel.SetSpecialWeapon(weapon->GetDescription()->mHudIcon);
    panel.SetSpecialWeaponStatus(isIdle, fraction, timeText);
}

// The statistic of this name also counts the cores that drift home. They are not safe yet.
i32 CountCoresInHousing() {
    const u32 owner = IsOnline() ? GetLocalPlayerId() : ~0u;
    return static_cast<i32>(std::ranges::count_if(gPowerCoreSystem->GetCores(), [=](const PowerCore* core) {
        return core && core->IsInHousing() && (static_cast<u32>(core->mPlayerPermissions) & owner);
    }));
}

void UpdateStatusPanel(const HudStatusPanel& panel) {
    if (IsOfflineMultiplayerMission()) {
        panel.SetCoopResourceCount(1, static_cast<i32>(GetResources(1)));
        panel.SetCoopResourceCount(2, static_cast<i32>(GetResources(2)));
    } else {
        panel.SetResourceCount(static_cast<i32>(GetResources(1)));
    }
    const auto get = [](KZStat stat) { return static_cast<i32>(gpStatsManager->GetStatValue(1, stat)); };
    panel.SetNumTotalCores(get(KZStat::NumPowerCoresStarting));
    panel.SetCoreStatus(CountCoresInHousing(), get(KZStat::NumPowerCoresLost));
}

void UpdatePurchasePanels() {
    for (const i32 user : {1, 2}) {
        if (const auto* panel = IfOpen(gpGameUI->GetTowerBuildPanel(user))) {
            panel->SetResources(GetResources(user));
            if (!panel->IsPadFree()) // A build key has taken it.
                gpGameUI->ShowBuildUI(false, user, cNoHandle, nullptr);
        }
        if (const auto* panel = IfOpen(gpGameUI->GetTowerUpgradePanel(user)))
            panel->SetResources(GetResources(user));
    }
    if (const auto* panel = IfOpen(gpGameUI->GetMasterKeyPanel()))
        panel->SetResources(GetResources(panel->GetPlayerFilter()));
}

} // namespace

void UpdatePowerCoreStats(const GameSession& session) {
    if (!IsAuthority()) {
        if (const ScoreSystem* scoreSystem = session.GetScoreSystem()) {
            const ScoreSystemNetworkObject& host = scoreSystem->GetScoreNetworkObject();
            SetCoreStats(1, host.mPlayer1NumPowerCoresInHousing, host.mPlayer1NumPowerCoresLost,
                         host.mPlayer1NumPowerCoresStarting);
            SetCoreStats(2, host.mPlayer2NumPowerCoresInHousing, host.mPlayer2NumPowerCoresLost,
                         host.mPlayer2NumPowerCoresStarting);
        }
        return;
    }
    const bool isForTwo = IsTwoPlayerGame();
    const u16 starting = gPowerCoreSystem->GetCoreCount(session.IsDuplicatedLevel() && IsOnline());
    for (u32 playerId = 1; playerId <= (isForTwo ? 2u : 1u); ++playerId)
        SetCoreStats(playerId, gPowerCoreSystem->CountCoresInPlay(isForTwo ? playerId : ~0u),
                     gPowerCoreSystem->GetNumCoresExited(playerId), starting);
}

void HudFeed::Update(MissionSystem* mission, f32 step, bool isPaused) {
    mIsShown = mIsShown || (gpGameUI && gpGameUI->ShowHud(true));
    mScoreTimeline.Update(mIsShown ? IfOpen(gpGameUI->GetScorePanel()) : nullptr, mission, step);
    if (!mIsShown)
        return;

    mIsReconTurn = !mIsReconTurn;
    if (const HudReconPanel* recon = IfOpen(gpGameUI->GetReconPanel()); recon && mission) {
        if (mFilledPanel != recon->GetHandle() && mission->IsLoaded())
            PushWaves(*recon, *mission);
        else if (mIsReconTurn && !isPaused)
            UpdateReconPanel(*recon, *mission, 2.0f * step);
    }
    if (const HudStatusPanel* status = IfOpen(gpGameUI->GetStatusPanel()); status && !mIsReconTurn)
        UpdateStatusPanel(*status);
    UpdatePurchasePanels();
}

// The list begins with the wave that is under way.
void HudFeed::PushWaves(const HudReconPanel& panel, const MissionSystem& mission) {
    const KZArray<MissionWaveInfo>& waves = mission.GetWaveInfos();
    panel.Reset();
    for (u32 i = std::max(mission.GetWaveNumber(), 1u) - 1; i < waves.size(); ++i)
        panel.PushWaveIcons(waves[i].mStartTime, waves[i].mLabel, waves[i].mIcons);
    if (mission.GetWaveNumber() != 0)
        panel.AdvanceWave();
    if (!waves.empty())
        panel.SetWaveStatus(0, static_cast<i32>(waves.size()));
    mFilledPanel = panel.GetHandle();
}

void HudFeed::RequestRefresh() {
    mFilledPanel = cNoHandle;
}

void HudFeed::Hide() {
    if (gpGameUI && mIsShown)
        gpGameUI->ShowHud(false);
    *this = {};
}
