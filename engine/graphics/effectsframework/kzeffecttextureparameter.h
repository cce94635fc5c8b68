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

    // Creates a copy with the same slot and sampler but no texture, for one device context to use.
    KZEffectTextureParameter* Clone() const;
    bool IsCopyOf(const KZEffectTextureParameter& original) const { return mSampler == original.mSampler; }

    // Decodes the sampler state. Invalid codes are replaced with defaults.
    host::graphics::SamplerDescription GetSamplerDescription() const;
    KZSamplerKey GetSamplerKey() const;

    const KZString& GetName() const { return mName; }
    u16 GetSlot() const { return mSlot; }

    host::graphics::SamplerRef mSampler; // set by the device

private:
    KZString mName;
    u16 mSlot = 0xFFFF;
    // These are the file's bytes: the minification and magnification filters, the address modes for u, v and
    // w, and one unused byte.
    std::array<u8, 6> mSamplerBytes = {};
    f32 mMipBias = 0;
    KZRef<KZTexture> mTexture;
};
