#pragma once

// A fuzz target gives arbitrary bytes to one reader of outside data. Each fuzz_NAME.cpp defines one, and becomes
// the program fuzz_NAME. ./fuzz.sh builds it with libFuzzer, which searches for inputs that do harm. In every other
// build it is a test that runs its seeds and the files in the folder fuzz_NAME beside the source, which are inputs
// that once failed.
//
// libFuzzer needs Clang, and Clang 14 cannot compile GCC 12's std::views or the range algorithms that return a
// subrange. The game therefore does not use them.

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

class FuzzTarget {
public:
    virtual ~FuzzTarget() = default;

    // Valid inputs for the search to start from. Run must accept each of them, which shows that the search gets
    // past the headers and checksums.
    virtual std::vector<std::string> MakeSeeds() = 0;
    // Returns whether the reader accepted the bytes. Bad data may cause log lines and failed assertions, but no
    // crash, hang or leak.
    virtual bool Run(std::string_view bytes) = 0;
};

std::unique_ptr<FuzzTarget> CreateFuzzTarget();

// Ends the program unless the promise is kept.
void Require(bool isKept, const char* promise);

// The compiled assets whose names end in the suffix, such as ".glb", and that have at most so many bytes.
std::vector<std::string> ReadCompiledAssets(std::string_view suffix, size_t maxSize);
