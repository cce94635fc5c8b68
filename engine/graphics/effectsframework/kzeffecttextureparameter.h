#pragma once

// One texture slot of an effect: the texture bound to it and how it is sampled.

#include "engine/graphics/device/kzgraphicsdevice.h"

class KZEffectTextureParameter : public KZRefCounted {
public:
    bool Read(KZStream* stream, bool swap);

    void SetTexture(KZTexture* texture) { mTexture = texture; }
    KZTexture* GetTexture() const { return mTexture; }

    // Binds texture and sampler.
    void Apply(KZGraphicsDeviceContext* context);

    // The same slot and sampler without a texture, for a device context of its own.
    KZEffectTextureParameter* Clone() const;
    bool IsCopyOf(const KZEffectTextureParameter& original) const { return mSampler == original.mSampler; }

    // What the sampler state must be; codes out of range are replaced.
    host::graphics::SamplerDescription GetSamplerDescription() const;
    KZSamplerKey GetSamplerKey() const;

    const KZString& GetName() const { return mName; }
    u16 GetSlot() const { return mSlot; }

    host::graphics::SamplerRef mSampler; // set by the device

private:
    KZString mName;
    u16 mSlot = 0xFFFF;
    // As the file stores them: minifying and magnifying filter, address modes of u, v and w, one not used.
    std::array<u8, 6> mSamplerBytes = {};
    f32 mMipBias = 0;
    KZRef<KZTexture> mTexture;
};
