#include "tools/json/jsonsource.h"

#include <algorithm>
#include <bit>
#include <fstream>
#include <sstream>
#include <utility>

namespace {

// Returns the length of the text up to the first byte that is no UTF-8.
size_t CountValidBytes(std::string_view text) {
    size_t valid = 0;
    while (valid < text.size()) {
        // A character that is not ASCII begins with as many set bits as it has bytes.
        const int ones = std::countl_one(static_cast<u8>(text[valid]));
        const size_t length = static_cast<size_t>(std::max(ones, 1));
        const std::string_view rest = text.substr(valid + 1, length - 1);
        if (ones == 1 || ones > 4 || rest.size() < length - 1 ||
            !std::ranges::all_of(rest, [](char byte) { return (byte & 0xC0) == 0x80; }))
            break;
        valid += length;
    }
    return valid;
}

} // namespace

bool JsonSource::Read(const std::filesystem::path& path, std::vector<std::string>* errors, bool isStrict) {
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        errors->push_back(path.string() + ": cannot be read");
        return false;
    }
    std::ostringstream content;
    content << file.rdbuf();
    return Parse(path, content.str(), errors, isStrict);
}

bool JsonSource::Parse(const std::filesystem::path& path, std::string text, std::vector<std::string>* errors,
                       bool isStrict) {
    mPath = path;
    mText = std::move(text);
    if (const size_t valid = CountValidBytes(mText); valid < mText.size()) {
        errors->push_back(
            MakeError(static_cast<std::ptrdiff_t>(valid), "is not UTF-8; save the file in that encoding"));
        return false;
    }
    Json::CharReaderBuilder builder;
    builder["allowComments"] = !isStrict;
    builder["allowTrailingCommas"] = !isStrict;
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
