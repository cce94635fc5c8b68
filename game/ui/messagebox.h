#pragma once

// The game's modal dialog. Its parameters are MessageBoxUIParams, and its answer is a message to their target.

#include "game/ui/vluiscenescaleform.h"

class MessageBox : public VLUISceneScaleform {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    // The back button answers with the last button, which is the harmless one, as soon as that can be pressed.
    bool OnBackPressed() override;

protected:
    void InitializeMessageBox(const KZString& title, const KZString& text,
                              const KZArray<KZString>& buttonLabels, i32 timer);
    virtual void OnPressedButton(i32 buttonIndex);
    virtual void OnTimerExpired();

private:
    RuntimeHandle mAnswerTarget = cNoHandle;

    KZ_CLASS(MessageBox, VLUISceneScaleform)
};

// Asks whether the player is ready for a match, and broadcasts the answer as MultiplayerReadyCheck.
class MultiplayerReadyCheck : public MessageBox {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;

private:
    void OnPressedButton(i32 buttonIndex) override;
    void OnTimerExpired() override;

    KZ_CLASS(MultiplayerReadyCheck, MessageBox)
};
