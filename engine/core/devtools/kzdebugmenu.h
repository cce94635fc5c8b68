#pragma once

#include "engine/messages/kzmessagetarget.h"

// The developers' menu over the game: one row for each cheat. While it is open, cameras and gestures leave
// the input to it. Used in the Update job.
class KZDebugMenu : public KZMessageTarget {
public:
    bool IsOpen() const { return mIsOpen; }
    // Tells all subscribers of DebugMenuVisibilityChanged.
    void SetOpen(bool isOpen);

    // Up for a negative number; stops at the first and the last row.
    void MoveSelection(i32 rows);
    void ToggleSelectedCheat();

    // Once a frame: while open, each row with the cheat's code and state.
    void Draw();

    f32 mScrollLimit = 0.95f; // the part of the screen's height that rows may fill

private:
    bool mIsOpen = false;
    u32 mSelectedRow = 0;

    KZ_CLASS(KZDebugMenu, KZMessageTarget)
};

// Holds the place of a display that has nothing to show.
class KZDevelopmentHUD : public KZTypedClass {
    KZ_CLASS(KZDevelopmentHUD, KZTypedClass)
};

extern KZDebugMenu* gpDebugMenu;
extern KZDevelopmentHUD* gpDevelopmentHUD;
