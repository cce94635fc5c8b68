// An emitter's fixed step, which ages, moves and colours the particles and writes their vertices and lights.

#include "engine/graphics/particleeffects/kzparticleemitterinstance.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"

#include <algorithm>
#include <cstring>

namespace {

// Multiplying by these masks lets one vector take its colour from one gradient sample and its
// alpha from another.
constexpr KZVector4 cColorLanes(1, 1, 1, 0), cAlphaLane(0, 0, 0, 1);
// This is compared with the packed alpha byte, which is rounded down. An alpha of 0.01 becomes
// 2.55, then 2, and the particle is not shown.
constexpr u32 cLeastVisibleAlpha = 3;
constexpr f32 cFullTurn = 6.2831855f;
constexpr f32 cFarthest = 1e9f; // particles that reach beyond this are removed

void Store(f32 (&target)[3], const KZVector3& vector) {
    std::memcpy(target, &vector.x, sizeof target);
}

using Floats [[gnu::vector_size(16)]] = f32;

// Returns the cosine and the sine in the first two lanes, to within 0.0002, at a fraction of the library's cost.
Floats GetCosineAndSine(f32 angle) {
    // Floats of this size are 1 apart, so the addition rounds to a whole number and the
    // subtraction brings that number back. The compiler must not be allowed to simplify the pair
    // away.
    constexpr f32 cRounder = 0x1.8p23f; // adding this rounds off the fraction
    // The cosine is the sine a quarter turn later, so only the first lane gets 0.25. The other
    // lanes get 0.
    const Floats turns = angle * (1.0f / cFullTurn) + Floats{0.25f};
    const Floats x = turns - ((turns + cRounder) - cRounder); // from -0.5 to 0.5
    const Floats square = x * x;
    // This odd polynomial approximates sin(2 * pi * x) for x from -0.5 to 0.5. For angle 0 the
    // lanes hold x = 0.25 and x = 0, which give 1 and 0.
    return x * (6.2830540f + square * (-41.331235f +
                                       square * (81.371890f + square * (-74.470981f + square * 32.768818f))));
}

KZParticleVertex MakeVertex(const KZVector3& position, u32 color, f32 u, f32 v) {
    return {{position.x, position.y, position.z}, color, u, v};
}

// Runs through a gradient several times in one life. The result is between 0 and 1.
f32 Repeat(f32 share, f32 repeats) {
    // With 2 repeats the gradient runs three times. A share of 0.5 gives time 1.5 and the result
    // 0.5, while time 2 gives 1 and not 0, so each run reaches the gradient's end.
    const f32 time = (repeats + 1.0f) * share;
    const f32 wrapped = time > 1.0f ? time - std::ceil(time) + 1.0f : time;
    return wrapped > 0.0f ? wrapped : 0.0f;
}

} // namespace

