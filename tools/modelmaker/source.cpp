/*
 * Splits a text file into lines of words and hands each line that has any to a callback. The
 * callback takes the words in order through Line, whose methods throw a Mistake on wrong input.
 * ReadLines turns that into an error with path and line number and goes on, so one run reports the
 * mistakes of many lines, at most one for each.
 */
#include "tools/modelmaker/source.h"

#include <charconv>
#include <fstream>
#include <sstream>

namespace modelmaker {
namespace {

bool ReadNumber(const std::string& word, f32& number) {
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    // The whole word must be used up, so "12a" is no number. The limit also rejects infinity and
    // NaN, which from_chars accepts.
    return error == std::errc() && end == word.data() + word.size() && std::abs(number) < 1e5f;
}

} // namespace

// Looks without taking the word, so a list of numbers can end at the next option.
bool Line::IsNextNumber() const {
    f32 number;
    return !IsAtEnd() && ReadNumber(mWords[mNext], number);
}

std::string Line::Word(const char* what) {
    if (IsAtEnd()) {
        throw Mistake{std::string(what) + " is missing at the end of the line"};
    }
    return mWords[mNext++];
}

f32 Line::Number(const char* what) {
    const std::string word = Word(what);
    f32 number;
    if (!ReadNumber(word, number)) {
        throw Mistake{std::string(what) + " must be a number, not \"" + word + "\""};
    }
    return number;
}

Float4 Line::Point(const char* what) {
    // The declarations run from left to right, so the words are taken in the order x, y, z.
    const f32 x = Number(what), y = Number(what), z = Number(what);
    return Float4{x, y, z, 0};
}

void ReadLines(const std::filesystem::path& path, std::vector<std::string>& errors,
               const std::function<void(Line& line)>& read) {
    std::ifstream file(path);
    if (!file) {
        errors.push_back(path.string() + ": cannot be read");
        return;
    }
    std::string text;
    char blank = 0; // the one that this file is indented with
    for (u32 number = 1; std::getline(file, text); ++number) {
        if (constexpr std::string_view cByteOrderMark = "\xEF\xBB\xBF"; text.starts_with(cByteOrderMark)) {
            text.erase(0, cByteOrderMark.size());
        }
        std::istringstream stream(text.substr(0, text.find('#')));
        std::vector<std::string> words;
        for (std::string word; stream >> word;) {
            words.push_back(word);
        }
        if (words.empty()) {
            continue;
        }
        const std::string indent = text.substr(0, text.find_first_not_of(" \t"));
        // The first indented line settles the character for the rest of the file. Mixing is
        // refused below because the depth counts characters, and a tab would count as much as a
        // blank.
        blank = blank || indent.empty() ? blank : indent[0];
        Line line(number, static_cast<u32>(indent.size()), std::move(words));
        try {
            if (indent.find_first_not_of(blank) != indent.npos) {
                throw Mistake{"tabs and blanks are mixed before this line and those above it"};
            }
            read(line);
            // The callback has to take all words, so a surplus one is reported and not ignored.
            if (!line.IsAtEnd()) {
                throw Mistake{"\"" + line.Word("") + "\" is one word too many"};
            }
        } catch (const Mistake& mistake) {
            errors.push_back(path.string() + ":" + std::to_string(number) + ": " + mistake.text);
        }
    }
}

} // namespace modelmaker
