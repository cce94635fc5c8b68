#pragma once

#include "host/models/matrix.h"

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

// The text format of models and animations. Each line describes one thing in words separated by blanks, its details
// are indented below it, and # starts a comment.

namespace modelmaker {

using host::models::Float4;

// Thrown while a line is read; the reader adds file and line.
struct Mistake {
    std::string text;
};

class Line {
public:
    Line(u32 number, u32 indent, std::vector<std::string> words)
        : mNumber(number), mIndent(indent), mWords(std::move(words)) {}

    u32 GetNumber() const { return mNumber; }
    u32 GetIndent() const { return mIndent; }
    bool IsAtEnd() const { return mNext == mWords.size(); }
    bool IsNextNumber() const;
    std::string Word(const char* what);
    f32 Number(const char* what);
    Float4 Point(const char* what); // three numbers

private:
    u32 mNumber;
    u32 mIndent;
    std::vector<std::string> mWords;
    size_t mNext = 0;
};

// Calls the function for each line that is not blank or a comment. Mistakes are collected as "FILE:LINE: TEXT", and
// the reading goes on.
void ReadLines(const std::filesystem::path& path, std::vector<std::string>& errors,
               const std::function<void(Line& line)>& read);

} // namespace modelmaker
