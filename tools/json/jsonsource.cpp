#include "tools/json/jsonsource.h"

#include <algorithm>
#include <fstream>
#include <sstream>

bool JsonSource::Read(const std::filesystem::path& path, std::vector<std::string>* errors,
                      bool allowComments) {
    mPath = path;
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        errors->push_back(path.string() + ": cannot be read");
        return false;
    }
    std::ostringstream content;
    content << file.rdbuf();
    mText = content.str();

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
    for (std::string place, text; std::getline(lines, place) && std::getline(lines, text);) {
        unsigned line = 0;
        std::sscanf(place.c_str(), "* Line %u", &line);
        errors->push_back(path.string() + ":" + std::to_string(line) + ": " +
                          text.substr(text.find_first_not_of(' ')));
    }
    return false;
}

u32 JsonSource::GetLine(std::ptrdiff_t offset) const {
    const auto end = mText.begin() + std::clamp<std::ptrdiff_t>(offset, 0, std::ssize(mText));
    return static_cast<u32>(1 + std::count(mText.begin(), end, '\n'));
}

std::string JsonSource::MakeError(std::ptrdiff_t offset, const std::string& text) const {
    return mPath.string() + ":" + std::to_string(GetLine(offset)) + ": " + text;
}
