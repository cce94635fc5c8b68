/*
 * Holds a set of parameters for an effect and applies them together, in the order they were added.
 * GetOrAddParameter looks a name up once and stores its id, so Apply needs no names. The bundle
 * owns its parameters, and assignment reuses them if it can.
 */
#include "engine/graphics/effectsframework/kzshaderparameterbundle.h"

#include "engine/graphics/effectsframework/kzeffect.h"

#include <algorithm>

KZShaderParameterBundle& KZShaderParameterBundle::operator=(const KZShaderParameterBundle& other) {
    const auto isSame = [](const auto& mine, const auto& theirs) {
        return mine->mIndex == theirs->mIndex && mine->GetType() == theirs->GetType();
    };
    // CopyFrom casts without checking, so the types must match pair by pair. Copying in place also
    // keeps pointers from GetOrAddParameter valid, and self-assignment ends here, before the clear
    // below could destroy the source.
    if (std::ranges::equal(mParameters, other.mParameters, isSame)) {
        for (std::size_t i = 0; i < mParameters.size(); ++i)
            mParameters[i]->CopyFrom(*other.mParameters[i]);
        return *this;
    }
    mParameters.clear();
    for (const auto& parameter : other.mParameters)
        mParameters.emplace_back(parameter->Clone());
    return *this;
}

KZShaderParameter* KZShaderParameterBundle::GetOrAddParameter(KZEffect* effect, KZShaderParameterType type,
                                                              const char* name) {
    if (!KZ_ASSERT(effect, "NULL effect!"))
        return nullptr;
    const u32 id = effect->FindShaderParameter(name);
    // An unknown name gives null without an assertion, so callers must check the result.
    if (id == cInvalidShaderParameter)
        return nullptr;
    for (const auto& parameter : mParameters)
        if (parameter->mIndex == id)
            return KZ_ASSERT(parameter->GetType() == type,
                             "The parameter %s is already held as another type!", name)
                       ? parameter.get()
                       : nullptr;
    std::unique_ptr<KZShaderParameter> parameter(KZShaderParameterFactory(type));
    if (!KZ_ASSERT(parameter, "The parameter can't be null!"))
        return nullptr;
    parameter->SetIndex(id);
    // The array holds pointers, so the returned parameter stays where it is when the array grows.
    return mParameters.emplace_back(std::move(parameter)).get();
}

void KZShaderParameterBundle::Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const {
    for (const auto& parameter : mParameters)
        parameter->Apply(context, effect);
}
