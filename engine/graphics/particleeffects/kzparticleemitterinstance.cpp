// An emitter's set-up and its spawning. kzparticleemitterstep.cpp moves the particles.

#include "engine/graphics/particleeffects/kzparticleemitterinstance.h"

#include "engine/graphics/particleeffects/kzparticlesystem.h"

#include <algorithm>

namespace {

// Keeps the spawn interval finite: at this rate it is 100000 seconds.
constexpr f32 cLeastRate = 0.00001f;
// A particle stores 1 / life, so a life of zero must not get through.
constexpr f32 cLeastLife = 0.00001f;

// A value without points normally evaluates to 1, but the base of an attribute must be 0.
f32 EvaluateOrZero(const KZParticleValue& value, f32 time) {
    return value.GetNumPoints() > 0 ? value.Evaluate(time) : 0.0f;
}

} // namespace

// Particles are emitted in a cone around the axis.
struct KZParticleEmitterInstance::Cone {
    // The other two vectors are at right angles to the axis. mRange is the whole opening angle in
    // radians, so a particle's direction leaves the axis by at most half of it.
    KZVector3 mAxis, mAcross, mNormal;
    f32 mRange;
};

// Keeps the three pointers without owning them, so the emitter must be dropped before the data
// moves.
void KZParticleEmitterInstance::Initialize(const KZParticleEffectState* state,
                                           const KZParticleEffectData* effect,
                                           const KZParticleEmitterData* data, u32 seed) {
    mpState = state;
    mpEffect = effect;
    mpData = data;
    mRandom = KZParticleRandom(seed);
    mForm = data->mIsRibbon          ? KZParticleForm::Ribbon
            : state->mUsesInstancing ? KZParticleForm::Instances
                                     : KZParticleForm::Billboards;
    // Reset clears mStepTime, so the random offset has to be set after it. UpdateCapacity needs
    // mForm to choose its buffer.
    Reset();
    UpdateCapacity();
    mStepTime = mRandom.NextRandom() * cParticleStep; // so that not all emitters step in the same frame
}

// The random sequence and mSpawnCount run on, so a restart does not repeat the same particles.
void KZParticleEmitterInstance::Reset() {
    mSpawnTime = mSpawnInterval = mStepTime = 0.0;
    mHasSpawned = false;
    mKeyColorUses = 0;
    mKeyColor = 0;
    mVisibleCount = 0;
    mBounds = {};
    mLights.clear();
    mParticles.Clear();
}

void KZParticleEmitterInstance::UpdateCapacity() {
    const f32 wanted = std::round(static_cast<f32>(mpData->mParticleCount) * mpState->mEmissionScale);
    // 50 particles at scale 0.5 make 25. A result below 1, such as 3 particles at scale 0.1, still
    // makes 1, so the ring always has room.
    const u32 capacity = wanted >= 1.0f ? static_cast<u32>(std::min<f32>(wanted, cMaxEmitterParticles)) : 1;
    if (capacity == mParticles.GetCapacity())
        return;
    mParticles.Resize(capacity);
    // Keeps the spans that the getters return inside a buffer that has shrunk.
    mVisibleCount = std::min(mVisibleCount, capacity);
    // Only the buffer of the chosen form gets room: 25 particles take 25 records, 50 ribbon
    // vertices or 100 billboard vertices.
    if (mForm == KZParticleForm::Instances)
        mRecords.resize(capacity);
    else
        mVertices.resize(capacity * (mForm == KZParticleForm::Ribbon ? 2 : 4));
}

u32 KZParticleEmitterInstance::Update(f64 deltaTime) {
    UpdateCapacity();
    const auto time = static_cast<f32>(mpState->mAge);
    const KZParticleSystem& system = *mpState->mpSystem;
    // The variation is the whole width of the spread: 10 with a variation of 4 gives 8 to 12.
    const f32 number = mpData->mNumber.Evaluate(time) +
                       (mRandom.NextRandom() - 0.5f) * mpData->mNumberVariation.Evaluate(time);
    f32 rate = mpState->mEmissionScale * system.GetQuality() *
               mpEffect->mNumberTimeOfDay.Evaluate(system.mTimeOfDay) * number *
               mpEffect->mNumber.Evaluate(time);
    // Written as a negation so that it catches NaN as well.
    if (!(rate >= cLeastRate)) {
        rate = cLeastRate;
        mHasSpawned = true; // suppresses the first particle too
    }
    // The limit keeps an infinite rate from making the interval 0, which fmod in SpawnParticles
    // could not use.
    mSpawnInterval = 1.0 / std::min(rate, cMaxFloat);
    if (mpState->mSpawnsParticles)
        SpawnParticles(deltaTime);
    // Runs even when spawning is off, so that living particles can finish.
    StepParticles(deltaTime);
    return mVisibleCount;
}

