#include "engine/graphics/particleeffects/kzparticleeffectdata.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/graphics/kzgraphicsassets.h"
#include "engine/utilities/debug/kzlog.h"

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
    for (KZParticleEmitterData& emitter : mEmitterData)
        emitter.OnLoadComplete(*this);
    return true;
}

void KZParticleEffectData::ReleaseTextures() {
    for (KZParticleEmitterData& emitter : mEmitterData)
        emitter.mTexture.Release();
}
