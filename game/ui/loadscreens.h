#pragma once

// The screens that stand before play begins or goes on. Their messages may arrive before their movies have
// loaded, and are then acted on as soon as they have.

#include "game/ui/journaltext.h"
#include "game/ui/vluiscenescaleform.h"

#include <optional>

// Shows the mission's journal while it loads. When the world is ready, any button starts play; in a network game
// play starts once all players have loaded.
class MissionLoad : public VLUISceneScaleform {
public:
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void RegisterCallbacks(const KZSceneParams& params) override;
    bool HandleButton(u32 inputCode, bool isPressed) override;
    bool HandleClick(u32 button, bool isPressed) override { return HandleButton(button, isPressed); }
    void OnNotify(f32 deltaTime) override;

private:
    void SetUpJournal();
    void Proceed();
    void StartPlay();

    bool mIsWorldReady = false;
    bool mAreAllPlayersReady = false;
    std::optional<JournalText> mJournal;

    KZ_CLASS(MissionLoad, VLUISceneScaleform)
};

// Covers the world while the game goes back to a checkpoint.
class CheckpointLoad : public VLUISceneScaleform {
public:
    void RegisterMessages() override;
    void RegisterCallbacks(const KZSceneParams& params) override;
    void HandleMessage(KZMessage* message) override;
    void OnOpenComplete() override { mHidesLevel = true; }
    bool HidesLevel() const { return mHidesLevel; }

private:
    bool mHidesLevel = false;

    KZ_CLASS(CheckpointLoad, VLUISceneScaleform)
};

// Holds a paused game until the player presses a button, or until all players of a network game have.
class Intro : public VLUISceneScaleform {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    void HandleMessage(KZMessage* message) override;
    bool HandleButton(u32 inputCode, bool isPressed) override;
    bool HandleClick(u32 button, bool isPressed) override;
    void OnCloseComplete() override;

    KZ_CLASS(Intro, VLUISceneScaleform)
};
