#pragma once

// A failed assertion fails the running test, on whichever thread it happens, unless the test expects it.

#include <gtest/gtest.h>

#include <atomic>
#include <string>

// As long as an object of this class exists, assertions do not fail the test.
class ExpectedAssertions {
public:
    ExpectedAssertions() { ++sDepth; }
    ~ExpectedAssertions() { --sDepth; }
    ExpectedAssertions(const ExpectedAssertions&) = delete;
    ExpectedAssertions& operator=(const ExpectedAssertions&) = delete;

    static bool AreExpected() { return sDepth > 0; }

private:
    static inline std::atomic<int> sDepth = 0;
};

// Returns what the code writes to standard error. Assertions and log lines go there as long as there is no
// log. The code may assert; the caller checks the text.
template <class Code>
std::string ReportsOf(Code&& code) {
    const ExpectedAssertions expected;
    testing::internal::CaptureStderr();
    code();
    return testing::internal::GetCapturedStderr();
}
