/*
 * Writes typed values into an effect and creates parameter objects from a type number. Most
 * classes turn their value into the bytes the shader expects and pass them to ApplyBytes, which
 * finds the constant from the id and writes to the buffer's memory. Textures go to the effect
 * directly. Nothing is uploaded here; that happens when the constant buffer is applied.
 */
#include "engine/graphics/effectsframework/kzshaderparameter.h"

#include "engine/graphics/effectsframework/kzeffect.h"

void KZShaderParameter::ApplyBytes(KZGraphicsDeviceContext* context, KZEffect* effect, const void* data,
                                   u32 byteCount) const {
    constexpr u32 cConstantMask = 0xFFFF;
    if (!KZ_ASSERT(effect, "NULL effect!"))
        return;
    // The effect picks the buffer from the whole id, and the low 16 bits are the constant's index
    // in it: 0x00020005 means constant 5. Without a buffer, nothing is written.
    if (KZEffectConstantBuffer* buffer = effect->GetConstantBuffer(context, mIndex))
        buffer->SetConstant(mIndex & cConstantMask, data, byteCount);
}

void KZShaderParameterBool::Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const {
    // Widened so that all 4 bytes of the constant are written, not just the first.
    const u32 value = mValue;
    ApplyBytes(context, effect, &value, sizeof value);
}

void KZShaderParameterColor::Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const {
    // Converted into a local copy, so applying the parameter again doesn't convert the colour
    // twice.
    const KZColor value = mValue.GetLinear();
    ApplyBytes(context, effect, &value, sizeof value);
}

void KZShaderParameterTexture::Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const {
    if (KZ_ASSERT(effect, "NULL effect!"))
        effect->SetTexture(context, mIndex, mTexture);
}

// Copies the bytes, so the caller may free its data afterwards. Null data empties the array, and
// Apply then leaves the effect's old value in place.
void KZShaderParameterArray::SetData(const void* data, u32 byteCount) {
    const auto* bytes = static_cast<const u8*>(data);
    mData.assign(bytes, bytes + (data ? byteCount : 0));
}

void KZShaderParameterArray::Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const {
    if (!mData.empty())
        ApplyBytes(context, effect, mData.data(), GetDataSize());
}

void KZShaderParameterMatrixArray::Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const {
    // 48 or 64 bytes pass, but with 60 nothing is written.
    if (KZ_ASSERT(GetDataSize() % 16 == 0,
                  "Why call this with a number of bytes that isn't a multiple of 16 (%d)?", GetDataSize()))
        KZShaderParameterArray::Apply(context, effect);
}

template <class Parameter>
static KZShaderParameter* Create() {
    return new Parameter;
}

KZShaderParameter* KZShaderParameterFactory(KZShaderParameterType type) {
    // The order must match KZShaderParameterType, whose values start at 1: Color is 4 and so uses
    // entry 3.
    static constexpr KZShaderParameter* (*cFactories[])() = {
        Create<KZShaderParameterBool>,        Create<KZShaderParameterInt>,
        Create<KZShaderParameterFloat>,       Create<KZShaderParameterColor>,
        Create<KZShaderParameterVector2>,     Create<KZShaderParameterVector3>,
        Create<KZShaderParameterVector4>,     Create<KZShaderParameterMatrix>,
        Create<KZShaderParameterTexture>,     Create<KZShaderParameterBoolArray>,
        Create<KZShaderParameterIntArray>,    Create<KZShaderParameterFloatArray>,
        Create<KZShaderParameterVectorArray>, Create<KZShaderParameterMatrixArray>,
    };
    // Type 0 wraps round to the largest u32, so the one check below catches it as well as types
    // above 14.
    const u32 index = static_cast<u32>(type) - 1;
    return KZ_ASSERT(index < std::size(cFactories), "invalid shader parameter type!") ? cFactories[index]()
                                                                                      : nullptr;
}
