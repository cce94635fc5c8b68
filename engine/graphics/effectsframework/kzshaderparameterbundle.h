#pragma once

// The parameters that one owner sets in one effect. The owner asks for each once, keeps the pointer and
// writes values through it; every frame the bundle is copied for the render thread, which allocates nothing
// as long as the parameters are the same ones.
//     mWorldMatrix = bundle.GetOrAddParameter<KZShaderParameterMatrix>(effect, "gWorldMatrix");
//     if (mWorldMatrix)
//         mWorldMatrix->mValue = world;

#include "engine/graphics/effectsframework/kzshaderparameter.h"

#include <memory>

class KZShaderParameterBundle {
public:
    KZShaderParameterBundle() = default;
    KZShaderParameterBundle(const KZShaderParameterBundle& other) { *this = other; }
    KZShaderParameterBundle(KZShaderParameterBundle&&) = default;
    KZShaderParameterBundle& operator=(const KZShaderParameterBundle& other);
    KZShaderParameterBundle& operator=(KZShaderParameterBundle&&) = default;

    // Null when the effect has no such parameter, which it logs, or the bundle holds it as another type.
    // Valid until the bundle is cleared, or assigned one with other parameters.
    KZShaderParameter* GetOrAddParameter(KZEffect* effect, KZShaderParameterType type, const char* name);
    template <class Parameter>
    Parameter* GetOrAddParameter(KZEffect* effect, const char* name) {
        return static_cast<Parameter*>(GetOrAddParameter(effect, Parameter::cType, name));
    }

    // Without keeping the pointer, for owners of which there are few.
    template <class Parameter, class Value>
    void Set(KZEffect* effect, const char* name, const Value& value) {
        if (auto* parameter = GetOrAddParameter<Parameter>(effect, name))
            parameter->mValue = value;
    }

    void Clear() { mParameters.clear(); }
    // Hands every value to the effect, in the order added.
    void Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const;

    u32 GetParameterCount() const { return static_cast<u32>(mParameters.size()); }

private:
    KZArray<std::unique_ptr<KZShaderParameter>, KZAllocationCategory::KZShaderParameter> mParameters;
};
