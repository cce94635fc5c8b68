#pragma once

// A character that runs to a destination and idles there. One that is attached to another object is carried
// instead. It needs an ExampleActorVisualComponent, and stands still without one.

#include "engine/core/kzgameobject3d.h"

class ExampleActor : public KZGameObject3D {
public:
    ExampleActor();

    // Ignores a target within 10 units on every axis. With teleport, the next update jumps there.
    void MoveTo(const KZVector3& target, bool teleport);

    void Update(f32 deltaTime) override;

private:
    void Advance(f32 deltaTime);

    KZVector3 mDestination = KZVector3::cUnitX;
    bool mTeleport = false;

    KZ_CLASS(ExampleActor, KZGameObject3D)
};
