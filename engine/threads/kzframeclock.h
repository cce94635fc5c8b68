#pragma once

// The frame's clock. The End Frame job writes it, so it stands still during Update and Render.

#include "engine/utilities/kztypes.h"

#include <atomic>

inline std::atomic<f64> gGameTime = 0.0; // seconds since the start, as of this frame
inline f32 gFrameDeltaTime = 0.0f;       // seconds that the last frame took, 1 at most
inline f32 gTimeScale = 1.0f;            // the game's speed, for game systems to multiply by
inline std::atomic<u32> gFrameCounter = 0;
