#pragma once

// What to do with an animation or a particle effect: mission events and messages say it alike.

#include "engine/fileio/kzenum.h"

KZ_ENUM(KZAnimationAction, u8, Play, Stop);
KZ_ENUM(KZAnimationLoopState, u8, AsAnimation, Once, Loop);
KZ_ENUM(KZParticleEffectAction, u8, Start, Stop);
