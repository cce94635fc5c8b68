#pragma once

// A JSON source file whose mistakes are reported with their line numbers.

#include "host/types.h"

#include <json/json.h>

#include <filesystem>
#include <string>
#include <vector>

class JsonSource {
public:
    // Returns false, and adds an error for each mistake, if the file is not valid JSON. Only a strict one has neither
    // comments nor commas before a closing bracket.
    bool Read(const std::filesystem::path& path, std::vector<std::string>* errors, bool isStrict = false);
    // The same for text that has been read already. The path is only for the errors.
    bool Parse(const std::filesystem::path& path, std::string text, std::vector<std::string>* errors,
               bool isStrict = false);

    const Json::Value& GetRoot() const { return mRoot; }
    // Returns the line of a value. The offset comes from the value's getOffsetStart.
    u32 GetLine(std::ptrdiff_t offset) const;
    u32 GetLine(const Json::Value& value) const { return GetLine(value.getOffsetStart()); }
    // Returns "FILE:LINE: text".
    std::string MakeError(std::ptrdiff_t offset, const std::string& text) const;
    std::string MakeError(const Json::Value& value, const std::string& text) const {
        return MakeError(value.getOffsetStart(), text);
    }

private:
    // Returns the line of the last text before a place.
    u32 GetLineBefore(u32 line, u32 column) const;

    std::filesystem::path mPath;
    std::string mText;
    Json::Value mRoot;
};
