#include "game/ui/hud/hudtowerpanels.h"

#include "engine/core/auras/kzaurasystem.h"
#include "engine/core/kzgamemanager.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/messages/kzpost.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/descriptions/loadoutdescription.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/towers/boosttower.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towerfigures.h"
#include "game/core/towers/towersystem.h"
#include "game/core/world/towerprices.h"
#include "game/ui/gameui.h"
#include "game/ui/uiparams.h"
#include "game/ui/uitext.h"
#include "host/window/window.h"

namespace {

// In a panel, the keys that steer the ring move the focus, and the key that has opened it presses what has the focus.
// These are in the order of the directions of navigation.
constexpr KZBindingId cNavigation[] = {
    KZBindingId::GameplayCameraPanForward, KZBindingId::GameplayCameraPanBackward,
    KZBindingId::GameplayCameraPanLeft, KZBindingId::GameplayCameraPanRight, KZBindingId::GameplayTowerMenu};

// How a description compares with those of all towers and levels, from 0 to 100.
struct TowerBars {
    f32 mDamage = 0.0f;
    f32 mRange = 0.0f;
    f32 mRate = 0.0f;
};

TowerBars GetBars(const TowerDescription& tower) {
    const auto getPercent = [](f32 value, f32 maximum) {
        return maximum > 0.0f ? value / maximum * 100.0f : 0.0f;
    };
    const f32 cycle = tower.GetAverageFiringCycleTime();
    const f32 longestCycle = gTowerSystem->GetMaxFiringCycleTime();
    return {getPercent(tower.GetTotalDamagePerSecond() * cycle, gTowerSystem->GetMaxDamagePerCycle()),
            getPercent(tower.GetMaxRange(), gTowerSystem->GetMaxRange()),
            getPercent(longestCycle - cycle, longestCycle)};
}

// For a tower or a boost tower.
template <class Description>
KZFlashValue MakeBuildEntry(const Description& tower, f32 cost, const TowerBars& bars, const KZString& label,
                            bool canEnable) {
    return KZMakeFlashObject({{"type", tower.mTowerTypeName},
                              {"name", tower.mNameStringTableId},
                              {"desc", tower.mDescriptionStringTableId},
                              {"cost", cost},
                              {"icon", tower.mUIIcon},
                              {"type_icon", tower.mUITypeIcon},
                              {"ui_damage", bars.mDamage},
                              {"ui_range", bars.mRange},
                              {"ui_rof", bars.mRate},
                              {"label", label},
                              {"can_enable", canEnable}});
}

template <class... Values>
void Append(KZArray<KZFlashValue>* list, const Values&... values) {
    (list->push_back(KZToFlash(values)), ...);
}

// The movie receives its upgrades as one flat array, with 14 values for each.
void AppendTowerRecord(KZArray<KZFlashValue>* records, const TowerDescription& tower, f32 cost,
                       const TowerBars& before, const TowerBars& after, const KZString& label) {
    Append(records, tower.mTowerTypeName, static_cast<i32>(tower.mUpgrade), tower.mNameStringTableId,
           tower.mDescriptionStringTableId, cost, tower.mUIIcon, tower.mUITypeIcon, before.mDamage,
           before.mRange, before.mRate, after.mDamage, after.mRange, after.mRate, label);
}

void AppendAuraRecords(KZArray<KZFlashValue>* records, const BoostTower& boostTower) {
    const BoostTowerDescription* boost = boostTower.GetBoostTowerDescription();
    if (!boost)
        return;
    const bool hasAura = !boostTower.GetBoostAuraName().IsEmpty();
    for (const BoostAuraReference* offer : boost->mBoostAuras) {
        const KZAuraDescription* aura = offer ? GetAuraDescription(offer->mAura) : nullptr;
        if (!aura)
            continue;
        Append(records, offer->mAura, hasAura ? -2 : -1, aura->mNameLocalized, aura->mDescriptionLocalized,
               offer->mCost, boost->mUIIcon, boost->mUITypeIcon, 0.0f, 0.0f, 0.0f, 0.0f, 0.0f, 0.0f,
               MakePriceLabel(hasAura ? "UPGRADE_BOOST_ON_FORMAT" : "UPGRADE_FOR_FORMAT",
                              aura->mNameLocalized, offer->mCost));
    }
}

const BoostTower* GetBoostTowerBelow(const BuildableBlock* pad) {
    return pad ? pad->GetAttachedBoostTower() : nullptr;
}

const TowerDescription* GetTowerOn(const BuildableBlock* pad) {
    const Tower* tower = pad ? pad->GetOccupantTower() : nullptr;
    return tower ? tower->GetTowerDescription() : nullptr;
}

} // namespace

