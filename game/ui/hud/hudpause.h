#pragma once

// The menu of a paused mission. A choice that leaves the mission is confirmed in a message box, and is carried
// out when the screen has closed. Closing always ends the pause.

#include "game/ui/vluiscenescaleform.h"

class HudPause : public VLUISceneScaleform {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    void HandleMessage(KZMessage* message) override;
    bool HandleButton(u32 inputCode, bool isPressed) override;
    bool OnBackPressed() override;
    void OnCloseComplete() override;

private:
    enum class Action { Resume, Restart, ExitToChapter, ExitToMainMenu, ExitToDesktop };

    void OnPressedResume();
    // The subject is the middle of the keys of the box's title and text.
    void Confirm(Action action, const char* subject);

    Action mPendingAction = Action::Resume;

    KZ_CLASS(HudPause, VLUISceneScaleform)
};
