#pragma once

// Actions on an animation or a particle effect. Mission events and messages both use them.

#include "engine/fileio/kzenum.h"

KZ_ENUM(KZAnimationAction, u8, Play, Stop);
KZ_ENUM(KZAnimationLoopState, u8, AsAnimation, Once, Loop);
KZ_ENUM(KZParticleEffectAction, u8, Start, Stop);
