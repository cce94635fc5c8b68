#pragma once

// What weapons ask about a target, which is a mob, a power core or a tower, and how they hurt it. The
// questions only read, so parallel slices may ask them.

#include "engine/core/auras/kzaurasystem.h"
#include "engine/core/kzgameobject3d.h"

class Mob;
class PowerCore;

// Both return null for null and for an object of another class.
Mob* AsMob(KZGameObject3D* target);
PowerCore* AsPowerCore(KZGameObject3D* target);
// Asserts for an object that is none of the three kinds.
bool IsRecognizedTarget(const KZGameObject3D* target);

inline const KZVector3& GetPosition(const KZGameObject3D* object) {
    return object->GetWorldPlacement().mPosition;
}
inline f32 GetSquaredDistance(const KZGameObject3D* a, const KZGameObject3D* b) {
    return (GetPosition(a) - GetPosition(b)).LengthSquared();
}
// Whether the object belongs to one of the players of the mask.
inline bool IsAssociatedWith(const KZGameObject3D* object, u32 players) {
    return static_cast<u32>(object->mPlayerPermissions) & players;
}

// The bone of that name, else "b_root", else -1.
i32 FindTargetBone(KZGameObject3D* target, const KZString& name);
// The target's own position stands in for a missing bone.
KZVector3 GetTargetNodePosition(KZGameObject3D* target, const KZString& name);

// A unit vector and a speed. Both are zero for a target that cannot move.
KZVector3 GetTargetDirection(KZGameObject3D* target);
f32 GetTargetSpeed(KZGameObject3D* target);
KZVector3 PredictTargetPosition(KZGameObject3D* target, f32 seconds);

// Where a shot from the first point meets the mob's shield, as an offset from the point that it aims at.
KZVector3 GetShieldImpactOffset(const Mob& mob, const KZVector3& from, const KZVector3& aimPoint);

// Gives a weapon's owner the three shield properties, each with a base of 0, and reads them back.
void ClearShieldValues(KZGameObject* owner);
KZAuraShieldValues GetShieldValues(KZGameObject* owner);

// One hit, on its way from a weapon to a target or to the projectile that will carry it.
struct WeaponHit {
    RuntimeHandle mSender = cNoHandle;
    RuntimeHandle mTarget = cNoHandle;
    u32 mPlayerId = 0;
    KZAuraShieldValues mShield;

    void ApplyAuras(const KZArray<KZOwned<KZAuraReference>>& auras, f32 factor) const;
    // Posts nothing for damage of 0 or less.
    void ApplyDamage(f32 damage) const;

    // Fills the fields that the damage payload and the projectile payload share.
    template <class Payload>
    void Describe(f32 damage, Payload* payload) const {
        payload->mDamage = damage;
        payload->mPlayerId = mPlayerId;
        payload->mShieldBonusDamage = mShield.mBonusDamage;
        payload->mShieldEffectiveness = mShield.mEffectiveness;
        payload->mShieldPenetrationPercentage = mShield.mPenetrationPercentage;
    }
};

// Stacks the auras on the object, which also counts as their source.
void StackAurasOnSelf(const KZGameObject& object, const KZArray<KZOwned<KZAuraReference>>& auras);
