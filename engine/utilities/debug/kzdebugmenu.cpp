/*
 * Holds the open state and the selected row of the cheat menu, announces when it opens or closes,
 * and passes toggles to the cheat manager.
 */
#include "engine/utilities/debug/kzdebugmenu.h"

#include "engine/messages/kzmessagemanager.h"
#include "engine/utilities/debug/kzcheatmanager.h"

#include <algorithm>

KZDebugMenu* gpDebugMenu = nullptr;
KZDevelopmentHUD* gpDevelopmentHUD = nullptr;

void KZDebugMenu::SetOpen(bool isOpen) {
    if (mIsOpen == isOpen)
        return;
    mIsOpen = isOpen;
    constexpr MessageType cType = MessageType::DebugMenuVisibilityChanged;
    gpMessageManager->PostMessageData(GetHandle(), cSubscribers, cType,
                                      gpMessageManager->CreateMessageData(cType, isOpen));
}

void KZDebugMenu::MoveSelection(i32 rows) {
    constexpr i32 cLastRow = std::size(cCheats) - 1;
    // Signed arithmetic makes -1 at row 0 stay at 0 instead of wrapping, so the row remains a
    // valid index into cCheats.
    mSelectedRow = static_cast<u32>(std::clamp(static_cast<i32>(mSelectedRow) + rows, 0, cLastRow));
}

void KZDebugMenu::ToggleSelectedCheat() {
    gpCheatManager->ToggleCheat(cCheats[mSelectedRow]);
}
