#pragma once

#include "engine/utilities/kztypes.h"

// Moves the music's intensity, which runs from 0 to 100, one fixed step towards the threat of the living mobs.
// Strong mobs, mobs that carry cores and mobs near their exit count most.
f32 StepMusicIntensity(f32 intensity);
