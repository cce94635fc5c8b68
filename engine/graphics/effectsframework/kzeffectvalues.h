#pragma once

// Sets values of an effect by name, at once, for the draws that follow on the context:
//     const KZEffectValues values(context, effect);
//     values.Set("gExposure", 1.5f);
// For what is set a few times a frame. Drawables, of which there are many, use bundles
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
    // Shaders see it linear.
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
