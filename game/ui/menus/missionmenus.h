#pragma once

// The menus on the way into a mission: chapter, mission, mode and difficulty, and then commander and items. They
// keep the player's choices in the hub.

#include "game/ui/menus/menuscreen.h"

struct CampaignDescription;
struct ChapterDescription;

// Its parameters may name a CampaignDescription, which then stands in for an empty campaign id.
class ChapterSelect : public MenuScreen {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;

private:
    void GoBack() override;
    KZFlashValue GetCampaignName(const KZFlashParams& params) const;
    KZFlashValue FindChaptersInCampaign(const KZFlashParams& params);
    KZString GetDefaultChapterId() const;
    void SetDefaultChapterId(const KZString& chapterId);
    template <KZString ChapterDescription::*Member>
    KZFlashValue GetChapterText(const KZFlashParams& params) const;
    void OnPressedPlay(const KZString& /*chapterId*/) { Leave(); }

    const CampaignDescription* mCampaign = nullptr;
    KZArray<const ChapterDescription*> mChapters; // as the movie last asked for them

    KZ_CLASS(ChapterSelect, VLUISceneScaleform)
};

class MissionSelect : public MenuScreen {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;

private:
    void GoBack() override;
    KZFlashValue GetChapterSWF(const KZFlashParams& params) const;
    bool IsMissionWon(const KZString& missionId) const;
    void OnPressedChapterChange(const KZString& newChapterId);
    void OnPressedPlay(const KZString& missionId);

    KZ_CLASS(MissionSelect, VLUISceneScaleform)
};

// A menu from which the selected mission can start.
class LaunchScreen : public MenuScreen {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    void HandleMessage(KZMessage* message) override;

protected:
    // The answer to the question whether a saved game shall be resumed.
    virtual void OnResumeAnswered(bool resume) = 0;
    void LoadSelectedMission(bool resume) const;

private:
    void OnPressedChapterChange(i32 delta);
};

// Offers to resume a saved game of the chosen mission, mode and difficulty.
class MissionMode : public LaunchScreen {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    bool OnNextPressed() override;

private:
    void GoBack() override;
    void OnResumeAnswered(bool resume) override;
    void OnPressedLaunch(const KZString& missionId, const KZString& loadoutId, const KZString& difficultyId);

    KZ_CLASS(MissionMode, VLUISceneScaleform)
};

// In a network game its launch reports the player as ready.
class MissionLoadout : public LaunchScreen {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    bool OnNextPressed() override;

private:
    void GoBack() override;
    void OnResumeAnswered(bool resume) override { Launch(resume); }
    KZString GetMissionId() const;
    void OnUpdateSelection(const KZFlashParams& params);
    void Launch(bool resume);

    KZ_CLASS(MissionLoadout, VLUISceneScaleform)
};
