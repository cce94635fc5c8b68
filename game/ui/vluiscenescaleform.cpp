#include "game/ui/vluiscenescaleform.h"

#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kzsettingspayloads.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kzplayers.h"

void VLUISceneScaleform::RegisterCallbacks(const KZSceneParams& params) {
    KZUISceneScaleform::RegisterCallbacks(params);
    RegisterCallback("OnCloseComplete", &VLUISceneScaleform::OnCloseComplete);
    RegisterCallback("OnOpenComplete", &VLUISceneScaleform::OnOpenComplete);
    RegisterCallback("OnClose", &VLUISceneScaleform::RequestClose);
}

bool VLUISceneScaleform::HandleButton(u32 inputCode, bool isPressed) {
    if (!isPressed || !IsActive())
        return false;
    return (gpInputBindingTable->IsButtonInBinding(inputCode, KZBindingId::NavBack) && OnBackPressed()) ||
           (gpInputBindingTable->IsButtonInBinding(inputCode, KZBindingId::NavNext) && OnNextPressed());
}

void VLUISceneScaleform::InvokeClose() {
    if (IsOpen()) {
        Invoke("Close");
        return;
    }
    mIsClosing = true;
    RemoveFromUI();
}

void VLUISceneScaleform::RequestClose() {
    PopCursor();
    mIsClosing = true;
}

void VLUISceneScaleform::Unload() {
    // A scene that is removed without closing must still restore the cursor.
    PopCursor();
    mIsClosing = true;
    KZUISceneScaleform::Unload();
}

void VLUISceneScaleform::PushCursor() {
    PushCursor(KZCursorParams());
}

void VLUISceneScaleform::PushCursor(const KZRectInt& rectangle) {
    KZCursorParams params;
    params.mClipToCustomBounds = true;
    params.mCustomClipRect = rectangle;
    PushCursor(params);
}

void VLUISceneScaleform::PushCursor(const KZCursorParams& params) {
    PopCursor();
    KZMessageData_CursorParams payload;
    payload.mCursorParams = params;
    KZPost<MessageType::PushCursorParams>(GetHandle(), cSubscribers, payload);
    mHasPushedCursor = true;
}

void VLUISceneScaleform::PopCursor() {
    if (std::exchange(mHasPushedCursor, false))
        KZPost<MessageType::PopCursorParams>(GetHandle(), cSubscribers);
}

bool VLUISceneScaleform::IsMultiplayerGame() {
    return IsOnline();
}

bool VLUISceneScaleform::IsMultiplayerHost() {
    return IsOnline() && IsAuthority();
}

void VLUISceneScaleform::LeaveNetworkGame() {
    if (KZNetworkGame* game = KZGetNetworkGame(); game && game->GetNumConnections() > 0)
        game->Reset();
}

void VLUISceneScaleform::RequestMode(KZApplicationModeId mode) const {
    KZPost<MessageType::SetApplicationMode>(GetHandle(), cGameManagerHandle, static_cast<i32>(mode));
}
