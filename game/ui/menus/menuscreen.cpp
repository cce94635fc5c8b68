#include "game/ui/menus/menuscreen.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/online/kzuserstorage.h"
#include "game/ui/components/minileaderboard.h"
#include "game/ui/gameui.h"

void MenuScreen::RegisterCallbacks(const KZSceneParams& params) {
    VLUISceneScaleform::RegisterCallbacks(params);
    RegisterCallback("OnPressedBack", &MenuScreen::OnBackPressed);
    PushCursor();
}

bool MenuScreen::HandleClick(u32 button, bool isPressed) {
    constexpr u32 cRightButton = 1;
    return button == cRightButton && isPressed && OnBackPressed();
}

bool MenuScreen::OnBackPressed() {
    if (!Leave())
        return false;
    GoBack();
    return true;
}

bool MenuScreen::Leave() {
    if (!IsActive())
        return false;
    InvokeClose();
    return true;
}

bool MenuScreen::HasSavedGame(const KZString& missionId, const KZString& loadoutId,
                              const KZString& difficultyId) const {
    const KZUserStorage* storage = gpOnlineManager->GetUserStorage();
    return storage &&
           storage->RemoteFileExists(GameUI::MakeResumeFileName(missionId, loadoutId, difficultyId));
}

void MenuScreen::Close() {
    Invoke("CleanupFlash");
    VLUISceneScaleform::Close();
    gpObjectManager->AddToDeleteList(std::exchange(mMiniLeaderboard, nullptr));
}

void MenuScreen::AddMiniLeaderboard(const char* path) {
    mMiniLeaderboard = KZCreate<MiniLeaderboard>();
    BindDataMember(path, &mMiniLeaderboard->mClip);
    ShowSelectedLeaderboard();
}

void MenuScreen::ShowSelectedLeaderboard() const {
    const GameSelections& chosen = gpGameUI->mSelections;
    ShowLeaderboard(chosen.mMissionId, chosen.mModeLoadoutId, chosen.mDifficultyId);
}

void MenuScreen::ShowLeaderboard(const KZString& missionId, const KZString& loadoutId,
                                 const KZString& difficultyId) const {
    if (mMiniLeaderboard)
        mMiniLeaderboard->SetLeaderboard(missionId, loadoutId, difficultyId);
}
