#pragma once

// Values that travel between the program and the scripts of a movie.
//
// Numbers come in three kinds, which callers tell apart: a script's whole number arrives as Int, any other as
// Number; int(x), uint(x) and num(x) in the script choose the kind themselves. Text is UTF-8.
//
// Plain values may be made, copied and destroyed on any thread. A value that refers to something in the movie
// (array, object, function, display object) belongs to the thread that advances the movie. It keeps its
// object alive, and becomes undefined when the movie dies.

#include "host/types.h"

#include <concepts>
#include <memory>
#include <span>
#include <string>
#include <variant>

namespace host::movies {

class ScriptObject;

class Value {
public:
    enum class Kind : u8 { Undefined, Boolean, Int, UInt, Number, String, Array, Object, Function, Display };

    Value() = default;
    template <std::same_as<bool> Bool> // keeps pointers from converting to bool
    Value(Bool value) : mContent(value) {}
    Value(i32 value) : mContent(value) {}
    Value(u32 value) : mContent(value) {}
    Value(f32 value) : mContent(f64(value)) {}
    Value(f64 value) : mContent(value) {}
    Value(const char* text) : mContent(std::string(text ? text : "")) {}
    Value(std::string text) : mContent(std::move(text)) {}
    explicit Value(std::shared_ptr<ScriptObject> object) : mContent(std::move(object)) {}

    Kind GetKind() const;
    bool IsUndefined() const { return GetKind() == Kind::Undefined; }

    // These return the content, or zero, false or an empty string if the value is of another kind. Nothing is
    // converted.
    bool GetBool() const { return Get<bool>(); }
    i32 GetInt() const { return Get<i32>(); }
    u32 GetUInt() const { return Get<u32>(); }
    f64 GetNumber() const { return Get<f64>(); }
    const std::string& GetString() const;

    // These work on values that refer to something in the movie. On other values, they do nothing and return
    // false or 0.
    bool GetMember(const char* name, Value* result) const; // returns false if there is no such member
    bool SetMember(const char* name, const Value& value) const;
    // Calls a function of the object, with the object as `this`. Returns false if the function is missing or
    // the script fails. The log says where it failed.
    bool Invoke(const char* name, std::span<const Value> arguments = {}, Value* result = nullptr) const;

    // Calls a function value.
    bool Call(std::span<const Value> arguments = {}, Value* result = nullptr) const;

    // Objects are compared by identity.
    bool operator==(const Value& other) const;

    u32 GetArraySize() const;
    bool SetArraySize(u32 size) const;
    bool GetElement(u32 index, Value* result) const;
    bool SetElement(u32 index, const Value& value) const;

    // Returns true if the value is a display object on the stage, and it and all its ancestors are visible.
    bool IsShown() const;

    ScriptObject* GetObject() const;

private:
    template <class T>
    T Get() const {
        const T* value = std::get_if<T>(&mContent);
        return value ? *value : T();
    }

    std::variant<std::monostate, bool, i32, u32, f64, std::string, std::shared_ptr<ScriptObject>> mContent;
};

// A function of the program that scripts call.
class FunctionHandler {
public:
    struct Parameters {
        Value* result;     // undefined unless the handler sets it
        const Value& self; // the script's `this`
        std::span<const Value> arguments;
    };

    virtual ~FunctionHandler() = default;
    virtual void Call(const Parameters& parameters) = 0;
};

} // namespace host::movies
