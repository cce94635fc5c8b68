#pragma once

// Type-checked calls between the program and the scripts of a movie. Use them only in the Update job.
//     KZInvoke(clip, "SetWaveStatus", 0, 12);
//     KZRegisterCallback(clip, "OnOverButton", this, &BuildPanel::OnOverButton, {"towerType", "upgrade"});
//
// A KZString is passed as a string, i32 as Int, u32 as UInt, f32 as Number, bool as a boolean, and a KZArray
// as an array. A callback's arguments must have exactly these types, or it asserts and is not called. A
// callback without parameters ignores its arguments, and one that takes KZFlashParams checks them itself.

#include "engine/utilities/kzsafeptr.h"
#include "engine/utilities/kzstring.h"
#include "host/movies/value.h"

#include <array>
#include <functional>
#include <tuple>

using KZFlashValue = host::movies::Value;
using KZFlashParams = host::movies::FunctionHandler::Parameters;

// These create an empty array or object in the root movie. Without a root movie, they assert and return an
// undefined value.
KZFlashValue KZCreateFlashArray();
KZFlashValue KZCreateFlashObject();

template <class T>
KZFlashValue KZToFlash(const T& value);

// Returns an array of the function's results for each element.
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

// Creates an object, as in KZMakeFlashObject({{"id", mission.mName}, {"disabled", mission.mDisabled}}).
KZFlashValue KZMakeFlashObject(std::initializer_list<KZFlashMember> members);

// If the value is not a string, this clears `out` and returns false.
bool ReadStringArgument(const KZFlashValue& value, KZString* out);

KZFlashValue KZInvokeWithValues(const KZFlashValue& target, const char* method,
                                std::span<const KZFlashValue> arguments);

// Calls the method and returns its result. Asserts if the method is missing or fails. Does nothing if the
// target is undefined.
template <class... Arguments>
KZFlashValue KZInvoke(const KZFlashValue& target, const char* method, const Arguments&... arguments) {
    if (target.IsUndefined())
        return {};
    const std::array<KZFlashValue, sizeof...(Arguments)> values = {KZToFlash(arguments)...};
    return KZInvokeWithValues(target, method, values);
}

// Replaces the target's placeholder function of that name with the callback.
void KZRegisterCallback(const KZFlashValue& target, const char* name,
                        std::function<void(const KZFlashParams&)> function);

// The rest of this file implements the checked callbacks.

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

// Registers a method as a callback. The object is held by safe pointer, so the method is called only while it
// lives. The method's return value becomes the result of the call. All names must be string literals, and the
// parameter names appear in assertions.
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
