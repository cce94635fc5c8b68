#pragma once

// The panels in which one local player spends resources: on an empty pad, on a tower, or on the master key.
// Their movies ask for what they show, and a purchase only becomes a request to the game session.

#include "engine/messages/kztowerpayloads.h"
#include "game/ui/hud/playerpanel.h"

class BuildableBlock;
class MissionSystem;
struct TowerDescription;

// Returns false if the mission is played in a mode that forbids selling.
bool IsSellingAllowed(const MissionSystem& mission);

class HudPurchasePanel : public PlayerPanel {
public:
    void SetResources(f32 resources) const { Invoke("SetResources", resources); }

    // The binding Cancel and the right mouse button close the panel. The left one presses what has the focus.
    bool HandleButton(u32 inputCode, bool isPressed) override;
    bool HandleClick(u32 button, bool isPressed) override;
    void RegisterCallbacks(const KZSceneParams& params) override;

private:
    void SetCursorPosition(f32 x, f32 y);
    void SetCursorRectangle(f32 left, f32 top, f32 right, f32 bottom);
    void RefusePrice();
};

// A panel that serves one pad.
class HudTowerPanel : public HudPurchasePanel {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;

protected:
    // Takes the range of the hovered tower off the map, which then shows what another panel offers.
    void ClearPreview();
    BuildableBlock* GetPad() const;
    bool IsSellingAllowed() const;

    RuntimeHandle mBlockHandle = cNoHandle;
    KZSafePtr<MissionSystem> mMissionSystem;

private:
    // A tower of that level, or a negative level for the tower that stands here with that power of its boost tower.
    struct Offer {
        const TowerDescription* mTower;
        KZString mPower;
    };
    Offer FindOffer(const KZString& type, i32 upgrade) const;
    // The damage of one shot, the range and the shots in a second, all on this pad. Then the tower's three bars.
    KZArray<f32> GetTowerFigures(const KZString& towerType, i32 upgrade) const;
    // What selling would return: on top of a boost tower without a tower, for the boost tower.
    f32 GetSaleRefund(bool sellAll) const;
    void OnOverButton(const KZString& towerType, i32 upgrade);

    KZMessageData_TowerUIOverChanged mPreview; // of the hovered tower
};

class HudTowerBuildPanel : public HudTowerPanel {
public:
    // Once something stands on its pad, the panel has nothing more to offer.
    bool IsPadFree() const;
    void RegisterCallbacks(const KZSceneParams& params) override;
    void OnCloseComplete() override;

private:
    KZString GetInitialFocus() const { return sLastBuiltTowerType; }
    KZFlashValue GetAvailableTowers() const;
    void OnPressedTowerBuild(const KZString& towerType);
    void OnPressedTowerSell();

    static inline KZStringFixedLength sLastBuiltTowerType = "gun"; // shared by both players

    KZ_CLASS(HudTowerBuildPanel, VLUISceneScaleform)
};

class HudTowerUpgradePanel : public HudTowerPanel {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    void OnCloseComplete() override;

private:
    KZString GetInitialFocus() const { return ""; }
    KZFlashValue GetAvailableUpgrades() const;
    KZFlashValue GetShowSellBoth() const;
    // The aura that the boost tower below gives, or an empty text.
    KZString GetCurrentBoostAura() const;
    KZFlashValue GetCurrentTowerType() const;
    KZFlashValue GetCurrentTowerUpgrade() const;
    void OnPressedTowerUpgrade(const KZString& upgradeType, i32 upgradeLevel);
    void OnPressedTowerSell(bool sellAll);

    KZ_CLASS(HudTowerUpgradePanel, VLUISceneScaleform)
};

class HudMasterKeyPanel : public HudPurchasePanel {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;

private:
    KZFlashValue GetAllActionDetails() const;
    KZFlashValue GetGeneralDetails() const;
    void OnPressedActionActivate(i32 eventIndex);

    KZ_CLASS(HudMasterKeyPanel, VLUISceneScaleform)
};
