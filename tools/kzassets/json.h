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
    bool Read(const std::filesystem::path& path, std::vector<std::string>* errors);

    const Json::Value& GetRoot() const { return mRoot; }
    u32 GetLine(const Json::Value& value) const;
    // "FILE:LINE: text"
    std::string MakeError(const Json::Value& value, const std::string& text) const;

private:
    std::filesystem::path mPath;
    std::string mText;
    Json::Value mRoot;
};
