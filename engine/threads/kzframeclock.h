#pragma once

// The frame's clock. The End Frame job writes it, so it is constant during Update and Render.

#include "engine/utilities/kztypes.h"

#include <atomic>

inline std::atomic<f64> gGameTime = 0.0; // seconds since the start, as of this frame
inline f32 gFrameDeltaTime = 0.0f;       // the last frame's duration in seconds, at most 1
inline f32 gTimeScale = 1.0f;            // the game speed, which game systems multiply their time by
inline std::atomic<u32> gFrameCounter = 0;

// The fixed steps, which take real time. Only the Update job uses these two.
inline u32 gStepCounter = 0;
inline f32 gStepShare = 1.0f; // of the next one, that has passed by this frame
