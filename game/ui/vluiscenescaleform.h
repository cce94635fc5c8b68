#pragma once

// The base of the game's screens. It adds the closing protocol: InvokeClose asks the movie to close, the movie
// reports "OnClose" as it begins and "OnCloseComplete" when it has finished, and the scene is then removed.

#include "engine/ui/kzuiscenescaleform.h"

enum class KZApplicationModeId : u32;
struct KZCursorParams;
struct KZRectInt;

class VLUISceneScaleform : public KZUISceneScaleform {
public:
    bool IsClosing() const { return mIsClosing; }
    // Open, and not closing.
    bool IsActive() const { return IsOpen() && !mIsClosing; }
    // A scene whose movie is still loading is removed at once.
    void InvokeClose();

    // Whether another machine takes part, and whether this one then hosts the game.
    static bool IsMultiplayerGame();
    static bool IsMultiplayerHost();

    // Offers the bindings NavBack and NavNext to OnBackPressed and OnNextPressed.
    bool HandleButton(u32 inputCode, bool isPressed) override;
    void RegisterCallbacks(const KZSceneParams& params) override;
    void Unload() override;

    virtual void RequestClose();
    virtual bool OnBackPressed() { return false; }
    virtual bool OnNextPressed() { return false; }
    virtual void OnCloseComplete() { RemoveFromUI(); }
    virtual void OnOpenComplete() {}

protected:
    // Does nothing while no other machine is connected.
    static void LeaveNetworkGame();
    // The mode changes at the end of the frame.
    void RequestMode(KZApplicationModeId mode) const;

    // Shows a free cursor, or one that is confined to a rectangle of the screen, until the scene closes.
    void PushCursor();
    void PushCursor(const KZRectInt& rectangle);

private:
    void PushCursor(const KZCursorParams& params);
    void PopCursor();

    bool mIsClosing = false;
    bool mHasPushedCursor = false;

    KZ_CLASS(VLUISceneScaleform, KZUISceneScaleform)
};
