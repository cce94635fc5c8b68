#include "host/online/reportcounter.h"

namespace host::online {

namespace {

using namespace std::chrono_literals;

constexpr auto cInterval = 60s;
constexpr size_t cMaxProblems = 50; // different ones in one interval

} // namespace

void ReportCounter::Report(const std::string& problem) {
    const std::lock_guard lock(mMutex);
    const bool isListed = mRepetitions.contains(problem) || mRepetitions.size() < cMaxProblems;
    const auto [entry, isNew] = mRepetitions.try_emplace(isListed ? problem : "There are more problems.");
    if (isNew)
        mOutput(entry->first);
    else
        ++entry->second;
}

void ReportCounter::Update() {
    const std::lock_guard lock(mMutex);
    if (Clock::now() < mNextSummary)
        return;
    mNextSummary = Clock::now() + cInterval;
    Summarize();
}

// A problem that has come again stays known, so that it is not reported as a new one in the next minute.
void ReportCounter::Summarize() {
    for (auto entry = mRepetitions.begin(); entry != mRepetitions.end();) {
        auto& [problem, count] = *entry;
        if (count == 0) {
            entry = mRepetitions.erase(entry);
            continue;
        }
        mOutput(problem + " (" + std::to_string(count) + " more times)");
        count = 0;
        ++entry;
    }
}

} // namespace host::online
