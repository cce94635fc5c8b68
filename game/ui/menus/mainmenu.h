#pragma once

// The root of the menus.

#include "game/ui/menus/menuscreen.h"

class MainMenu : public MenuScreen {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    bool OnBackPressed() override { return false; }

private:
    void GoBack() override {}
    void OpenCampaign(const KZString& campaignId, const KZString& chapterId);
    void OnPressedMultiplayer(bool withFriend);
    void OnPressedExit();

    KZ_CLASS(MainMenu, VLUISceneScaleform)
};
