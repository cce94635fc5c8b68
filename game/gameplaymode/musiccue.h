#pragma once

#include "engine/audio/kzaudiomanager.h"

// The entries of the game's cue table that the modes play as music.
enum class MusicCue : u32 { Defeat = 1, Victory = 3, Combat = 5, Menu = 8 };

inline void PlayMusic(MusicCue cue) {
    gpAudioManager->SetMusicCue(static_cast<u32>(cue));
    gpAudioManager->SetMusicEnabled(true);
}
