#pragma once

// Checked calls between the program and the scripts of a movie. All of this belongs to the Update job.
//     KZInvoke(clip, "SetWaveStatus", 0, 12);
//     KZRegisterCallback(clip, "OnOverButton", this, &BuildPanel::OnOverButton, {"towerType", "upgrade"});
//
// KZString travels as a string, i32 as Int, u32 as UInt, f32 as Number, bool as a boolean, and a KZArray as an
// array. A callback's arguments must have exactly these kinds; otherwise it asserts and is not called. A
// callback without parameters ignores its arguments, and one that takes KZFlashParams examines them itself.

#include "engine/utilities/kzsafeptr.h"
#include "engine/utilities/kzstring.h"
#include "host/movies/value.h"

#include <array>
#include <functional>
#include <tuple>

using KZFlashValue = host::movies::Value;
using KZFlashParams = host::movies::FunctionHandler::Parameters;

// A new empty array or object of the root movie. Without a root movie they assert and are undefined.
KZFlashValue KZCreateFlashArray();
KZFlashValue KZCreateFlashObject();

template <class T>
KZFlashValue KZToFlash(const T& value);

// An array of what the function returns for each element.
template <class Range, class Convert>
KZFlashValue KZToFlashArray(const Range& elements, Convert&& convert) {
    const KZFlashValue array = KZCreateFlashArray();
    u32 index = 0;
    for (const auto& element : elements)
        array.SetElement(index++, KZToFlash(convert(element)));
    return array;
}

template <class T>
KZFlashValue KZToFlash(const T& value) {
    if constexpr (std::is_base_of_v<KZString, T>)
        return KZFlashValue(std::string(value.GetView()));
    else if constexpr (std::is_constructible_v<KZFlashValue, const T&>)
        return KZFlashValue(value);
    else
        return KZToFlashArray(value, std::identity());
}

struct KZFlashMember {
    template <class T>
    KZFlashMember(const char* name, const T& value) : mName(name), mValue(KZToFlash(value)) {}

    const char* mName;
    KZFlashValue mValue;
};

// KZMakeFlashObject({{"id", mission.mName}, {"disabled", mission.mDisabled}})
KZFlashValue KZMakeFlashObject(std::initializer_list<KZFlashMember> members);

// Returns false, and an empty text, for a value that is no string.
bool ReadStringArgument(const KZFlashValue& value, KZString* out);

KZFlashValue KZInvokeWithValues(const KZFlashValue& target, const char* method,
                                std::span<const KZFlashValue> arguments);

// Returns what the method returned. Asserts if it is missing or fails. An undefined target is not called.
template <class... Arguments>
KZFlashValue KZInvoke(const KZFlashValue& target, const char* method, const Arguments&... arguments) {
    if (target.IsUndefined())
        return {};
    const std::array<KZFlashValue, sizeof...(Arguments)> values = {KZToFlash(arguments)...};
    return KZInvokeWithValues(target, method, values);
}

// Replaces the target's placeholder of that name.
void KZRegisterCallback(const KZFlashValue& target, const char* name,
                        std::function<void(const KZFlashParams&)> function);

// What follows makes the checked callbacks work.

bool KZCheckArgumentCount(const char* callback, const KZFlashParams& params, u32 expected);
// The position counts from 1.
bool KZReadArgument(const char* callback, u32 position, const char* name, const KZFlashValue& value,
                    KZString* out);
bool KZReadArgument(const char* callback, u32 position, const char* name, const KZFlashValue& value,
                    i32* out);
bool KZReadArgument(const char* callback, u32 position, const char* name, const KZFlashValue& value,
                    u32* out);
bool KZReadArgument(const char* callback, u32 position, const char* name, const KZFlashValue& value,
                    f32* out);
bool KZReadArgument(const char* callback, u32 position, const char* name, const KZFlashValue& value,
                    bool* out);

// Calls a method of a class that safe pointers can name, for as long as the object lives. What the method
// returns becomes the result of the call. The names are literals; those of the parameters serve the assertions.
template <class Result, class Class, class... Parameters, class Method>
void KZRegisterMethod(const KZFlashValue& target, const char* name, Class* object, Method method,
                      std::array<const char*, sizeof...(Parameters)> parameterNames) {
    KZRegisterCallback(target, name, [=, self = KZSafePtr<Class>(object)](const KZFlashParams& params) {
        const auto call = [&](const auto&... arguments) {
            if constexpr (std::is_void_v<Result>)
                std::invoke(method, self.Get(), arguments...);
            else
                *params.result = KZToFlash(std::invoke(method, self.Get(), arguments...));
        };
        if (!self)
            return;
        if constexpr (std::is_invocable_v<Method, Class*, const KZFlashParams&>) {
            call(params);
        } else if constexpr (sizeof...(Parameters) == 0) {
            call();
        } else if (KZCheckArgumentCount(name, params, sizeof...(Parameters))) {
            std::tuple<std::decay_t<Parameters>...> values;
            u32 index = 0;
            bool isValid = true;
            const auto read = [&](auto& value) {
                isValid &=
                    KZReadArgument(name, index + 1, parameterNames[index], params.arguments[index], &value);
                ++index;
            };
            std::apply([&](auto&... value) { (read(value), ...); }, values);
            if (isValid)
                std::apply(call, values);
        }
    });
}

template <class Result, class Class, class... Parameters>
void KZRegisterCallback(const KZFlashValue& target, const char* name, std::type_identity_t<Class>* object,
                        Result (Class::*method)(Parameters...),
                        std::array<const char*, sizeof...(Parameters)> parameterNames = {}) {
    KZRegisterMethod<Result, Class, Parameters...>(target, name, object, method, parameterNames);
}

template <class Result, class Class, class... Parameters>
void KZRegisterCallback(const KZFlashValue& target, const char* name, std::type_identity_t<Class>* object,
                        Result (Class::*method)(Parameters...) const,
                        std::array<const char*, sizeof...(Parameters)> parameterNames = {}) {
    KZRegisterMethod<Result, Class, Parameters...>(target, name, object, method, parameterNames);
}
