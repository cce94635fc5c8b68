#include "tools/json/jsonsource.h"

#include <algorithm>
#include <fstream>
#include <sstream>
#include <utility>

bool JsonSource::Read(const std::filesystem::path& path, std::vector<std::string>* errors,
                      bool allowComments) {
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        errors->push_back(path.string() + ": cannot be read");
        return false;
    }
    std::ostringstream content;
    content << file.rdbuf();
    return Parse(path, content.str(), errors, allowComments);
}

bool JsonSource::Parse(const std::filesystem::path& path, std::string text, std::vector<std::string>* errors,
                       bool allowComments) {
    mPath = path;
    mText = std::move(text);
    Json::CharReaderBuilder builder;
    builder["allowComments"] = allowComments;
    builder["collectComments"] = false;
    builder["failIfExtra"] = true;
    builder["rejectDupKeys"] = true;
    const std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
    std::string messages;
    if (reader->parse(mText.data(), mText.data() + mText.size(), &mRoot, &messages))
        return true;

    // The parser reports each mistake in two lines: "* Line 3, Column 5" and "  Missing ',' or '}'".
    std::istringstream lines(messages);
    bool isFirst = true;
    for (std::string place, problem; std::getline(lines, place) && std::getline(lines, problem);) {
        problem.erase(0, problem.find_first_not_of(' '));
        // After another mistake the parser may take the rest of the text for a surplus.
        if (!std::exchange(isFirst, false) && problem.starts_with("Extra"))
            continue;
        u32 line = 0, column = 0;
        std::sscanf(place.c_str(), "* Line %u, Column %u", &line, &column);
        if (problem.starts_with("Missing ','"))
            line = GetLineBefore(line, column);
        errors->push_back(path.string() + ":" + std::to_string(line) + ": " + problem);
    }
    return false;
}

// The parser notices a missing comma only at what follows, which is often in another line.
u32 JsonSource::GetLineBefore(u32 line, u32 column) const {
    size_t begin = 0;
    for (u32 i = 1; i < line; ++i)
        begin = mText.find('\n', begin) + 1;
    return GetLine(static_cast<std::ptrdiff_t>(mText.find_last_not_of(" \t\r\n", begin + column - 2)));
}

u32 JsonSource::GetLine(std::ptrdiff_t offset) const {
    const auto end = mText.begin() + std::clamp<std::ptrdiff_t>(offset, 0, std::ssize(mText));
    return static_cast<u32>(1 + std::count(mText.begin(), end, '\n'));
}

std::string JsonSource::MakeError(std::ptrdiff_t offset, const std::string& text) const {
    return mPath.string() + ":" + std::to_string(GetLine(offset)) + ": " + text;
}
