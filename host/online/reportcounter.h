#pragma once

// Keeps a log short, whatever strangers do. A problem is passed on when it first comes, and once a minute with the
// number of times that it has come again. Thread-safe.

#include "host/online/database.h"

#include <chrono>
#include <map>
#include <mutex>

namespace host::online {

class ReportCounter {
public:
    explicit ReportCounter(Reporter output) : mOutput(std::move(output)) {}
    ~ReportCounter() { Summarize(); }

    void Report(const std::string& problem);
    // Call this regularly.
    void Update();

private:
    using Clock = std::chrono::steady_clock;

    void Summarize();

    Reporter mOutput;
    std::mutex mMutex; // guards the next two members and the output
    std::map<std::string, u64> mRepetitions;
    Clock::time_point mNextSummary = Clock::now();
};

} // namespace host::online
