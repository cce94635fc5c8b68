// How a projectile is launched, and how it moves in each fixed step until it detonates.

#include "game/core/weapons/projectile.h"

#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/math/kzrandom.h"
#include "game/core/mobs/mob.h"
#include "game/core/weapons/targets.h"

#include <algorithm>

namespace {

constexpr f32 cMaxHomingTurn = 0.5235988f; // radians in one step
constexpr f32 cArmingDistance = 30.0f;
constexpr f32 cMaxHomingTime = 10.0f;
constexpr f32 cSteeringRate = 1.570795f; // radians per second, for aimed shots on their way down
constexpr f32 cTossDrop = 40.0f;         // A free flight ends about this far below its start.

f32 DrawBetween(f32 minimum, f32 maximum) {
    return minimum + gpRandom->NextFraction() * (maximum - minimum);
}

KZVector3 GetLaunchDirection(f32 heading, f32 pitch) {
    return KZVector3(std::sin(heading), std::cos(heading), std::sin(pitch)).GetNormalized();
}

KZVector3 Flatten(const KZVector3& vector) {
    return {vector.x, vector.y, 0.0f};
}

KZVector3 TurnAboutZ(const KZVector3& vector, f32 angle) {
    const f32 sine = std::sin(angle), cosine = std::cos(angle);
    return {vector.x * cosine - vector.y * sine, vector.x * sine + vector.y * cosine, vector.z};
}

} // namespace

// A projectile's model flies along its -Y axis.
void Projectile::Place(const KZVector3& position, const KZVector3& direction) {
    KZPlacement& placement = GetWorldPlacement();
    if (direction != KZVector3::cZero) {
        placement.mForward = -direction.GetNormalized();
        const KZVector3 right = placement.mForward.Cross(KZVector3::cUnitZ);
        placement.mRight = right.LengthSquared() > 1e-10f ? right.GetNormalized() : KZVector3::cUnitX;
        placement.mUp = placement.mRight.Cross(placement.mForward);
    }
    SetPosition(position);
}

void Projectile::Launch() {
    mLastDistance = 100000.0f;
    mElapsed = 0.0f;
    mArmed = false;
    mPreImpactDone = false;
    mVelocityScale = 1.0f;
    if (IsLockOn())
        LaunchLockOn();
    else if (mAimed)
        LaunchAimed();
    else
        LaunchFree();
    SetVelocity(mFlightVelocity);
}

void Projectile::UpdateFlight(f32 deltaTime) {
    if (deltaTime <= 0.0f)
        return;
    if (IsLockOn())
        StepLockOn(deltaTime);
    else if (mAimed)
        StepAimed(deltaTime);
    else
        StepFree(deltaTime);
    SetVelocity(mFlightVelocity);
}

// Lock-on flight.

void Projectile::MeasureBoneHeight() {
    KZVector3 bone;
    const bool hasBone = mTarget && mTarget->GetBonePositionByIndex(mBoneIndex, &bone);
    mBoneHeight = hasBone ? bone.z - GetPosition(mTarget).z : 0.0f;
}

// A shot whose target has gone since it was fired still leaves, for the place where the target was last seen.
void Projectile::LaunchLockOn() {
    const ProjectileDescription& description = *mDescription;
    mBoneIndex = mTarget ? FindTargetBone(mTarget, description.mMobTargetNodeName) : -1;
    MeasureBoneHeight();
    mSpeed = DrawBetween(description.mMinFireSpeed, description.mMaxFireSpeed);
    mPitch = DrawBetween(description.mMinFireAngle, description.mMaxFireAngle) * cDegreesToRadians;
    const KZVector3 direction = GetLaunchDirection(mHeading, mPitch);
    Place(GetPosition(this), direction);
    mDirection = -direction;
    mFlightVelocity = direction * mSpeed;
}

void Projectile::StepLockOn(f32 deltaTime) {
    if (mTarget)
        mTargetPosition = GetPosition(mTarget);
    const f32 straightTime = KZClamp(mDescription->mLaunchStageTime - mElapsed, 0.0f, deltaTime);
    if (straightTime > 0.0f)
        SetPosition(GetPosition(this) + mFlightVelocity * straightTime);
    if (deltaTime > straightTime)
        StepHoming(deltaTime - straightTime);
}

