#pragma once

// Measures a piece of code against a plain baseline in the same run. Both are timed in turns, so that a busy
// machine slows both, and the best turn of each counts.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>

namespace bench {

// Keeps the compiler from dropping a result that nothing reads.
template <class T>
inline void Keep(const T& value) {
    asm volatile("" : : "g"(&value) : "memory");
}

template <class Code>
double Seconds(Code&& code) {
    const auto begin = std::chrono::steady_clock::now();
    code();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

// Prints one result, and hands it to bench.sh for the closing table.
inline void Report(const char* name, double ratio, double goal) {
    char line[160];
    std::snprintf(line, sizeof line, "%-64s %9.3f %9.3f%s\n", name, ratio, goal,
                  ratio > goal ? "  MISSED" : "");
    std::fputs(line, stdout);
    const char* path = std::getenv("BENCH_RESULTS");
    std::FILE* file = path ? std::fopen(path, "a") : nullptr;
    if (file) {
        std::fputs(line, file);
        std::fclose(file);
    }
}

// Reports how many times the baseline's time the subject takes; the goal is the most it may be.
template <class Baseline, class Subject>
double Ratio(const char* name, double goal, Baseline&& baseline, Subject&& subject, int turns = 9) {
    double best[2] = {1e30, 1e30};
    for (int turn = 0; turn < turns; ++turn) {
        best[0] = std::min(best[0], Seconds(baseline));
        best[1] = std::min(best[1], Seconds(subject));
    }
    std::printf("%s: baseline %.3f ms, measured %.3f ms\n", name, best[0] * 1e3, best[1] * 1e3);
    Report(name, best[1] / best[0], goal);
    return best[1] / best[0];
}

} // namespace bench