// Rebuilds the visible results from nothing in one pass over the ring. The write methods use
// mVisibleCount as their index, so the vertex and record arrays must already have room for the
// whole ring.
void KZParticleEmitterInstance::StepParticles(f64 deltaTime) {
    using enum KZParticleRenderFlags;
    const KZParticleEmitterData& data = *mpData;
    if (!KZHasAny(data.mRenderFlags, Particles | Distortion | ObjectShadows))
        return;
    mStepTime += deltaTime;
    // Time that is left over stays for later updates. After a delta of 0.1 s, one step runs and
    // about 0.067 s remains.
    if (mStepTime <= cParticleStep)
        return;
    mStepTime -= cParticleStep;

    const KZParticleEffectState& state = *mpState;
    const f32 scale = state.mScale * mpEffect->mZoom.Evaluate(static_cast<f32>(state.mAge));
    const KZVector3 weightDirection = data.mAttachedToEmitter
                                          ? KZVector3(state.mUp.z, state.mForward.z, state.mSide.z)
                                          : -KZVector3::cUnitZ;
    const KZVector3 wind = state.mpSystem->SampleWind(state.mPosition);
    const bool hasLights = KZHasAny(data.mRenderFlags, PointLights) && !data.mIsRibbon;
    const bool hasGradientColor = data.HasGradientColor();
    const bool hasRepeats = data.mColorRepeat != 0.0f || data.mAlphaRepeat != 0.0f;
    // AnimateTexture relies on this test: it divides by the frame count and passes that count less
    // one to NextBelow.
    const bool isAnimated = data.mNumFrames > 1 && data.mFrameDelay != 0;

    mVisibleCount = 0;
    mLights.clear();
    // The limits start inside out, so the first visible particle replaces both.
    Floats least = Floats{} + cMaxFloat, most = -least;
    f32 largest = 0.0f;
    // Empty slots need no test of their own: a default particle has a life of 0, so its age is
    // never below its life.
    for (KZParticle& particle : mParticles) {
        // A particle that is born within the step lives for the rest of it.
        const f32 step = cParticleStep - particle.mBirthDelay;
        // A delay of 0.01 s leaves a step of about 0.023 s and no delay. A delay of 0.05 s makes
        // the step negative, so about 0.017 s of delay remains and the particle waits.
        particle.mBirthDelay = std::max(-step, 0.0f);
        if (step < 0.0f)
            continue;
        particle.mAge += step;
        particle.mIsAlive = particle.mAge < particle.mLife;
        if (!particle.mIsAlive)
            continue;

        const f32 share = particle.mAge * particle.mInverseLife;
        const KZVector4 forces = particle.mForces * data.mForcesOverLife.Evaluate(share);
        const KZVector4 look = particle.mLook * data.mLookOverLife.Evaluate(share);
        // The size is kept in the particle because WriteLight, WriteInstance, WriteBillboard and
        // WriteRibbon read it later.
        particle.mSize = look.x * scale;
        // The velocity changes first, so the move below already uses the new one. Drag takes away
        // its share of the velocity: at scale 1, a drag of 3 removes a tenth in a full step.
        particle.mVelocity += (particle.mDirection * forces.y + weightDirection * forces.x + wind * forces.z -
                               particle.mVelocity * forces.w) *
                              (scale * step);
        particle.mPosition += particle.mVelocity * (scale * step);

        KZVector4 color = data.mColorOverLife.Evaluate(hasRepeats ? Repeat(share, data.mColorRepeat) : share);
        if (hasRepeats)
            color = color * cColorLanes +
                    data.mColorOverLife.Evaluate(Repeat(share, data.mAlphaRepeat)) * cAlphaLane;
        const u32 packed = KZPackParticleColor(color * (cColorLanes + cAlphaLane * particle.mAlpha));
        // Without a gradient colour, the particle keeps its own red, green and blue and takes only
        // the alpha. A packed 0x80FFFFFF and a colour of 0xFF102030 give 0x80102030.
        particle.mColor = hasGradientColor ? packed : (packed & 0xFF000000) | (particle.mColor & 0xFFFFFF);

        particle.mAngle = data.mAlignKeepAligned ? data.mAngleOffset : particle.mAngle - look.z * step;
        // Only negative angles are wrapped: -1 becomes about 5.28. Larger angles need no wrapping
        // here, because GetCosineAndSine removes whole turns itself.
        if (particle.mAngle < 0.0f)
            particle.mAngle -= std::floor(particle.mAngle / cFullTurn) * cFullTurn;
        if (isAnimated)
            AnimateTexture(particle);
        // This test comes after ageing, motion and animation, so a faded particle goes on living
        // and can show again. Until then it adds nothing to the bounds, vertices or lights.
        if (packed >> 24 < cLeastVisibleAlpha)
            continue;

        const KZVector3 center = GetWorldPosition(particle);
        const auto place = std::bit_cast<Floats>(center);
        least = place < least ? place : least;
        most = place > most ? place : most;
        largest = std::max(largest, std::abs(particle.mSize));
        if (mForm == KZParticleForm::Instances)
            WriteInstance(particle, center);
        else if (mForm == KZParticleForm::Billboards)
            WriteBillboard(particle, center, look.y * scale);
        if (hasLights)
            WriteLight(particle, center, look.w);
        // The count must rise last, since the write methods above use it as the index of the
        // current particle.
        ++mVisibleCount;
    }

    // The sphere surrounds the box of particle centres and is widened by the largest half width. A
    // box from (0, 0, 0) to (6, 8, 0) with a largest half width of 1 gives the centre (3, 4, 0)
    // and the radius 6.
    mBounds = {std::bit_cast<KZVector3>((least + most) * 0.5f),
               std::bit_cast<KZVector3>(most - least).Length() * 0.5f + largest};
    // The negated comparison also catches a sum that is NaN. The whole ring is emptied, not just
    // the distant particles.
    if (mVisibleCount > 0 && !(mBounds.mCenter.Length() + mBounds.mRadius < cFarthest)) {
        mParticles.Clear();
        mLights.clear();
        mVisibleCount = 0;
    }
    // With nothing visible, the inside-out limits would give a meaningless sphere.
    if (mVisibleCount == 0)
        mBounds = {};
    // This must follow the bounds and the loop, because WriteRibbon replaces the particle count
    // with the number of vertex pairs.
    if (mForm == KZParticleForm::Ribbon && mVisibleCount > 1)
        WriteRibbon();
}

