#pragma once

#include <chrono>
#include <functional>
#include <thread>

// Calls the function until it returns true. The function may also do some of the work that the test waits for. Gives up
// and returns false after a minute, which is far more than a busy machine needs.
inline bool WaitUntil(const std::function<bool()>& isOver,
                      std::chrono::microseconds pause = std::chrono::microseconds(200)) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (!isOver()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(pause);
    }
    return true;
}
