/*
 * Moves an actor in a straight line at a constant speed. MoveTo only stores the goal; Update
 * chooses the animation in each frame and calls Advance until the actor is within one unit of the
 * goal on every axis. An attached actor takes its position from its parent instead.
 */
#include "game/examplemode/exampleactor.h"

#include "game/examplemode/exampleactorvisualcomponent.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr f32 cSpeed = 10.0f;

bool IsWithin(const KZVector3& offset, f32 limit) {
    // The limit describes a cube and not a sphere: an offset of (9, 9, 9) is within 10, although
    // its length is about 15.6.
    return std::max({std::abs(offset.x), std::abs(offset.y), std::abs(offset.z)}) <= limit;
}

} // namespace

ExampleActor::ExampleActor() {
    GetWorldPlacement().mPosition = {20.0f, 0.0f, 0.0f};
    GetWorldPlacement().SetOrientation(KZVector3::cUnitX, KZVector3::cUnitZ);
}

void ExampleActor::MoveTo(const KZVector3& target, bool teleport) {
    // An ignored target leaves the previous destination in force, so the actor still finishes that
    // run.
    if (IsWithin(target - GetWorldPlacement().mPosition, 10.0f))
        return;
    mDestination = target;
    mTeleport = teleport;
}

void ExampleActor::Update(f32 deltaTime) {
    if (GetParent())
        UpdateWorldPlacementFromLocalPlacement();
    if (auto* visual = GetComponent<ExampleActorVisualComponent>()) {
        const bool rests = GetParent() || IsWithin(mDestination - GetWorldPlacement().mPosition, 1.0f);
        visual->PlayAnimation(rests ? visual->mIdleAnimation : visual->mChargeAnimation);
        if (!rests)
            Advance(deltaTime);
    }
    KZGameObject3D::Update(deltaTime);
}

void ExampleActor::Advance(f32 deltaTime) {
    KZPlacement& placement = GetWorldPlacement();
    const KZVector3 way = mDestination - placement.mPosition;
    const KZVector3 direction = way.GetNormalized();
    // A direction almost parallel to the up vector gives no usable heading, so the actor then
    // keeps its last orientation.
    if (std::abs(direction.z) < 0.99f)
        placement.SetOrientation(direction, KZVector3::cUnitZ);
    // A long frame must not carry the actor past its destination, or it would run back and forth.
    const f32 step = cSpeed * deltaTime;
    // With 3 units left and a frame of 0.5 seconds, the step is 5, so the actor lands exactly on
    // its destination.
    SetPosition(mTeleport || step >= way.Length() ? mDestination : placement.mPosition + direction * step);
}
