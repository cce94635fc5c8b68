#pragma once

// The base of the menus. It frees the cursor, and leads the movie's "OnPressedBack", the binding NavBack and the
// right mouse button to one function. A menu may also show a small leaderboard.

#include "game/ui/vluiscenescaleform.h"

class MiniLeaderboard;

class MenuScreen : public VLUISceneScaleform {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    bool HandleClick(u32 button, bool isPressed) override;
    bool OnBackPressed() override;
    void Close() override;

protected:
    // Opens the screen that lies on the way back. This one has begun to close.
    virtual void GoBack() = 0;
    // Begins to close the screen. Returns false if it is closing already, so that a press counts only once.
    bool Leave();
    bool HasSavedGame(const KZString& missionId, const KZString& loadoutId,
                      const KZString& difficultyId) const;

    // The path names the panel's clip. It begins with the board of the player's current choices.
    void AddMiniLeaderboard(const char* path);
    void ShowSelectedLeaderboard() const;
    void ShowLeaderboard(const KZString& missionId, const KZString& loadoutId,
                         const KZString& difficultyId) const;

private:
    KZSafePtr<MiniLeaderboard> mMiniLeaderboard;
};
