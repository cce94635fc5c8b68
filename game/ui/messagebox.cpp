#include "game/ui/messagebox.h"

#include "engine/messages/kzpost.h"
#include "game/ui/gameui.h"
#include "game/ui/uiparams.h"

namespace {

constexpr i32 cAcceptButton = 0;
constexpr i32 cDeclineButton = 1;
constexpr i32 cReadyCheckMilliseconds = 30000;

} // namespace

void MessageBox::RegisterCallbacks(const KZSceneParams& params) {
    VLUISceneScaleform::RegisterCallbacks(params);
    RegisterCallback("OnPressedButton", &MessageBox::OnPressedButton, {"buttonIndex"});
    RegisterCallback("OnTimerExpired", &MessageBox::OnTimerExpired);
    PushCursor();
    if (const auto* record = params.GetRecord<MessageBoxUIParams>()) {
        mAnswerTarget = record->mAnswerTarget;
        InitializeMessageBox(record->mTitle, record->mText, record->mButtonLabels, record->mTimer);
    }
}

void MessageBox::InitializeMessageBox(const KZString& title, const KZString& text,
                                      const KZArray<KZString>& buttonLabels, i32 timer) {
    Invoke("InitializeMessageBox", title, text, buttonLabels, timer);
}

bool MessageBox::OnBackPressed() {
    Invoke("PressBack");
    return true;
}

void MessageBox::OnPressedButton(i32 buttonIndex) {
    InvokeClose();
    if (mAnswerTarget != cNoHandle)
        KZPost<MessageType::MessageBoxButtonPressed>(GetHandle(), mAnswerTarget, buttonIndex);
}

void MessageBox::OnTimerExpired() {
    if (mAnswerTarget != cNoHandle)
        KZPost<MessageType::MessageBoxTimerExpired>(GetHandle(), mAnswerTarget);
}

void MultiplayerReadyCheck::RegisterCallbacks(const KZSceneParams& params) {
    MessageBox::RegisterCallbacks(params);
    InitializeMessageBox("$READY_CHECK_TITLE", "$READY_CHECK_MESSAGE", {"$ACCEPT", "$DECLINE"},
                         cReadyCheckMilliseconds);
}

void MultiplayerReadyCheck::OnPressedButton(i32 buttonIndex) {
    MessageBox::OnPressedButton(buttonIndex);
    KZPost<MessageType::MultiplayerReadyCheck>(GetHandle(), cSubscribers, buttonIndex == cAcceptButton);
}

void MultiplayerReadyCheck::OnTimerExpired() {
    MessageBox::OnTimerExpired();
    OnPressedButton(cDeclineButton);
    gpGameUI->OpenMessageBox("$MP_WAITING_TITLE", "$MP_READY_CHECK_EXPIRED", {"$OK"});
}
