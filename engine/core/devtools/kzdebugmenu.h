#pragma once

#include "engine/messages/kzmessagetarget.h"

// The debug menu is drawn over the game and has one row for each cheat. While it is open, cameras and
// gestures ignore input. Use it in the Update job.
class KZDebugMenu : public KZMessageTarget {
public:
    bool IsOpen() const { return mIsOpen; }
    // Posts DebugMenuVisibilityChanged if the state changes.
    void SetOpen(bool isOpen);

    // A negative number moves up. The selection stops at the first and the last row.
    void MoveSelection(i32 rows);
    void ToggleSelectedCheat();

    // Draws each cheat's code and state while the menu is open. Call it once per frame.
    void Draw();

    f32 mScrollLimit = 0.95f; // the fraction of the screen's height that rows may fill

private:
    bool mIsOpen = false;
    u32 mSelectedRow = 0;

    KZ_CLASS(KZDebugMenu, KZMessageTarget)
};

// A placeholder class that displays nothing.
class KZDevelopmentHUD : public KZTypedClass {
    KZ_CLASS(KZDevelopmentHUD, KZTypedClass)
};

extern KZDebugMenu* gpDebugMenu;
extern KZDevelopmentHUD* gpDevelopmentHUD;