void KZParticleEmitterInstance::AnimateTexture(KZParticle& particle) {
    // A negative timer holds the frame for good. A timer of 3 lets two steps pass and changes the
    // frame on the third.
    if (particle.mFrameTimer < 0 || --particle.mFrameTimer > 0)
        return;
    particle.mFrameTimer = static_cast<i16>(mpData->mFrameDelay);
    const auto count = static_cast<u32>(mpData->mNumFrames);
    // The step ahead is one plus the skip, so a random choice does not repeat the frame. With 4
    // frames, a skip of 0, 1 or 2 takes frame 3 to frame 0, 1 or 2.
    const u32 skipped = mpData->mRandomNextFrame ? mRandom.NextBelow(count - 1) : 0;
    particle.mFrame = static_cast<u16>((particle.mFrame + 1 + skipped) % count);
}

inline KZVector3 KZParticleEmitterInstance::GetWorldPosition(const KZParticle& particle) const {
    return mpData->mAttachedToEmitter ? mpState->ToWorldDirection(particle.mPosition) + mpState->mPosition
                                      : particle.mPosition;
}

inline KZVector3 KZParticleEmitterInstance::GetWorldMotion(const KZParticle& particle) const {
    const KZVector3& motion = mpData->mAlignKeepAligned ? particle.mVelocity : particle.mDirection;
    return mpData->mAttachedToEmitter ? mpState->ToWorldDirection(motion) : motion;
}

inline void KZParticleEmitterInstance::WriteInstance(const KZParticle& particle, const KZVector3& center) {
    KZParticleInstanceRecord& record = mRecords[mVisibleCount];
    Store(record.mPosition, center);
    record.mColor = particle.mColor;
    const Floats turn = GetCosineAndSine(particle.mAngle);
    record.mCosine = turn[0];
    record.mSine = turn[1];
    record.mHalfSize = particle.mSize;
    record.mFrameOffset = particle.mFrame > 0 ? particle.mFrame * mpData->GetFrameStep() : 0.0f;
    Store(record.mMotion, GetWorldMotion(particle));
}

// Billboards face the camera of the first screen segment.
void KZParticleEmitterInstance::WriteBillboard(const KZParticle& particle, const KZVector3& center,
                                               f32 halfHeight) {
    const KZParticleEmitterData& data = *mpData;
    const KZParticleView& view = mpState->mpSystem->GetView(0);
    const bool isFixed = data.mParticleFacing == KZParticleFacing::Fixed;
    KZVector3 right = isFixed ? KZVector3::cUnitX : view.mRight;
    KZVector3 up = isFixed ? KZVector3::cUnitY : view.mUp;
    // The square's right side follows the motion, and up loses its part along right so that the
    // two stay perpendicular.
    if (data.mAngleAlign) {
        right = GetWorldMotion(particle).GetNormalized();
        up = (up - right * up.Dot(right)).GetNormalized();
    }
    const Floats turn = GetCosineAndSine(particle.mAngle);
    const f32 cosine = turn[0], sine = turn[1];
    const KZVector3 across = (right * cosine + up * sine) * particle.mSize;
    const KZVector3 upwards = (up * cosine - right * sine) * halfHeight;

    f32 leftU = particle.mFrame * data.GetFrameStep(), rightU = leftU + data.GetFrameStep();
    if (data.mFlipX)
        std::swap(leftU, rightU);
    const f32 topV = data.mFlipY ? 1.0f : 0.0f;
    // The order is lower left, lower right, upper left, upper right, which the index pattern 0, 1,
    // 2, 2, 1, 3 in CreateRenderResources expects.
    KZParticleVertex* corners = &mVertices[4 * mVisibleCount];
    corners[0] = MakeVertex(center - across - upwards, particle.mColor, leftU, 1.0f - topV);
    corners[1] = MakeVertex(center + across - upwards, particle.mColor, rightU, 1.0f - topV);
    corners[2] = MakeVertex(center - across + upwards, particle.mColor, leftU, topV);
    corners[3] = MakeVertex(center + across + upwards, particle.mColor, rightU, topV);
}