bool IsSellingAllowed(const MissionSystem& mission) {
    const LoadoutDescription* mode =
        mission.mGameType.IsEmpty() ? nullptr : gpGameUI->FindLoadoutDescription(mission.mGameType);
    return !mode || !(static_cast<u32>(mode->mFlags) & static_cast<u32>(LoadoutFlags::NoSelling));
}

// The behaviour that all three panels share.

void HudPurchasePanel::RegisterCallbacks(const KZSceneParams& params) {
    PlayerPanel::RegisterCallbacks(params);
    RegisterCallback("SetCursorPosition", &HudPurchasePanel::SetCursorPosition, {"x", "y"});
    RegisterCallback("SetCursorRectangle", &HudPurchasePanel::SetCursorRectangle,
                     {"left", "top", "right", "bottom"});
    RegisterCallback("RefusePrice", &HudPurchasePanel::RefusePrice);
}

bool HudPurchasePanel::HandleButton(u32 inputCode, bool isPressed) {
    const auto* action = std::ranges::find_if(
        cNavigation, [=](KZBindingId id) { return gpInputBindingTable->IsButtonInBinding(inputCode, id); });
    if (IsActive() && action != std::end(cNavigation))
        return gpUIManager->SendNavigationToLayer(GetPlayer(), static_cast<u32>(action - cNavigation), "UI",
                                                  isPressed);
    if (!IsActive() || !isPressed || !gpInputBindingTable->IsButtonInBinding(inputCode, KZBindingId::Cancel))
        return PlayerPanel::HandleButton(inputCode, isPressed);
    InvokeClose();
    return true;
}

bool HudPurchasePanel::HandleClick(u32 button, bool isPressed) {
    if (!IsActive() || !isPressed || button > 1)
        return false;
    if (button == 1) {
        InvokeClose();
        return true;
    }
    // The mouse may have moved in this very frame, and the movies would hear of that only after the click.
    if (const KZMouseState* mouse = gpDeviceManager->GetMouseState(); mouse && mouse->mMoved)
        gpUIManager->UpdateCursor();
    gpGameUI->CurrentFocusSendPressedEvent(GetPlayerFilter());
    return true;
}

void HudPurchasePanel::SetCursorPosition(f32 x, f32 y) {
    if (!IsForPlayer(1))
        return;
    const host::window::Point point = gpUIManager->MovieToClientPoint(x, y);
    gpDeviceManager->RequestCursorPosition(point.mX, point.mY);
}

void HudPurchasePanel::SetCursorRectangle(f32 left, f32 top, f32 right, f32 bottom) {
    const host::window::Window* window = gpGameManager->GetWindow();
    if (!IsForPlayer(1) || !IsActive() || !window || gpGameUI->GetMissionSummary())
        return;
    const host::window::Point origin = window->GetPosition();
    const host::window::Point from = gpUIManager->MovieToClientPoint(left, top);
    const host::window::Point to = gpUIManager->MovieToClientPoint(right, bottom);
    PushCursor(KZRectInt{origin.mX + from.mX, origin.mY + from.mY, origin.mX + to.mX, origin.mY + to.mY});
}

