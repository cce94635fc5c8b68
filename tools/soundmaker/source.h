/*
 * Reads single members of a JSON object with a check of type and range, and reports a mistake by
 * exception. Callers first pass the object to CheckMembers, which makes sure it is an object and
 * catches misspelt names, and then fetch each member with the getter for its type. Missing members
 * are not mistakes here: they give a default, false or an empty list.
 */
#pragma once

// Functions that read the members of JSON sources. They throw SourceError for an unknown member or a wrong type.

#include "tools/json/jsonsource.h"

#include <algorithm>
#include <initializer_list>
#include <stdexcept>
#include <string_view>

namespace soundmaker {

// Reports a mistake in a source. The offset is where the wrong value begins.
struct SourceError : std::runtime_error {
    // The offset comes from the parser, so the value should be one read from the source, or its
    // copy.
    SourceError(const Json::Value& at, const std::string& text)
        : std::runtime_error(text), offset(at.getOffsetStart()) {}
    ptrdiff_t offset;
};

inline void CheckMembers(const Json::Value& object, std::initializer_list<std::string_view> known) {
    if (!object.isObject())
        throw SourceError(object, "an object is expected here");
    for (const std::string& name : object.getMemberNames())
        if (std::find(known.begin(), known.end(), name) == known.end())
            throw SourceError(object[name], "unknown member \"" + name + "\"");
}

// Both limits are allowed values. The default is returned unchecked, so it may lie outside them.
inline f32 GetNumber(const Json::Value& object, const char* name, f32 otherwise, f32 least = -1e9f,
                     f32 most = 1e9f) {
    if (!object.isMember(name))
        return otherwise;
    const Json::Value& value = object[name];
    if (!value.isNumeric() || value.asFloat() < least || value.asFloat() > most)
        throw SourceError(value, std::string("\"") + name + "\" must be a number from " +
                                     std::to_string(least) + " to " + std::to_string(most));
    return value.asFloat();
}

inline std::string GetText(const Json::Value& object, const char* name, const char* otherwise) {
    if (!object.isMember(name))
        return otherwise;
    if (!object[name].isString())
        throw SourceError(object[name], std::string("\"") + name + "\" must be a text");
    return object[name].asString();
}

inline bool GetSwitch(const Json::Value& object, const char* name) {
    // On a const object, [] gives null for a missing member and adds nothing. A missing member and
    // an explicit null therefore both count as false.
    const Json::Value& value = object[name];
    if (!value.isNull() && !value.isBool())
        throw SourceError(value, std::string("\"") + name + "\" must be true or false");
    return value.isBool() && value.asBool();
}

inline Json::Value::Members GetNames(const Json::Value& object, const char* name) {
    const Json::Value& value = object[name];
    if (!value.isNull() && !value.isObject())
        throw SourceError(value, std::string("\"") + name + "\" must be an object");
    return value.getMemberNames();
}

// Returns an empty list if the member is missing.
inline const Json::Value& GetList(const Json::Value& object, const char* name) {
    // A missing member gives JsonCpp's shared null value, so the returned reference stays valid
    // and iterating over it does nothing.
    const Json::Value& value = object[name];
    if (!value.isNull() && !value.isArray())
        throw SourceError(value, std::string("\"") + name + "\" must be a list");
    return value;
}

} // namespace soundmaker
