#include "engine/deviceio/kzinputlayer.h"

#include "engine/core/kzgamemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/deviceio/kzinputlayermanager.h"
#include "engine/ui/debuglogui.h"
#include "engine/ui/kzuimanagerscaleform.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

KZUISceneScaleform* KZInputLayer::FindListener(const KZString& filePath) const {
    const auto scene = std::ranges::find_if(
        mListeners, [&](const KZUISceneScaleform* listener) { return listener->GetFilePath() == filePath; });
    return scene != mListeners.end() ? *scene : nullptr;
}

const KZUISceneScaleform* KZInputLayer::FindMenu() const {
    const auto menu = std::find_if(mListeners.rbegin(), mListeners.rend(),
                                   [](const KZUISceneScaleform* scene) { return scene->IsVisible(); });
    return mKind == KZInputLayerKind::Modal && menu != mListeners.rend() ? *menu : nullptr;
}

bool KZInputLayer::HasListenerForPlayer(u32 player) const {
    return std::ranges::any_of(mListeners, [=](auto* scene) { return scene->IsForPlayer(player); });
}

bool KZInputLayer::HasVisibleListener() const {
    return std::ranges::any_of(mListeners, [](auto* scene) { return scene->IsVisible(); });
}

// This and NotifyListeners loop by index, because a screen may open or close others.
template <class Take>
bool KZInputLayer::Offer(u32 player, Take&& take) {
    for (u32 i = 0; i < mListeners.size(); ++i) {
        KZUISceneScaleform* scene = mListeners[i];
        if (scene->IsVisible() && scene->IsForPlayer(player) && take(scene))
            return true;
    }
    return false;
}

bool KZInputLayer::HandleNavigation(u32 player, u32 direction, bool isPressed) {
    return Offer(player, [=](auto* scene) { return scene->HandleNavigation(direction, isPressed); }) ||
           gpUIManager->SendNavigationToLayer(player, direction, mName, isPressed);
}

bool KZInputLayer::HandleClick(u32 button, bool isPressed) {
    return Offer(1, [=](auto* scene) { return scene->HandleClick(button, isPressed); }) ||
           gpUIManager->SendClickToLayer(button, mName, isPressed);
}

bool KZInputLayer::HandleButton(u32 player, u32 inputCode, bool isPressed) {
    if (mKind == KZInputLayerKind::Passive)
        return false;
    return Offer(player, [=](auto* scene) { return scene->HandleButton(inputCode, isPressed); }) ||
           FindMenu();
}

void KZInputLayer::NotifyListeners(f32 deltaTime) {
    for (u32 i = 0; i < mListeners.size(); ++i)
        mListeners[i]->OnNotify(deltaTime);
}

bool KZInputLayer::UpdateContinuousInput() {
    return FindMenu();
}

bool KZInputLayer::IsBlocking() const {
    return mKind >= KZInputLayerKind::Blocking && HasVisibleListener();
}

// Debug.

bool DebugInputLayer::HandleButton(u32 player, u32 inputCode, bool isPressed) {
    const auto isAsked = [=](KZBindingId id) {
        return isPressed && gpInputBindingTable->IsButtonInBinding(inputCode, id);
    };
    if (gpDebugLogUI && isAsked(KZBindingId::ToggleDebugLog)) {
        gpDebugLogUI->Toggle();
        return true;
    }
    if (isAsked(KZBindingId::ToggleScaleformFocusDisplay)) {
        gpUIManager->ToggleFocusDisplay();
        return true;
    }
    return KZInputLayer::HandleButton(player, inputCode, isPressed);
}

bool DebugInputLayer::IsBlocking() const {
    return std::ranges::any_of(
        mListeners, [](auto* scene) { return scene->IsVisible() && scene->IsBlockingDebugLayer(); });
}

// Game.

bool GameInputLayer::HandleButton(u32 player, u32 inputCode, bool isPressed) {
    if (KZApplicationMode* mode = gpGameManager->GetCurrentMode())
        return mode->OnButtonEvent(player, inputCode, isPressed);
    KZLogPrintf(KZLogCategory::Input, KZLogLevel::Error, "Button event received before Application Mode set");
    return false;
}

bool GameInputLayer::HandleGesture(const KZGestureEvent& gesture) {
    if (KZApplicationMode* mode = gpGameManager->GetCurrentMode())
        return mode->OnGestureEvent(gesture);
    KZLogPrintf(KZLogCategory::Input, KZLogLevel::Error,
                "Gesture event received before Application Mode set");
    return false;
}

bool GameInputLayer::UpdateContinuousInput() {
    KZApplicationMode* mode = gpGameManager->GetCurrentMode();
    if (!mode)
        return false;
    for (const u32 player : {1, 2}) {
        if (!gpInputLayerManager->AnyLayerHasListenerForPlayer(player))
            mode->OnPointerEvent(player);
    }
    return gpInputLayerManager->AnyLayerIsBlocking() || mode->QueryPointer();
}
