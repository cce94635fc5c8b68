#pragma once

// The projectiles of one controller. Those that have landed are fired again, so a tower that fires steadily
// creates no objects after its first few shots. Only CountHeadingFor and HasFlying may run in a slice.

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kzsafeptr.h"

class KZGameObject3D;
class KZSerializeContext;
class KZStream;
class Projectile;
class TowerController;

class ProjectilePool {
public:
    explicit ProjectilePool(TowerController* owner) : mOwner(owner) {}
    // Deletes the idle projectiles. The active ones finish their flights and then delete themselves.
    ~ProjectilePool();

    // Creates an idle projectile ahead of the first shot. Returns null when the weapon names no known type.
    Projectile* AddAvailable();
    // Returns an active projectile at the tower's fire point, headed like the turret, or null.
    Projectile* Take();
    void Reclaim(Projectile* projectile);
    void DeleteActive();

    bool HasFlying() const;
    // The projectiles that are still on their way to the target.
    u32 CountHeadingFor(const KZGameObject3D* target) const;

    // Stores the active projectiles, and becomes their owner again when they are read.
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting);

private:
    void Adopt(Projectile* projectile);

    TowerController* mOwner;
    KZArray<KZSafePtr<Projectile>> mActive;
    KZArray<KZSafePtr<Projectile>> mAvailable;
};
