#pragma once

#include <gtest/gtest.h>

#include <string>

// What the code writes to standard error. Assertions and log lines go there as long as there is no log.
template <class Code>
std::string ReportsOf(Code&& code) {
    testing::internal::CaptureStderr();
    code();
    return testing::internal::GetCapturedStderr();
}
