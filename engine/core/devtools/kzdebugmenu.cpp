#include "engine/core/devtools/kzdebugmenu.h"

#include "engine/core/devtools/kzcheatmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/messages/kzpost.h"

#include <algorithm>

KZDebugMenu* gpDebugMenu = nullptr;
KZDevelopmentHUD* gpDevelopmentHUD = nullptr;

void KZDebugMenu::SetOpen(bool isOpen) {
    if (mIsOpen == isOpen)
        return;
    mIsOpen = isOpen;
    constexpr MessageType cType = MessageType::DebugMenuVisibilityChanged;
    KZPost<cType>(GetHandle(), cSubscribers, isOpen);
}

void KZDebugMenu::MoveSelection(i32 rows) {
    constexpr i32 cLastRow = std::size(cCheats) - 1;
    mSelectedRow = static_cast<u32>(std::clamp(static_cast<i32>(mSelectedRow) + rows, 0, cLastRow));
}

void KZDebugMenu::ToggleSelectedCheat() {
    gpCheatManager->ToggleCheat(cCheats[mSelectedRow]);
}

void KZDebugMenu::Draw() {
    KZDebugPrimitiveDrawable* drawable = gpGraphicsManager->GetDebugScreenDrawable();
    if (!mIsOpen || !drawable)
        return;
    // Scroll so that the selected row stays visible.
    constexpr f32 cRowHeight = 0.1f;
    const u32 visibleRows = std::max(static_cast<u32>(2 * mScrollLimit / cRowHeight), 1u);
    const u32 first = mSelectedRow < visibleRows ? 0 : mSelectedRow - visibleRows + 1;
    for (u32 row = first; row < std::min<u32>(first + visibleRows, std::size(cCheats)); ++row) {
        const KZColor color = row == mSelectedRow ? KZColor{0.95f, 0.64f, 0.24f, 1} : KZColor::cWhite;
        drawable->AddScreenText(
            {-0.9f, mScrollLimit - static_cast<f32>(row - first) * cRowHeight}, cRowHeight * 0.7f,
            KZFormat("%u/%d", static_cast<u32>(cCheats[row]), gpCheatManager->IsCheatOn(cCheats[row])),
            color);
    }
}
