#include "game/gameplaymode/pointing.h"

#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/math/kzrays.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/towers/boosttower.h"
#include "game/core/towers/tower.h"
#include "game/core/world/gameworld.h"

#include <algorithm>

namespace {

constexpr u32 cPickEverything = 0xFFFF;
constexpr u32 cPickedBlocks = 0x207; // housings, floor, pads and pointer targets

// A boost tower covers its pad but for the rim, and carries another one.
BuildableBlock* GetTopPad(BuildableBlock* pad) {
    const BoostTower* boostTower = pad->GetOccupantBoostTower();
    return boostTower && boostTower->IsDeployed() && boostTower->GetBoostBlock() ? boostTower->GetBoostBlock()
                                                                                 : pad;
}

f32 GetDistance(const BuildableBlock& pad, const KZVector3& point) {
    const KZBoundingBox box = GameWorld::GetBlockBounds(pad, pad.GetPosition());
    const auto getGap = [](f32 value, f32 min, f32 max) { return value - KZClamp(value, min, max); };
    return KZVector3(getGap(point.x, box.mMin.x, box.mMax.x), getGap(point.y, box.mMin.y, box.mMax.y),
                     getGap(point.z, box.mMin.z, box.mMax.z))
        .Length();
}

} // namespace

KZGameObject3D* PickTarget(const GameWorld& world, const KZVector3& eye, const KZVector3& direction,
                           KZVector3* hitPoint) {
    KZRayPickResult ray;
    ray.mOrigin = eye;
    ray.mDirection = direction;
    if (world.RayCast(ray, cPickEverything, cPickedBlocks))
        *hitPoint = ray.mHitPoint;
    else if (direction.z < 0.0f) // Over empty space, the ring crosses the gaps of the level at height 0.
        *hitPoint = eye - direction * (eye.z / direction.z);

    auto* target = dynamic_cast<KZGameObject3D*>(ray.mObjectHit);
    for (BuildableBlock* pad : world.mBuildableBlocks) {
        Tower* tower = pad ? pad->GetOccupantTower() : nullptr;
        const KZGrannyDrawable* model = tower ? tower->GetModelInstance() : nullptr;
        if (model && model->IsEnabled() && model->HitTest(ray))
            target = pad;
    }
    auto* pad = dynamic_cast<BuildableBlock*>(target);
    return pad ? GetTopPad(pad) : target;
}

bool IsSelectable(const KZGameObject3D* target) {
    const auto* block = dynamic_cast<const Block*>(target);
    return block && (block->HasPointerTargetFlag() || dynamic_cast<const BuildableBlock*>(block));
}

BuildableBlock* FindPadInRing(const GameWorld& world, const KZVector3& centre, f32 radius,
                              u32 playerPermissions) {
    BuildableBlock* nearest = nullptr;
    for (BuildableBlock* pad : world.mBuildableBlocks) {
        if (!pad || !(pad->mPlayerPermissions & playerPermissions) ||
            !pad->HasAttributeFlag(BlockAttributeFlags::Buildable) ||
            pad->GetBuildState() == BuildState::NotBuildable)
            continue;
        if (const f32 distance = GetDistance(*pad, centre); distance < radius) {
            radius = distance;
            nearest = pad;
        }
    }
    return nearest ? GetTopPad(nearest) : nullptr;
}