// The light falls to nothing at its radius; see KZPointLightObject::ComputeAttenuation.
void KZParticleEmitterInstance::WriteLight(const KZParticle& particle, const KZVector3& center,
                                           f32 intensity) {
    const f32 radius = particle.mSize * mpData->mLightScale;
    intensity *= static_cast<f32>(particle.mColor >> 24) / 255.0f;
    // The radius is squared and divided by below, so tiny, huge and NaN values must not get past
    // this point.
    if (!(radius > 0.001f && radius < cFarthest && std::isfinite(intensity)))
        return;
    // The first three numbers fit a falloff of the form b / (1 + a * d * d) + c. At distance 0
    // that is 1.125 - 0.125 = 1 times the intensity, and at the radius 1.125 / 9 - 0.125 = 0.
    mLights.push_back({{center.x, center.y, center.z},
                       particle.mColor,
                       {8.0f / (radius * radius), 1.125f * intensity, -0.125f * intensity, intensity},
                       0.88f * radius});
}

// The strip runs from the youngest particle, which has no vertices of its own, to the oldest.
void KZParticleEmitterInstance::WriteRibbon() {
    constexpr f32 cLeastSquaredLength = 0.0001f;
    // The ring must not hold more than cMaxEmitterParticles, or this array would overflow.
    const KZParticle* sorted[cMaxEmitterParticles] = {};
    u32 count = 0;
    for (const KZParticle& particle : mParticles) {
        if (particle.mIsAlive)
            sorted[count++] = &particle;
    }
    // Sort by spawn number, because all particles born in one step have the same age.
    std::ranges::sort(sorted, sorted + count, std::greater(), &KZParticle::mNumber);

    const KZVector3& viewDirection = mpState->mpSystem->GetView(0).mDirection;
    // This needs the particle count, so it must be read before mVisibleCount is reset to count
    // vertex pairs. The caller ensures that it is above 1.
    const f32 uStep = mpData->mRibbonTextureLength / static_cast<f32>(mVisibleCount);
    KZVector3 previous = GetWorldPosition(*sorted[0]);
    mVisibleCount = 0;
    for (u32 i = 1; i < count; ++i) {
        const KZVector3 position = GetWorldPosition(*sorted[i]);
        const KZVector3 before = position - previous;
        const KZVector3 after = i + 1 < count ? GetWorldPosition(*sorted[i + 1]) - position : before;
        // Points that nearly coincide, or where the strip would turn by 90 degrees or more, get no
        // vertices. The previous point then stays, so the next particle is measured from the last
        // one kept.
        if ((before + after).LengthSquared() <= cLeastSquaredLength || before.Dot(after) <= 0.0f)
            continue;
        // The cross product turns the strip's width towards the camera. Half of mSize goes to each
        // side, so mSize is the full width here.
        const KZVector3 half =
            (before + after).Cross(viewDirection).GetNormalized() * (sorted[i]->mSize * 0.5f);
        // Counting by particle and not by pair keeps the texture in place when a point is skipped.
        const f32 u = static_cast<f32>(i - 1) * uStep;
        mVertices[2 * mVisibleCount] = MakeVertex(position - half, sorted[i]->mColor, u, 0.0f);
        mVertices[2 * mVisibleCount + 1] = MakeVertex(position + half, sorted[i]->mColor, u, 1.0f);
        ++mVisibleCount;
        previous = position;
    }
}