// The first particle spawns at once, and the others at the spawn interval.
void KZParticleEmitterInstance::SpawnParticles(f64 deltaTime) {
    // A refused update adds nothing to mSpawnTime, so no burst follows when spawning is allowed
    // again.
    if (mpState->mMaySpawn && !mpState->mMaySpawn(deltaTime))
        return;
    // With an interval of 0.1 and 0.25 seconds gathered, two particles spawn and 0.05 is carried
    // over.
    mSpawnTime += deltaTime;
    const auto isDue = [this] { return !mHasSpawned || mSpawnTime > mSpawnInterval; };
    if (!isDue())
        return;

    const KZParticleEmitterData& data = *mpData;
    const auto time = static_cast<f32>(mpState->mAge);
    const KZVector3 origin = data.mAttachedToEmitter ? KZVector3() : mpState->mPosition;
    const KZVector3 movement =
        data.mAttachedToEmitter ? KZVector3() : mpState->mPosition - mpState->mPreviousPosition;
    const KZVector3 radii(data.mEmissionRadiusX.Evaluate(time), data.mEmissionRadiusY.Evaluate(time),
                          data.mEmissionRadiusZ.Evaluate(time));
    const Cone cone = GetCone(time);

    // Spawning more particles than the ring holds would only replace them again.
    for (u32 left = data.mIsRibbon ? 1 : mParticles.GetCapacity(); left > 0 && isDue(); --left) {
        f32 delay = 0.0f;
        // The very first particle does not wait for an interval, so it takes none from mSpawnTime.
        if (std::exchange(mHasSpawned, true)) {
            delay = data.mIsRibbon ? 0.0f : static_cast<f32>(mSpawnTime);
            mSpawnTime -= mSpawnInterval;
        }
        const f32 life =
            (data.mLife.Evaluate(time) + (mRandom.NextRandom() - 0.5f) * data.mLifeVariation.Evaluate(time)) *
            mpEffect->mLife.Evaluate(time);
        // Also true for NaN. The interval is already used up, so a particle without life is
        // skipped and not replaced.
        if (!(life >= cLeastLife))
            continue;
        KZVector3 position = origin + movement * delay;
        if (!mpState->mEmissionShape)
            position += KZSampleParticleShape(data.mShape, data.mShapeAxis, radii, mRandom);
        else if (!mpState->mEmissionShape(position, time))
            break;
        KZParticle particle = CreateParticle(cone, life, time);
        particle.mPosition = position;
        particle.mBirthDelay = delay;
        particle.mNumber = mSpawnCount++;
        mParticles.AddParticle(particle);
    }
    // The loop ended with particles still due. Whole intervals are dropped, so that they do not
    // pile up: 0.25 at an interval of 0.1 becomes 0.05.
    if (isDue())
        mSpawnTime = std::fmod(mSpawnTime, mSpawnInterval);
}

// The emission angle turns the cone from the effect's up vector towards its side.
KZParticleEmitterInstance::Cone KZParticleEmitterInstance::GetCone(f32 time) const {
    const bool isShared = mpData->mEmissionFromEmitter;
    const f32 angle = EvaluateOrZero(isShared ? mpEffect->mEmissionAngle : mpData->mEmissionAngle, time);
    const f32 sine = std::sin(angle), cosine = std::cos(angle);
    const auto orient = [&](const KZVector3& local) {
        return mpData->mAttachedToEmitter ? local : mpState->ToWorldDirection(local);
    };
    // At angle 0 the axis is the effect's up vector, and at a quarter turn it is the side.
    // Attached emitters keep the cone in the effect's own axes.
    return {orient({cosine, 0, sine}), orient({-sine, 0, cosine}), orient(KZVector3::cUnitY),
            EvaluateOrZero(isShared ? mpEffect->mEmissionRange : mpData->mEmissionRange, time)};
}

