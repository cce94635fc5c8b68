#pragma once

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

// Calls work(0) to work(count - 1) on all cores.
template <class Work>
void ParallelFor(size_t count, Work&& work) {
    std::atomic<size_t> next = 0;
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < std::min<size_t>(count, std::thread::hardware_concurrency()); ++i) {
        threads.emplace_back([&] {
            for (size_t index; (index = next++) < count;)
                work(index);
        });
    }
}
