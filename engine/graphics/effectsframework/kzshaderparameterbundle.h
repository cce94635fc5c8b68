#pragma once

// The parameters that one owner sets in one effect. The owner requests each parameter once, keeps the pointer
// and writes values through it. The bundle is copied for the render thread every frame, which allocates
// nothing as long as the set of parameters is unchanged.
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

    // Returns null if the effect has no such parameter, which is logged, or if the bundle holds it with
    // another type. The pointer is valid until the bundle is cleared or assigned from one with different
    // parameters.
    KZShaderParameter* GetOrAddParameter(KZEffect* effect, KZShaderParameterType type, const char* name);
    template <class Parameter>
    Parameter* GetOrAddParameter(KZEffect* effect, const char* name) {
        return static_cast<Parameter*>(GetOrAddParameter(effect, Parameter::cType, name));
    }

    // Looks the parameter up by name on every call, so use it only if there are few owners.
    template <class Parameter, class Value>
    void Set(KZEffect* effect, const char* name, const Value& value) {
        if (auto* parameter = GetOrAddParameter<Parameter>(effect, name))
            parameter->mValue = value;
    }

    void Clear() { mParameters.clear(); }
    // Passes every value to the effect, in the order in which they were added.
    void Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const;

    u32 GetParameterCount() const { return static_cast<u32>(mParameters.size()); }

private:
    KZArray<std::unique_ptr<KZShaderParameter>, KZAllocationCategory::KZShaderParameter> mParameters;
};
