/*
 * Reads a texture slot's sampler settings from an effect, decodes them for the graphics device and
 * binds the slot's texture and sampler to a context. Read stores the raw bytes and then registers
 * the parameter with the device, which supplies mSampler. GetSamplerKey and GetSamplerDescription
 * work from those bytes, so they are meaningful only after a successful read.
 */
#include "engine/graphics/effectsframework/kzeffecttextureparameter.h"

#include "engine/fileio/kzstream.h"

using namespace host::graphics;

bool KZEffectTextureParameter::Read(KZStream* stream, bool swap) {
    if (!stream->ReadString(&mName, swap) || !stream->ReadU16(&mSlot, swap) ||
        !stream->Read(mSamplerBytes.data(), mSamplerBytes.size()) ||
        !stream->SerializeBytes(&mMipBias, sizeof mMipBias, false, swap))
        return false;
    // Must come last, since the sampler's key and description are built from the fields read
    // above.
    gpGraphicsDevice->RegisterTextureParameter(this);
    return true;
}

void KZEffectTextureParameter::Apply(KZGraphicsDeviceContext* context) {
    context->SetTexture(mTexture, mSlot);
    context->SetSamplerState(mSampler, mSlot);
}

KZEffectTextureParameter* KZEffectTextureParameter::Clone() const {
    auto* clone = new KZEffectTextureParameter;
    clone->mName = mName;
    clone->mSlot = mSlot;
    clone->mSamplerBytes = mSamplerBytes;
    clone->mMipBias = mMipBias;
    // The sampler is shared with the original, so the clone needn't be registered. IsCopyOf
    // compares it to see whether the clone is still current.
    clone->mSampler = mSampler;
    return clone;
}

KZSamplerKey KZEffectTextureParameter::GetSamplerKey() const {
    // The sixth byte is left out because the description doesn't use it either.
    return {mSlot, mSamplerBytes[0], mSamplerBytes[1], mSamplerBytes[2], mSamplerBytes[3], mSamplerBytes[4]};
}

static Address DecodeAddress(u8 code) {
    static constexpr Address cAddresses[] = {
        Address::Clamp, Address::Wrap,       Address::Mirror,     Address::Clamp,      Address::Border,
        Address::Clamp, Address::MirrorOnce, Address::MirrorOnce, Address::MirrorOnce,
    };
    // Codes 0 to 8 are in the table. Code 4 gives Border, while code 9 asserts and gives Wrap.
    return KZ_ASSERT(code < std::size(cAddresses), "Unsupported address mode: %d!", code) ? cAddresses[code]
                                                                                          : Address::Wrap;
}

SamplerDescription KZEffectTextureParameter::GetSamplerDescription() const {
    constexpr u8 cPoint = 1;
    constexpr u8 cLinear = 2;
    const u8 min = mSamplerBytes[0], mag = mSamplerBytes[1];
    SamplerDescription sampler;
    KZ_ASSERT(mag == cPoint || mag == cLinear, "Invalid mag filter value: %d", mag);
    // For example, min 5 with mag 2 gives point minification, linear magnification and linear
    // mips, while min 4 with mag 2 gives linear, linear and point. An invalid min sets all three
    // to point, even if mag is valid.
    if (KZ_ASSERT(min >= 1 && min <= 6, "Unsupported filter mode: min = %d, mag = %d!", min, mag)) {
        // Odd codes use point sampling. The last two codes blend between mip levels, as does 2 with a linear
        // magnification filter.
        sampler.minify = min % 2 ? Filter::Point : Filter::Linear;
        sampler.magnify = mag == cPoint ? Filter::Point : Filter::Linear;
        sampler.mip = min > 4 || (min == 2 && mag != cPoint) ? Filter::Linear : Filter::Point;
    } else {
        sampler.minify = sampler.magnify = sampler.mip = Filter::Point;
    }
    sampler.u = DecodeAddress(mSamplerBytes[2]);
    sampler.v = DecodeAddress(mSamplerBytes[3]);
    sampler.w = DecodeAddress(mSamplerBytes[4]);
    sampler.mipBias = mMipBias;
    return sampler;
}