void HudPurchasePanel::RefusePrice() {
    RefuseInput("$HUD_TOO_EXPENSIVE");
}

// The behaviour that the build panel and the upgrade panel share.

void HudTowerPanel::RegisterCallbacks(const KZSceneParams& params) {
    if (const auto* record = params.GetRecord<TowerUIParams>()) {
        mBlockHandle = record->mBlockHandle;
        mMissionSystem = record->mMissionSystem;
    }
    HudPurchasePanel::RegisterCallbacks(params);
    RegisterCallback("GetTowerFigures", &HudTowerPanel::GetTowerFigures, {"towerType", "upgrade"});
    RegisterCallback("GetSaleRefund", &HudTowerPanel::GetSaleRefund, {"sellAll"});
    RegisterCallback("OnOverButton", &HudTowerPanel::OnOverButton, {"towerType", "upgrade"});
}

BuildableBlock* HudTowerPanel::GetPad() const {
    return dynamic_cast<BuildableBlock*>(gpObjectManager->GetObjectByHandle(mBlockHandle));
}

bool HudTowerPanel::IsSellingAllowed() const {
    return !mMissionSystem || ::IsSellingAllowed(*mMissionSystem);
}

HudTowerPanel::Offer HudTowerPanel::FindOffer(const KZString& type, i32 upgrade) const {
    if (upgrade < 0)
        return {GetTowerOn(GetPad()), type};
    return {gTowerSystem->GetTowerDescription(type, static_cast<u16>(upgrade)), ""};
}

KZArray<f32> HudTowerPanel::GetTowerFigures(const KZString& towerType, i32 upgrade) const {
    const auto [tower, power] = FindOffer(towerType, upgrade);
    const TowerFigures figures =
        tower ? ::GetTowerFigures(*tower, GetInputPlayerId(GetPlayer()), GetPad(), power) : TowerFigures();
    const TowerBars bars = tower ? GetBars(*tower) : TowerBars();
    return {figures.mDamage, figures.mMaxRange, figures.mShotsPerSecond,
            bars.mDamage,    bars.mRange,       bars.mRate};
}

f32 HudTowerPanel::GetSaleRefund(bool sellAll) const {
    const BuildableBlock* pad = GetPad();
    if (const BoostTower* below = GetBoostTowerBelow(pad); below && !pad->GetOccupantTower())
        pad = below->GetPadBlock();
    return pad ? GetRefund(*pad, sellAll) : 0.0f;
}

void HudTowerPanel::OnOverButton(const KZString& towerType, i32 upgrade) {
    const auto [tower, power] = FindOffer(towerType, upgrade);
    if (!tower)
        return ClearPreview();
    const TowerFigures figures = ::GetTowerFigures(*tower, GetInputPlayerId(GetPlayer()), GetPad(), power);
    mPreview.mBlockHandle = mBlockHandle;
    mPreview.mDamagePerSecond = figures.GetDamagePerSecond();
    mPreview.mFireOffset = tower->mFirePointHeight;
    mPreview.mMinRange = figures.mMinRange;
    mPreview.mMaxRange = figures.mMaxRange;
    mPreview.mTowerTypeName = tower->mTowerTypeName;
    mPreview.mUpgradeLevel = tower->mUpgrade;
    KZPost<MessageType::TowerUIOverChanged>(GetHandle(), cSubscribers, mPreview);
}

void HudTowerPanel::ClearPreview() {
    mPreview = {};
    const HudTowerPanel* shown = this;
    for (const i32 player : {1, 2}) {
        for (const HudTowerPanel* panel : std::initializer_list<const HudTowerPanel*>{
                 gpGameUI->GetTowerBuildPanel(player), gpGameUI->GetTowerUpgradePanel(player)}) {
            if (panel && !panel->IsClosing() && panel->mPreview.mBlockHandle != cNoHandle)
                shown = panel;
        }
    }
    KZPost<MessageType::TowerUIOverChanged>(GetHandle(), cSubscribers, shown->mPreview);
}

