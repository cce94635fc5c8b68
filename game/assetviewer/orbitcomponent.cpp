/*
 * Moves its owner in a circle around a centre while the height swings, and keeps it facing that
 * centre.
 */
#include "game/assetviewer/orbitcomponent.h"

#include "engine/core/kzgameobject3d.h"
#include "engine/utilities/kzcheckedcast.h"

#include <cmath>
#include <numbers>

void OrbitComponent::Update(f32 deltaTime) {
    auto* owner = KZCheckedCast<KZGameObject3D>(GetOwner());
    if (!owner)
        return;
    constexpr f32 cTurn = 2.0f * std::numbers::pi_v<f32>;
    mTime += deltaTime;
    // The speed counts turns per second: 0.25 after 2 seconds gives half a turn.
    const f32 angle = cTurn * mSpeed * mTime;
    const KZVector3 offset(mRadius * std::cos(angle), mRadius * std::sin(angle),
                           mHeight * std::cos(cTurn * mHeightSpeed * mTime));
    owner->GetWorldPlacement().SetOrientation(-offset.GetNormalized(), KZVector3::cUnitZ);
    owner->SetPosition(mCenter + offset);
}