// Random numbers are drawn in a fixed order, so a new draw in the middle changes how later
// particles of the same seed look.
KZParticle KZParticleEmitterInstance::CreateParticle(const Cone& cone, f32 life, f32 time) {
    const KZParticleEmitterData& data = *mpData;
    const KZParticleEffectData& effect = *mpEffect;
    using Value = const KZParticleValue&;
    // A base of 10, a variation of 4, a random number of 0.75 and a multiplier of 2 give (10 + 1)
    // * 2 = 22.
    const auto vary = [&](f32 base, Value variation, Value multiplier, f32 random) {
        return (base + (random - 0.5f) * variation.Evaluate(time)) * multiplier.Evaluate(time);
    };
    const auto draw = [&](Value base, Value variation, Value multiplier) {
        return vary(EvaluateOrZero(base, time), variation, multiplier, mRandom.NextRandom());
    };

    KZParticle particle;
    particle.mLife = life;
    particle.mInverseLife = 1.0f / life;
    const f32 around = mRandom.NextAngle();
    // A range of 1 allows up to 0.5 radians from the axis. The angle is uniform, so directions
    // crowd towards the axis.
    const f32 away = mRandom.NextRandom() * cone.mRange * 0.5f;
    particle.mDirection =
        (cone.mAcross * std::cos(around) + cone.mNormal * std::sin(around)) * std::sin(away) +
        cone.mAxis * std::cos(away);
    particle.mFrameTimer = static_cast<i16>(data.mFrameDelay);
    if (data.mRandomStartFrame && data.mNumFrames > 1)
        particle.mFrame = static_cast<u16>(mRandom.NextBelow(static_cast<u32>(data.mNumFrames)));

    // One random number serves both sizes, so that they vary together.
    const f32 sizeRandom = mRandom.NextRandom();
    particle.mLook.x = vary(EvaluateOrZero(data.mSize, time), data.mSizeVariation, effect.mSize, sizeRandom);
    particle.mLook.y =
        vary(EvaluateOrZero(data.mSizeY, time), data.mSizeVariation, effect.mSizeY, sizeRandom);
    particle.mForces.x = draw(data.mWeight, data.mWeightVariation, effect.mWeight);
    particle.mForces.y = draw(data.mEnergy, data.mEnergyVariation, effect.mEnergy);
    particle.mLook.z = draw(data.mSpin, data.mSpinVariation, effect.mSpin);
    particle.mForces.z = draw(data.mWind, data.mWindVariation, effect.mWind);
    particle.mForces.w = draw(data.mDrag, data.mDragVariation, effect.mDrag);
    // The fade level is fixed at birth, which is why a fade does not dim particles that already
    // live.
    particle.mAlpha = data.mVisibility.Evaluate(time) * effect.mVisibility.Evaluate(time) *
                      static_cast<f32>(mpState->mFadeLevel);
    particle.mVelocity =
        particle.mDirection * draw(data.mInitialSpeed, data.mInitialSpeedVariation, effect.mInitialSpeed);
    // The base does not go through EvaluateOrZero, so without points it counts as 1.
    particle.mLook.w = vary(data.mLightIntensity.Evaluate(time), data.mLightIntensityVariation,
                            effect.mLightIntensity, mRandom.NextRandom());
    // Alignment wins over a random angle. A range of 90 and an offset of 45 give 45 to 135.
    particle.mAngle = data.mAngleAlign    ? data.mAngleOffset
                      : data.mAngleRandom ? mRandom.NextRandom() * data.mRandomRange + data.mRandomOffset
                                          : data.mAngle;
    if (!data.HasGradientColor())
        particle.mColor = ChooseColor();
    return particle;
}

// Returns the colour of a particle that keeps one colour for life. Its alpha always follows the gradient.
u32 KZParticleEmitterInstance::ChooseColor() {
    const KZParticleEmitterData& data = *mpData;
    if (data.mRandomColor && !data.mKeyColorsOnly)
        return KZPackParticleColor(data.mColorOverLife.Evaluate(mRandom.NextRandom()));

    // At least one, because the key is found with a remainder by this number.
    const u32 keyCount = std::max(data.mColorGradientR.GetNumPoints(), 1u);
    if (data.mRandomColor) {
        mKeyColor = mRandom.NextBelow(keyCount);
    } else if (++mKeyColorUses > data.mNextKeyNumber) {
        // With an mNextKeyNumber of 2, the first two particles take key 0 and the third takes key
        // 1. With three keys, the seventh is back at key 0.
        mKeyColorUses = 1;
        mKeyColor = (mKeyColor + 1) % keyCount;
    }
    // A gradient with fewer keys than the red one repeats its last key.
    const auto getKey = [this](const KZParticleValue& gradient) {
        const u32 count = gradient.GetNumPoints();
        // With four red keys and two green ones, key 3 takes green's key 1. A gradient without
        // keys counts as 1.
        return count > 0 ? gradient.GetValueAtPoint(std::min(mKeyColor, count - 1)) : 1.0f;
    };
    return KZPackParticleColor(
        {getKey(data.mColorGradientR), getKey(data.mColorGradientG), getKey(data.mColorGradientB), 0.0f});
}

f32 KZParticleEmitterInstance::GetTintStrength() const {
    return mpEffect->mTintStrength.Evaluate(static_cast<f32>(mpState->mAge));
}

bool KZParticleEmitterInstance::IsInRange() const {
    // Zero or less means that there is no limit.
    if (mpData->mMaxVisibleDistance <= 0.0f)
        return true;
    const f32 range = mpData->mMaxVisibleDistance + mBounds.mRadius;
    for (u32 segment = 0; segment < cMaxNumScreenSegments; ++segment) {
        const KZParticleView& view = mpState->mpSystem->GetView(segment);
        if (view.mHasCamera && (view.mPosition - mBounds.mCenter).Length() >= range)
            return false;
    }
    return true;
}

std::span<const KZParticleVertex> KZParticleEmitterInstance::GetVertices() const {
    if (mForm == KZParticleForm::Instances)
        return {};
    // Points into the emitter's own buffer and covers only the visible particles, so it must be
    // copied before the emitter is updated or dropped.
    return {mVertices.data(), mVisibleCount * (mForm == KZParticleForm::Ribbon ? 2 : 4)};
}

std::span<const KZParticleInstanceRecord> KZParticleEmitterInstance::GetInstanceRecords() const {
    return {mRecords.data(), mForm == KZParticleForm::Instances ? mVisibleCount : 0};
}
