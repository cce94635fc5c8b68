/*
 * Connects C++ code with the Flash movie in both directions. Outward, arrays and objects are
 * created through the UI manager's root movie, and KZInvokeWithValues calls methods on a target.
 * Inward, KZRegisterCallback wraps a C++ function in a handler and stores it as a member of a
 * movie object. Such a function can check its parameters with KZCheckArgumentCount and the
 * KZReadArgument overloads, which report a mismatch and return false.
 */
#include "engine/ui/kzflash.h"

#include "engine/ui/kzuimanagerscaleform.h"
#include "engine/utilities/debug/kzlog.h"
#include "host/movies/movie.h"

#include <set>

using Kind = KZFlashValue::Kind;

namespace {

class KZSFCallbackHandler : public host::movies::FunctionHandler {
public:
    explicit KZSFCallbackHandler(std::function<void(const KZFlashParams&)> function)
        : mFunction(std::move(function)) {}
    void Call(const Parameters& parameters) override { mFunction(parameters); }

private:
    std::function<void(const KZFlashParams&)> mFunction;
};

// Null while there is no UI manager, so callers check the result.
host::movies::Movie* GetRootMovie() {
    return gpUIManager ? gpUIManager->GetRootMovie() : nullptr;
}

// KZ_ASSERT yields its condition, so one expression both reports a wrong kind and returns the
// verdict.
bool CheckKind(const char* callback, u32 position, const char* name, bool isRight, const char* typeName) {
    return KZ_ASSERT(isRight, "Parameter %d (%s) in%s is invalid. Should be %s.", position, name ? name : "",
                     callback, typeName);
}

} // namespace

KZFlashValue KZCreateFlashArray() {
    host::movies::Movie* movie = GetRootMovie();
    return KZ_ASSERT(movie, "NULL root movie when trying to create array") ? movie->CreateArray()
                                                                           : KZFlashValue();
}

KZFlashValue KZCreateFlashObject() {
    host::movies::Movie* movie = GetRootMovie();
    return KZ_ASSERT(movie, "NULL root movie when trying to create object") ? movie->CreateObject()
                                                                            : KZFlashValue();
}

KZFlashValue KZMakeFlashObject(std::initializer_list<KZFlashMember> members) {
    const KZFlashValue object = KZCreateFlashObject();
    for (const KZFlashMember& member : members)
        object.SetMember(member.mName, member.mValue);
    return object;
}

// `out` is written even if the value is not a string, so the return value decides whether it may
// be used.
bool ReadStringArgument(const KZFlashValue& value, KZString* out) {
    *out = KZString(std::string_view(value.GetString()));
    return value.GetKind() == Kind::String;
}

KZFlashValue KZInvokeWithValues(const KZFlashValue& target, const char* method,
                                std::span<const KZFlashValue> arguments) {
    // The methods that failed when they were last called. The game calls some in every frame, so only the first of a
    // row of failures is reported.
    static std::set<std::string> sFailing;
    KZFlashValue result;
    if (target.Invoke(method, arguments, &result)) {
        // A success ends the row of failures. Testing for empty first avoids building a
        // std::string for the lookup on every successful call.
        if (!sFailing.empty())
            sFailing.erase(method);
        return result;
    }
    // The insertion fails if the name is already there. A method that fails in frames 1 to 3,
    // works in 4 and fails in 5 is reported in 1 and 5. The key is the name alone, so all targets
    // share it.
    if (!sFailing.insert(method).second)
        return {};
    // The lookup tells a missing method from one that exists but failed. The second message comes
    // in either case.
    KZFlashValue member;
    KZ_ASSERT(target.GetMember(method, &member), "Method %s does not exist in flash", method);
    KZ_FAIL("Invoke %s failed", method);
    return {};
}

void KZRegisterCallback(const KZFlashValue& target, const char* name,
                        std::function<void(const KZFlashParams&)> function) {
    host::movies::Movie* movie = GetRootMovie();
    if (!movie || !KZ_ASSERT(!target.IsUndefined(), "NULL pObject when creating callback for %s", name))
        return;
    // A missing function is only logged. The callback is still set below.
    if (KZFlashValue placeholder; !target.GetMember(name, &placeholder) || placeholder.IsUndefined())
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Error,
                    "Registering callback \"%s\", but that function does not exist in the Flash movie.",
                    name);
    // The handler is handed over and not kept here, so whatever the function captures by pointer
    // must live as long as the movie can call it.
    if (target.SetMember(name,
                         movie->CreateFunction(std::make_shared<KZSFCallbackHandler>(std::move(function)))))
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Verbose, "Callback \"%s\" registered successfully.", name);
    else
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Error, "Callback \"%s\" failed to register.", name);
}

bool KZCheckArgumentCount(const char* callback, const KZFlashParams& params, u32 expected) {
    const u32 count = static_cast<u32>(params.arguments.size());
    // Extra arguments fail just as missing ones do.
    return KZ_ASSERT(count == expected, "Wrong number of parameters in %s. Got %d. Expected %d.", callback,
                     count, expected);
}

bool KZReadArgument(const char* callback, u32 position, const char* name, const KZFlashValue& value,
                    KZString* out) {
    return CheckKind(callback, position, name, ReadStringArgument(value, out), "KZString");
}

// The kind must match exactly: a 5 that arrives as UInt is reported here, although `out` has been
// written by then.
bool KZReadArgument(const char* callback, u32 position, const char* name, const KZFlashValue& value,
                    i32* out) {
    *out = value.GetInt();
    return CheckKind(callback, position, name, value.GetKind() == Kind::Int, "s32");
}

bool KZReadArgument(const char* callback, u32 position, const char* name, const KZFlashValue& value,
                    u32* out) {
    *out = value.GetUInt();
    return CheckKind(callback, position, name, value.GetKind() == Kind::UInt, "u32");
}

bool KZReadArgument(const char* callback, u32 position, const char* name, const KZFlashValue& value,
                    f32* out) {
    *out = static_cast<f32>(value.GetNumber());
    return CheckKind(callback, position, name, value.GetKind() == Kind::Number, "f32");
}

bool KZReadArgument(const char* callback, u32 position, const char* name, const KZFlashValue& value,
                    bool* out) {
    *out = value.GetBool();
    return CheckKind(callback, position, name, value.GetKind() == Kind::Boolean, "KZBOOL");
}