void Projectile::StepHoming(f32 deltaTime) {
    const KZVector3 start = GetPosition(this);
    KZVector3 end = start + mFlightVelocity * deltaTime;
    KZVector3 aimPoint = mTargetPosition;
    if (mTarget) {
        const f32 speed = mFlightVelocity.Length();
        const f32 leadTime = speed > 0.0f ? (aimPoint - end).Length() / speed - deltaTime : 0.0f;
        aimPoint = PredictTargetPosition(mTarget, KZClamp(leadTime, 0.0f, cMaxHomingTime));
        aimPoint.z += mBoneHeight;
    }

    const f32 sideStep = std::tan(std::min(mTurnRate * deltaTime, cMaxHomingTurn)) * (end - start).Length();
    const KZVector3 toAimPoint = aimPoint - end;
    end += toAimPoint.GetNormalized() * std::min(sideStep, toAimPoint.Length());

    const KZVector3 step = end - start;
    Place(end, step.LengthSquared() < 0.001f ? -mDirection : step);
    mDirection = GetWorldPlacement().mForward;
    mFlightVelocity = mDirection * -mSpeed;

    const f32 distance = (aimPoint - end).Length();
    mArmed = mArmed || distance < cArmingDistance;
    const bool hasPassed = mArmed && distance > mLastDistance;
    mLastDistance = distance;
    if (hasPassed || mElapsed > cMaxHomingTime || distance < mDescription->mTargetDetonationRange)
        Detonate();
}

// Aimed flight.

void Projectile::LaunchAimed() {
    const ProjectileDescription& description = *mDescription;
    const KZVector3& start = GetPosition(this);
    mTargetPosition.z += description.mPositionTargetZOffset;
    const KZVector3 offset = Flatten(mTargetPosition - start);
    mHorizontalDistance = offset.Length();
    mHorizontalTravelled = 0.0f;
    mDirection = offset.GetNormalized();
    mTimeRemaining = description.GetFlightTime(mHorizontalDistance, mMinimumRange, mMaximumRange);
    mHorizontalSpeed = mHorizontalDistance / mTimeRemaining;
    if (mTarget) {
        mTargetPosition = PredictTargetPosition(mTarget, mTimeRemaining);
        mTargetPosition.z += description.mPositionTargetZOffset;
    }
    mVerticalSpeed = description.GetVerticalLaunchSpeed(mTargetPosition.z - start.z, mTimeRemaining);
    mFlightVelocity = KZVector3(mDirection.x, mDirection.y, 1.0f).GetNormalized() *
                      std::max(mVerticalSpeed, mHorizontalSpeed);
}

void Projectile::SteerToTarget(f32 deltaTime) {
    mTargetPosition = PredictTargetPosition(mTarget, std::max(mTimeRemaining, 0.0f));
    mTargetPosition.z += mDescription->mPositionTargetZOffset;
    const KZVector3 wanted = Flatten(mTargetPosition - GetPosition(this)).GetNormalized();
    if (wanted == KZVector3::cZero)
        return;
    const f32 limit = deltaTime * cSteeringRate;
    const f32 angle = std::atan2(mDirection.Cross(wanted).z, mDirection.Dot(wanted));
    if (mDirection == KZVector3::cZero || std::abs(angle) <= limit)
        mDirection = wanted;
    else
        mDirection = TurnAboutZ(mDirection, std::copysign(limit, angle));
}

void Projectile::StepAimed(f32 deltaTime) {
    const ProjectileDescription& description = *mDescription;
    const f32 horizontalStep = mHorizontalSpeed * mVelocityScale * deltaTime;
    mHorizontalTravelled += horizontalStep;
    if (mVerticalSpeed < 0.0f && mTarget)
        SteerToTarget(deltaTime);

    KZVector3 step = mDirection * horizontalStep;
    step.z += mVerticalSpeed * mVelocityScale * deltaTime;
    mVerticalSpeed -= description.mGravity * deltaTime;
    Place(GetPosition(this) + step, step.LengthSquared() < 0.001f ? mDirection : step);
    mFlightVelocity = step.GetNormalized() * std::max(mHorizontalSpeed, mVerticalSpeed);

    if (!mPreImpactDone && IsPreImpactDue()) {
        mPreImpactDone = true;
        DetonatePreImpact();
        if (description.mPreImpactVelocityScale > 0.0f) // Otherwise it would hang in the air.
            mVelocityScale = description.mPreImpactVelocityScale;
        SpawnPreImpactStreamers();
    }

    // A shot straight up or down covers no distance, so its time decides.
    const bool hasLanded =
        mHorizontalSpeed > 0.0f ? mHorizontalTravelled > mHorizontalDistance : mTimeRemaining <= deltaTime;
    const f32 range = description.mTargetDetonationRange;
    if (hasLanded || (mTargetPosition - GetPosition(this)).LengthSquared() < range * range)
        Detonate();
}

