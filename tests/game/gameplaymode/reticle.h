#pragma once

// Points at places in a mission as the player does.

#include "engine/graphics/kzgamecamera.h"
#include "game/gameplaymode/gameplaymode.h"
#include "game/gameplaymode/gameplayview.h"
#include "game/gameplaymode/playerreticles.h"
#include "game/graphics/reticleobject.h"
#include "tests/game/gameplaymode/devices.h"

inline ReticleObject& GetReticle(u32 user = 1) {
    return *GetGameplayMode().GetReticles()->Get(user);
}

// Call this once a frame until it returns true, because the reticle rests on the point. It moves the first reticle with
// the mouse, and the second with the stick.
inline bool SteerReticle(const KZVector3& point, u32 user = 1) {
    const KZVector3 right = GetGameplayMode().GetView()->GetCameraComponent()->GetRightAxis();
    const KZVector3 way = point - GetReticle(user).GetPosition();
    const KZVector2 wish(way.Dot(right), way.Dot(KZVector3::cUnitZ.Cross(right)));
    const bool hasArrived = wish.Length() < 8.0f;
    const KZVector2 tilt =
        hasArrived ? KZVector2() : wish.GetNormalized() * std::min(15000 + wish.Length() * 200, 32000.0f);
    if (user == 2)
        GetDevices().SetPad(0, {.mLeftX = static_cast<i16>(tilt.x), .mLeftY = static_cast<i16>(tilt.y)});
    else if (!hasArrived)
        GetDevices().MoveMouse(static_cast<i32>(wish.x / 4), static_cast<i32>(-wish.y / 4));
    return hasArrived;
}