// Building.

void HudTowerBuildPanel::RegisterCallbacks(const KZSceneParams& params) {
    HudTowerPanel::RegisterCallbacks(params);
    RegisterCallback("GetInitialFocus", &HudTowerBuildPanel::GetInitialFocus);
    RegisterCallback("GetAvailableTowers", &HudTowerBuildPanel::GetAvailableTowers);
    RegisterCallback("OnPressedTowerBuild", &HudTowerBuildPanel::OnPressedTowerBuild, {"towerType"});
    RegisterCallback("OnPressedTowerSell", &HudTowerBuildPanel::OnPressedTowerSell);
}

bool HudTowerBuildPanel::IsPadFree() const {
    BuildableBlock* pad = GetPad();
    return pad && pad->GetBuildState() == BuildState::Free;
}

void HudTowerBuildPanel::OnCloseComplete() {
    RemoveFromUI();
    // The player may have opened the next panel already, and that one stays.
    if (const auto* held = gpGameUI->GetTowerBuildPanel(GetPlayerFilter()); held && held != this)
        return;
    gpGameUI->ShowBuildUI(false, GetPlayerFilter(), cNoHandle, nullptr);
    ClearPreview();
}

KZFlashValue HudTowerBuildPanel::GetAvailableTowers() const {
    KZArray<KZString> names;
    if (mMissionSystem)
        mMissionSystem->GetAvailableTowers(&names);
    else
        MissionSystem::GetAllTowers(&names);

    KZArray<KZFlashValue> entries;
    if (const BoostTower* below = GetBoostTowerBelow(GetPad())) {
        const BoostTowerDescription* boost = below->GetBoostTowerDescription();
        if (KZ_ASSERT(boost, "No description for the boost tower"))
            entries.push_back(
                MakeBuildEntry(*boost, -boost->mCost, {},
                               MakePriceLabel("SELL_FOR_FORMAT", boost->mNameStringTableId, boost->mCost),
                               IsSellingAllowed()));
    } else {
        for (const KZString& name : names) {
            if (const BoostTowerDescription* boost = gTowerSystem->GetBoostTowerDescription(name))
                entries.push_back(MakeBuildEntry(*boost, boost->mCost, {}, boost->mNameStringTableId, true));
        }
    }
    for (const KZString& name : names) {
        if (const TowerDescription* tower = gTowerSystem->GetTowerDescription(name, 0))
            entries.push_back(
                MakeBuildEntry(*tower, tower->mCost, GetBars(*tower), tower->mNameStringTableId, true));
    }
    return KZToFlash(entries);
}

void HudTowerBuildPanel::OnPressedTowerBuild(const KZString& towerType) {
    sLastBuiltTowerType = towerType;
    if (gpGameSession)
        gpGameSession->RequestTowerSpawn(GetPlayer(), towerType, 0, mBlockHandle);
}

void HudTowerBuildPanel::OnPressedTowerSell() {
    const BoostTower* boostTower = GetBoostTowerBelow(GetPad());
    if (const BuildableBlock* pad = boostTower ? boostTower->GetPadBlock() : nullptr; pad && gpGameSession)
        gpGameSession->RequestTowerSell(GetPlayer(), pad->GetHandle(), false);
}

// Upgrading.