bool Projectile::IsPreImpactDue() const {
    const f32 distance = mDescription->mPreImpactDetonationDistance;
    return distance > 0.01f && mFlightVelocity.z < 0.0f &&
           (mTargetPosition - GetPosition(this)).LengthSquared() < distance * distance;
}

void Projectile::DetonatePreImpact() {
    EndEffects();
    if (mDrawable)
        mDrawable->SetEnabled(false);
    TextEvent("event_detonate_pre_impact", GetHandle());
    TextEvent("event_audio_detonate_pre_impact", GetHandle());
}

void Projectile::SpawnPreImpactStreamers() {
    const ProjectileDescription& description = *mDescription;
    const u32 count = description.mPreImpactStreamerParticleCount;
    if (description.mPreImpactStreamerParticleName.IsEmpty() || count == 0)
        return;
    const f32 angleStep = 6.2831855f / static_cast<f32>(count);
    const f32 firstAngle = DrawBetween(0.0f, angleStep);
    KZParticleEffectData* effect =
        gpParticleSystem->FindEffectData(description.mPreImpactStreamerParticleName);
    if (!effect)
        return;

    const KZVector3 start = GetPosition(this);
    const KZVector3 spread(0.0f, description.mPreImpactStreamerParticleSeparationDistance, 0.0f);
    const f32 time = std::max(mTimeRemaining, ProjectileDescription::cShortestFlightTime);
    for (u32 i = 0; i < count; ++i) {
        const KZVector3 point =
            mTargetPosition + TurnAboutZ(spread, firstAngle + static_cast<f32>(i) * angleStep);
        PlayMovingEffect(effect, start, (point - start) * (mVelocityScale / time), false);
        mStreamerPoints.push_back(point);
    }
}

// Free flight.

void Projectile::LaunchFree() {
    const ProjectileDescription& description = *mDescription;
    const f32 speed = DrawBetween(description.mMinFireSpeed, description.mMaxFireSpeed);
    gpRandom->Next(); // This draw is unused, but the results for a given seed depend on it.
    mPitch = DrawBetween(description.mMinFireAngle, description.mMaxFireAngle) * cDegreesToRadians;
    mFlightVelocity = GetLaunchDirection(mHeading, mPitch) * speed;

    const f32 rise = mFlightVelocity.z, gravity = description.mGravity;
    mTimeRemaining = gravity > 0.0f ? (rise + std::sqrt(rise * rise + 2.0f * cTossDrop * gravity)) / gravity
                                    : description.mMaxFlightTime;
    mTimeRemaining += DrawBetween(-0.35f, 0.15f);

    mSpinAxis.z = gpRandom->NextFraction();
    mSpinAxis.y = gpRandom->NextFraction();
    mSpinAxis.x = gpRandom->NextFraction();
    mSpinAxis.Normalize();
    mSpinSpeed = DrawBetween(description.mMinSpinSpeed, description.mMaxSpinSpeed);
    mSpinAngle = 0.0f;
}

void Projectile::StepFree(f32 deltaTime) {
    mFlightVelocity.z -= mDescription->mGravity * deltaTime;
    mSpinAngle += mSpinSpeed * deltaTime;
    KZMatrix44 matrix;
    if (mSpinAxis.IsNormalized())
        matrix.SetRotationAboutAxis(mSpinAxis, mSpinAngle);
    matrix.SetTranslation(GetPosition(this) + mFlightVelocity * deltaTime);
    GetWorldPlacement().SetFromMatrix(matrix);
    if (mTimeRemaining <= deltaTime)
        Detonate();
}
