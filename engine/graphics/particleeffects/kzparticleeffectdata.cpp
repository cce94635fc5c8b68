#include "engine/graphics/particleeffects/kzparticleeffectdata.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/graphics/kzgraphicsassets.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

namespace {

// Returns the largest magnitude that the value takes.
f32 GetPeak(const KZParticleValue& value) {
    f32 peak = std::abs(value.Evaluate(0.0f));
    for (u32 point = 0; point < value.GetNumPoints(); ++point)
        peak = std::max(peak, std::abs(value.GetValueAtPoint(point)));
    return peak;
}

f32 GetPeak(const KZParticleValue& base, const KZParticleValue& variation, const KZParticleValue& factor) {
    return (GetPeak(base) + 0.5f * GetPeak(variation)) * GetPeak(factor);
}

// A single particle is usually asked for with a rate so low that the effect stops before the second is due.
f32 GetSpawningTime(const KZParticleEffectData& effect, const KZParticleEmitterData& emitter) {
    f32 end = 0.0f; // from this time on, the rate is constant
    for (const KZParticleValue* value : {&emitter.mNumber, &emitter.mNumberVariation, &effect.mNumber}) {
        if (value->GetNumPoints() > 1)
            end = std::max(end, value->GetTimeAtPoint(value->GetNumPoints() - 1));
    }
    const f32 rate =
        (emitter.mNumber.Evaluate(end) + 0.5f * std::abs(emitter.mNumberVariation.Evaluate(end))) *
        effect.mNumber.Evaluate(end) * GetPeak(effect.mNumberTimeOfDay);
    return rate * (end + effect.mLongestLife + effect.mStopTime) < 0.5 ? end : cMaxFloat;
}

// Drag only slows a particle down, so it is left out.
f32 GetReach(const KZParticleEffectData& effect, const KZParticleEmitterData& emitter, f32 life) {
    const f32 zoom = GetPeak(effect.mZoom);
    const f32 start = KZVector3(GetPeak(emitter.mEmissionRadiusX), GetPeak(emitter.mEmissionRadiusY),
                                GetPeak(emitter.mEmissionRadiusZ))
                          .Length();
    const f32 speed = GetPeak(emitter.mInitialSpeed, emitter.mInitialSpeedVariation, effect.mInitialSpeed);
    const f32 acceleration =
        GetPeak(emitter.mWeight, emitter.mWeightVariation, effect.mWeight) *
            GetPeak(emitter.mWeightOverLife) +
        GetPeak(emitter.mEnergy, emitter.mEnergyVariation, effect.mEnergy) * GetPeak(emitter.mEnergyOverLife);
    const f32 width =
        GetPeak(emitter.mSize, emitter.mSizeVariation, effect.mSize) * GetPeak(emitter.mSizeOverLife);
    const f32 height =
        GetPeak(emitter.mSizeY, emitter.mSizeVariation, effect.mSizeY) * GetPeak(emitter.mSizeYOverLife);
    const f32 size = std::max(std::hypot(width, height), width * emitter.mLightScale);
    return start + zoom * (size + life * (speed + 0.5f * zoom * acceleration * life));
}

} // namespace

void KZParticleEmitterData::OnLoadComplete(const KZParticleEffectData& effect) {
    mParticleCount = mMaxParticleCount;
    if (mParticleCount == 0) {
        const f32 count = mLife.GetMaxValue() * effect.mLife.GetMaxValue() * mNumber.GetMaxValue() *
                          effect.mNumber.GetMaxValue();
        mParticleCount = count >= 1.0f ? static_cast<u32>(std::min(count, 1e9f)) : 1;
    }
    mForcesOverLife.Set(mWeightOverLife, mEnergyOverLife, mWindOverLife, mDragOverLife);
    mLookOverLife.Set(mSizeOverLife, mSizeYOverLife, mSpinOverLife, mLightIntensityOverLife);
    mColorOverLife.Set(mColorGradientR, mColorGradientG, mColorGradientB, mAlphaGradient);
    if (!gpAssetManager) // tools have none, and must write the record back unchanged
        return;

    mAlignKeepAligned = mAlignKeepAligned && mAngleAlign;
    mTexture.Find(mTextureFileName);
    const auto report = [&](bool isWrong, const char* text) {
        if (isWrong)
            KZLogPrintf(KZLogCategory::ArtError, KZLogLevel::Error, "%s (emitter \"%s\" of %s)", text,
                        mName.GetUtf8Ptr(), effect.mName.GetUtf8Ptr());
    };
    report(mShape > KZParticleShape::RectangleOutline, "Invalid shape value!");
    report(mIsRibbon && KZHasAny(mRenderFlags, KZParticleRenderFlags::PointLights),
           "We can't render a ribbon effect to the light buffer!");
    report(KZHasAny(mRenderFlags, KZParticleRenderFlags::ObjectShadows),
           "Object Shadows Particles are not currently supported");
}

// Running instances must drop their emitters even if the read fails half way.
bool KZParticleEffectData::PreSerialize(KZSerializeContext*, bool isWriting) {
    mVersion += !isWriting;
    return true;
}

bool KZParticleEffectData::OnSerializeComplete(KZSerializeContext*, bool isWriting) {
    if (isWriting)
        return true;
    ++mVersion;
    if (mLifeTime <= 0.0)
        mLifeTime = cMaxFloat;
    mReach = mLongestLife = mSpawningTime = 0.0f;
    for (KZParticleEmitterData& emitter : mEmitterData) {
        emitter.OnLoadComplete(*this);
        const f32 life = GetPeak(emitter.mLife, emitter.mLifeVariation, mLife);
        mReach = std::max(mReach, GetReach(*this, emitter, life));
        mLongestLife = std::max(mLongestLife, life);
    }
    for (const KZParticleEmitterData& emitter : mEmitterData)
        mSpawningTime = std::max(mSpawningTime, GetSpawningTime(*this, emitter));
    return true;
}

void KZParticleEffectData::ReleaseTextures() {
    for (KZParticleEmitterData& emitter : mEmitterData)
        emitter.mTexture.Release();
}