void HudTowerUpgradePanel::RegisterCallbacks(const KZSceneParams& params) {
    HudTowerPanel::RegisterCallbacks(params);
    RegisterCallback("GetInitialFocus", &HudTowerUpgradePanel::GetInitialFocus);
    RegisterCallback("GetSellEnabled", &HudTowerUpgradePanel::IsSellingAllowed);
    RegisterCallback("GetAvailableUpgrades", &HudTowerUpgradePanel::GetAvailableUpgrades);
    RegisterCallback("GetShowSellBoth", &HudTowerUpgradePanel::GetShowSellBoth);
    RegisterCallback("GetCurrentBoostAura", &HudTowerUpgradePanel::GetCurrentBoostAura);
    RegisterCallback("GetCurrentTowerType", &HudTowerUpgradePanel::GetCurrentTowerType);
    RegisterCallback("GetCurrentTowerUpgrade", &HudTowerUpgradePanel::GetCurrentTowerUpgrade);
    RegisterCallback("OnPressedTowerUpgrade", &HudTowerUpgradePanel::OnPressedTowerUpgrade,
                     {"upgradeType", "upgradeLevel"});
    RegisterCallback("OnPressedTowerSell", &HudTowerUpgradePanel::OnPressedTowerSell, {"sellAll"});
}

void HudTowerUpgradePanel::OnCloseComplete() {
    RemoveFromUI();
    if (const auto* held = gpGameUI->GetTowerUpgradePanel(GetPlayerFilter()); held && held != this)
        return;
    gpGameUI->ShowUpgradeUI(false, GetPlayerFilter(), cNoHandle, nullptr);
    ClearPreview();
}

KZFlashValue HudTowerUpgradePanel::GetAvailableUpgrades() const {
    KZArray<KZFlashValue> records;
    if (const TowerDescription* tower = GetTowerOn(GetPad())) {
        const MissionDescription* mission =
            mMissionSystem ? mMissionSystem->GetMissionDescription() : nullptr;
        const TowerDescription* next = !mission || tower->mUpgrade < mission->mMaxTowerUpgradeAllowed
                                           ? gTowerSystem->GetTowerDescription(
                                                 tower->mTowerTypeName, static_cast<u16>(tower->mUpgrade + 1))
                                           : nullptr;
        if (next)
            AppendTowerRecord(&records, *next, next->mCost, GetBars(*tower), GetBars(*next),
                              MakePriceLabel("UPGRADE_FOR_FORMAT", next->mNameStringTableId, next->mCost));
        else
            AppendTowerRecord(&records, *tower, -tower->mCost, {}, {}, "$UPGRADE_UNAVAILABLE");
    }
    if (const BoostTower* boostTower = GetBoostTowerBelow(GetPad()))
        AppendAuraRecords(&records, *boostTower);
    return KZToFlash(records);
}

KZFlashValue HudTowerUpgradePanel::GetShowSellBoth() const {
    return GetBoostTowerBelow(GetPad()) ? KZFlashValue(true) : KZFlashValue();
}

KZString HudTowerUpgradePanel::GetCurrentBoostAura() const {
    const BoostTower* boostTower = GetBoostTowerBelow(GetPad());
    return boostTower ? boostTower->GetBoostAuraName() : KZString("");
}

KZFlashValue HudTowerUpgradePanel::GetCurrentTowerType() const {
    const TowerDescription* tower = GetTowerOn(GetPad());
    return tower ? KZToFlash(tower->mTowerTypeName) : KZFlashValue();
}

KZFlashValue HudTowerUpgradePanel::GetCurrentTowerUpgrade() const {
    const TowerDescription* tower = GetTowerOn(GetPad());
    return tower ? KZFlashValue(static_cast<f64>(tower->mUpgrade)) : KZFlashValue();
}

void HudTowerUpgradePanel::OnPressedTowerUpgrade(const KZString& upgradeType, i32 upgradeLevel) {
    if (!gpGameSession)
        return;
    if (upgradeLevel >= 0)
        gpGameSession->RequestTowerUpgrade(GetPlayer(), upgradeType, static_cast<u16>(upgradeLevel),
                                           mBlockHandle);
    else
        gpGameSession->RequestBoostAuraSelect(GetPlayer(), upgradeType, mBlockHandle);
}

void HudTowerUpgradePanel::OnPressedTowerSell(bool sellAll) {
    if (gpGameSession)
        gpGameSession->RequestTowerSell(GetPlayer(), mBlockHandle, sellAll);
}
