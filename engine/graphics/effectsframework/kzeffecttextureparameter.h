#pragma once

// One texture slot of an effect: the texture bound to it and how it is sampled.

#include "engine/graphics/device/kztexture.h"

class KZEffectTextureParameter : public KZRefCounted {
public:
    bool Read(KZStream* stream, bool swap);

    void SetTexture(KZTexture* texture) { mTexture = texture; }
    KZTexture* GetTexture() const { return mTexture; }

    // Binds texture and sampler for the stages.
    void Apply(KZGraphicsDeviceContext* context, u32 stageMask);

    // The same slot and sampler without a texture, for a device context of its own.
    KZEffectTextureParameter* Clone() const;

    // What the sampler state must be; codes out of range are replaced.
    host::graphics::SamplerDescription GetSamplerDescription() const;
    // Whether both may share a sampler state: slot, filters and address modes are equal.
    bool IsSampledAs(const KZEffectTextureParameter& other) const;

    const KZString& GetName() const { return mName; }
    u16 GetSlot() const { return mSlot; }

    host::graphics::SamplerRef mSampler; // set by the device

private:
    // As the file stores them.
    struct SamplerBytes {
        u8 mMinFilter = 0;
        u8 mMagFilter = 0;
        u8 mAddressU = 0;
        u8 mAddressV = 0;
        u8 mAddressW = 0;

        bool operator==(const SamplerBytes&) const = default;
    };

    KZString mName;
    u16 mSlot = 0xFFFF;
    SamplerBytes mSamplerBytes;
    u8 mSixthByte = 0; // kept as the file gives it
    f32 mMipBias = 0;
    KZRef<KZTexture> mTexture;
};
