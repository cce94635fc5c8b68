#pragma once

// Sets an effect's values by name. They apply at once to the following draws on the context:
//     const KZEffectValues values(context, effect);
//     values.Set("gExposure", 1.5f);
// Use it for values that are set a few times per frame. Drawables are numerous, so they use bundles instead
// (kzshaderparameterbundle.h).

#include "engine/graphics/effectsframework/kzeffect.h"
#include "engine/graphics/effectsframework/kzshaderparameter.h"

class KZEffectValues {
public:
    KZEffectValues(KZGraphicsDeviceContext* context, KZEffect* effect)
        : mpContext(context), mpEffect(effect) {}

    void Set(const char* name, bool value) const { Apply<KZShaderParameterBool>(name, value); }
    void Set(const char* name, f32 value) const { Apply<KZShaderParameterFloat>(name, value); }
    void Set(const char* name, const KZVector2& value) const { Apply<KZShaderParameterVector2>(name, value); }
    void Set(const char* name, const KZVector3& value) const { Apply<KZShaderParameterVector3>(name, value); }
    void Set(const char* name, const KZVector4& value) const { Apply<KZShaderParameterVector4>(name, value); }
    // The colour is converted to linear space for the shader.
    void Set(const char* name, const KZColor& value) const { Apply<KZShaderParameterColor>(name, value); }
    void Set(const char* name, const KZMatrix44& value) const { Apply<KZShaderParameterMatrix>(name, value); }
    void Set(const char* name, KZTexture* texture) const {
        if (const u32 id = mpEffect->FindShaderParameter(name); id != cInvalidShaderParameter)
            mpEffect->SetTexture(mpContext, id, texture);
    }
    void SetArray(const char* name, const void* data, u32 byteCount) const {
        KZShaderParameterVectorArray parameter;
        parameter.SetIndex(mpEffect->FindShaderParameter(name));
        parameter.SetData(data, byteCount);
        if (parameter.mIndex != cInvalidShaderParameter)
            parameter.Apply(mpContext, mpEffect);
    }

private:
    template <class Parameter, class Value>
    void Apply(const char* name, const Value& value) const {
        Parameter parameter;
        parameter.SetIndex(mpEffect->FindShaderParameter(name));
        if (parameter.mIndex == cInvalidShaderParameter)
            return;
        parameter.mValue = value;
        parameter.Apply(mpContext, mpEffect);
    }

    KZGraphicsDeviceContext* const mpContext;
    KZEffect* const mpEffect;
};
