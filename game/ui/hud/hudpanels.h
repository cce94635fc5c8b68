#pragma once

// The panels that show throughout a mission. The gameplay mode feeds them; a panel whose movie has not loaded
// yet ignores that.

#include "game/ui/components/timelinegraph.h"
#include "game/ui/vluiscenescaleform.h"

// Resources and power cores.
class HudStatusPanel : public VLUISceneScaleform {
public:
    void SetResourceCount(i32 resources) const { Invoke("SetResourceCount", resources); }
    // For two players at one machine.
    void SetCoopResourceCount(i32 player, i32 resources) const {
        Invoke("SetCoopResourceCount", player, resources);
    }
    void SetNumTotalCores(i32 cores) const { Invoke("SetNumTotalCores", cores); }
    void SetCoreStatus(i32 inHousing, i32 lost) const { Invoke("SetCoreStatus", inHousing, lost); }

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;

    KZ_CLASS(HudStatusPanel, VLUISceneScaleform)
};

// The coming waves and the special weapon.
class HudReconPanel : public VLUISceneScaleform {
public:
    void Reset() const { Invoke("Reset"); }
    void PushWaveIcons(f32 startTime, const KZString& number, const KZArray<KZString>& icons) const {
        Invoke("PushWaveIcons", startTime, number, icons);
    }
    void AdvanceWave() const { Invoke("AdvanceWave"); }
    void SetWaveStatus(i32 wave, i32 numWaves) const { Invoke("SetWaveStatus", wave, numWaves); }
    void SetWaveTime(f32 missionTime, f32 deltaTime) const { Invoke("SetWaveTime", missionTime, deltaTime); }
    // Tells the player why the countdown stands still or runs faster than the clock, why no tower fits here, or how to undo
    // a defeat.
    void SetPace(u32 missingTowers, bool isWayBlocked, bool isRivalSilent, bool canUndoDefeat,
                 f32 gameSpeed) const {
        Invoke("SetPace", missingTowers, isWayBlocked, isRivalSilent, canUndoDefeat, gameSpeed);
    }
    // Shows the text for some seconds.
    void ShowRefusal(const KZString& reason) const { Invoke("ShowRefusal", reason); }
    // In fractions of the window. The width is 0 while the picture of the rival's side is hidden.
    void SetRivalView(f32 x, f32 y, f32 width, f32 height) const {
        Invoke("SetRivalView", x, y, width, height);
    }
    void SetSpecialWeapon(const KZString& icon) const { Invoke("SetSpecialWeapon", icon); }
    void SetSpecialWeaponStatus(bool isIdle, f32 charge, const KZString& time) const {
        Invoke("SetSpecialWeaponStatus", isIdle, charge, time);
    }

    void RegisterCallbacks(const KZSceneParams& params) override;
    void HandleMessage(KZMessage* message) override;
    void Close() override;

    KZ_CLASS(HudReconPanel, VLUISceneScaleform)
};

// The players' scores and their graph. The local player comes first.
class HudScorePanel : public VLUISceneScaleform {
public:
    void SetPlayerNames(const KZString& local, const KZString& other) const {
        Invoke("SetPlayerNames", local, other);
    }
    void SetPlayerScores(const KZString& local, const KZString& other) const {
        Invoke("SetPlayerScores", local, other);
    }
    void SetPlayerScore0(const KZString& score) const { Invoke("SetPlayerScore0", score); }
    void SetPlayerScore1(const KZString& score) const { Invoke("SetPlayerScore1", score); }
    // Returns null while the panel is not open.
    TimelineGraph* GetGraph() const { return mGraph; }

    void RegisterCallbacks(const KZSceneParams& params) override;
    void Close() override;

private:
    KZSafePtr<TimelineGraph> mGraph;

    KZ_CLASS(HudScorePanel, VLUISceneScaleform)
};

// The line of dialogue that is being spoken. While it is open it follows new lines by itself.
class HudSubtitlePanel : public VLUISceneScaleform {
public:
    void StartCloseWithDelay() const { Invoke("StartCloseWithDelay"); }

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void RegisterCallbacks(const KZSceneParams& params) override;
    void Close() override;

private:
    void Show(const KZString& key, const KZString& speaker, f32 duration) const;

    KZ_CLASS(HudSubtitlePanel, VLUISceneScaleform)
};

class TooltipCanvasUI : public KZUISceneScaleform {
public:
    void RegisterCallbacks(const KZSceneParams& /*params*/) override {}

    KZ_CLASS(TooltipCanvasUI, KZUISceneScaleform)
};

class ChatPanel : public VLUISceneScaleform {
    KZ_CLASS(ChatPanel, VLUISceneScaleform)
};
