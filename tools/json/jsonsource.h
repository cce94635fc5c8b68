#pragma once

// JSON sources whose mistakes are told by line.

#include "host/types.h"

#include <json/json.h>

#include <filesystem>
#include <string>
#include <vector>

class JsonSource {
public:
    // False, with an error for each mistake, when the file is no JSON.
    bool Read(const std::filesystem::path& path, std::vector<std::string>* errors, bool allowComments = true);

    const Json::Value& GetRoot() const { return mRoot; }
    // Of a value by where it begins, which its getOffsetStart tells.
    u32 GetLine(std::ptrdiff_t offset) const;
    u32 GetLine(const Json::Value& value) const { return GetLine(value.getOffsetStart()); }
    // "FILE:LINE: text"
    std::string MakeError(std::ptrdiff_t offset, const std::string& text) const;
    std::string MakeError(const Json::Value& value, const std::string& text) const {
        return MakeError(value.getOffsetStart(), text);
    }

private:
    std::filesystem::path mPath;
    std::string mText;
    Json::Value mRoot;
};
