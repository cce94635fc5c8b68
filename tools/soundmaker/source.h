#pragma once

// Reading the JSON sources of sounds: every member must be known and of its type, and a mistake names its
// line.

#include "host/types.h"

#include <json/json.h>

#include <algorithm>
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <string_view>

namespace soundmaker {

// A mistake in a source: where the value at fault begins, and what is wrong with it.
struct SourceError : std::runtime_error {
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

} // namespace soundmaker
