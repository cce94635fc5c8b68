#pragma once

// The information screens, which open from the main menu or over a paused mission, and the background of all menus.

#include "game/ui/menus/menuscreen.h"

class ShellBackground : public VLUISceneScaleform {
    KZ_CLASS(ShellBackground, VLUISceneScaleform)
};

// Brings the background with it, and goes back to the main menu or to the mission.
class ShellScreen : public MenuScreen {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;

private:
    void GoBack() override;
};

class Credits : public ShellScreen {
    KZ_CLASS(Credits, VLUISceneScaleform)
};

class HowToPlay : public ShellScreen {
    KZ_CLASS(HowToPlay, VLUISceneScaleform)
};

class OptionsControls : public ShellScreen {
    KZ_CLASS(OptionsControls, VLUISceneScaleform)
};

// Its movie shows and sets the volumes, from 0 to 1 and in the order of cVolumes. They are set by ear: the music plays even
// over a paused mission, and the volumes of effects and voices have a sample.
class OptionsSettings : public ShellScreen {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    void Close() override;

private:
    KZArray<f32> GetVolumes() const;
    void SetVolume(u32 index, f32 volume);
    void PlaySample(u32 index);

    bool mIsChanged = false;
    u64 mSample = 0;

    KZ_CLASS(OptionsSettings, VLUISceneScaleform)
};

class ReportABug : public ShellScreen {
    KZ_CLASS(ReportABug, VLUISceneScaleform)
};

// A screen whose movie lists what the callback "GetEntries" takes from the game's descriptions, so that it stays
// true when they change.
class ListScreen : public ShellScreen {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;

private:
    virtual KZFlashValue GetEntries() const = 0;
};

// Its entries are {name, type, text, icon, levels: [{name, icon, cost, damage, range}]}.
class TowerEncyclopedia : public ListScreen {
    KZFlashValue GetEntries() const override;

    KZ_CLASS(TowerEncyclopedia, VLUISceneScaleform)
};

// Its entries are {name, type, text, icon, health, speed, cores, reward}.
class AlienEncyclopedia : public ListScreen {
    KZFlashValue GetEntries() const override;

    KZ_CLASS(AlienEncyclopedia, VLUISceneScaleform)
};

// Its entries are {name, text, icon, achieved}.
class Achievements : public ListScreen {
    KZFlashValue GetEntries() const override;

    KZ_CLASS(Achievements, VLUISceneScaleform)
};

class MultiplayerPreferences : public MenuScreen {
    void GoBack() override;

    KZ_CLASS(MultiplayerPreferences, VLUISceneScaleform)
};
