#pragma once

// The four volumes that a player can set. They are kept in the user settings, under the names of the members, and
// take the place of those in the engine settings. The audio manager reads the user's when the engine settings have
// loaded. Update job only.

#include "engine/graphics/kzenginesettings.h"

struct KZVolume {
    const char* mName;
    f32 KZAudioManagerSettings::*mValue;
};

constexpr KZVolume cVolumes[] = {{"mMasterVolume", &KZAudioManagerSettings::mMasterVolume},
                                 {"mMusicVolume", &KZAudioManagerSettings::mMusicVolume},
                                 {"mEffectsVolume", &KZAudioManagerSettings::mEffectsVolume},
                                 {"mDialogueVolume", &KZAudioManagerSettings::mDialogueVolume}};

void KZLoadUserVolumes(KZAudioManagerSettings* settings);
bool KZSaveUserVolumes(const KZAudioManagerSettings& settings);
