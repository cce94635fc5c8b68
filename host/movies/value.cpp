#include "host/movies/value.h"

#include "host/movies/displayobject.h"
#include "host/movies/script.h"

namespace host::movies {

namespace {

// Runs code with the object on top of the interpreter's stack. Returns false if there is no object or the
// code fails.
template <class Code>
bool WithObject(const Value& value, Code&& code) {
    ScriptObject* object = value.GetObject();
    if (!object || !object->machine)
        return false;
    Machine& machine = *object->machine;
    return machine.Run([&] {
        duk_push_heapptr(machine.GetContext(), object->heapObject);
        code(machine, machine.GetContext());
    });
}

} // namespace

Value::Kind Value::GetKind() const {
    static constexpr Kind cKinds[] = {Kind::Undefined, Kind::Boolean, Kind::Int,
                                      Kind::UInt,      Kind::Number,  Kind::String};
    if (const ScriptObject* object = GetObject())
        return object->machine ? object->kind : Kind::Undefined;
    return cKinds[mContent.index()];
}

const std::string& Value::GetString() const {
    static const std::string cEmpty;
    const std::string* text = std::get_if<std::string>(&mContent);
    return text ? *text : cEmpty;
}

ScriptObject* Value::GetObject() const {
    const auto* object = std::get_if<std::shared_ptr<ScriptObject>>(&mContent);
    return object ? object->get() : nullptr;
}

bool Value::GetMember(const char* name, Value* result) const {
    Value member;
    WithObject(*this, [&](Machine& machine, duk_context* context) {
        duk_get_prop_string(context, -1, name);
        member = machine.Get(-1);
    });
    *result = std::move(member);
    return !result->IsUndefined();
}

bool Value::SetMember(const char* name, const Value& value) const {
    return WithObject(*this, [&](Machine& machine, duk_context* context) {
        machine.Push(value);
        duk_put_prop_string(context, -2, name);
    });
}

bool Value::Invoke(const char* name, std::span<const Value> arguments, Value* result) const {
    bool hasFunction = false;
    const ScriptObject* object = GetObject();
    return object && object->machine &&
           object->machine->Call(object->heapObject, name, arguments, result, &hasFunction);
}

bool Value::Call(std::span<const Value> arguments, Value* result) const {
    return GetKind() == Kind::Function && WithObject(*this, [&](Machine& machine, duk_context* context) {
               duk_require_stack(context, duk_idx_t(arguments.size()));
               for (const Value& argument : arguments)
                   machine.Push(argument);
               duk_call(context, duk_idx_t(arguments.size()));
               if (result)
                   *result = machine.Get(-1);
           });
}

bool Value::operator==(const Value& other) const {
    const ScriptObject* object = GetObject();
    const ScriptObject* otherObject = other.GetObject();
    if (object && otherObject)
        return object->machine == otherObject->machine && object->heapObject == otherObject->heapObject;
    return mContent == other.mContent;
}

u32 Value::GetArraySize() const {
    u32 size = 0;
    if (GetKind() == Kind::Array)
        WithObject(*this, [&](Machine&, duk_context* context) { size = u32(duk_get_length(context, -1)); });
    return size;
}

bool Value::SetArraySize(u32 size) const {
    return GetKind() == Kind::Array &&
           WithObject(*this, [&](Machine&, duk_context* context) { duk_set_length(context, -1, size); });
}

bool Value::GetElement(u32 index, Value* result) const {
    Value element;
    WithObject(*this, [&](Machine& machine, duk_context* context) {
        duk_get_prop_index(context, -1, index);
        element = machine.Get(-1);
    });
    *result = std::move(element);
    return !result->IsUndefined();
}

bool Value::SetElement(u32 index, const Value& value) const {
    return WithObject(*this, [&](Machine& machine, duk_context* context) {
        machine.Push(value);
        duk_put_prop_index(context, -2, index);
    });
}

bool Value::IsShown() const {
    bool isShown = false;
    WithObject(*this, [&](Machine&, duk_context* context) {
        const DisplayObject* object = GetDisplayObject(context, -1);
        isShown = object && object->IsShown();
    });
    return isShown;
}

} // namespace host::movies
