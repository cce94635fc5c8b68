#pragma once

// ENet measures time with the machine's clock. If that is set right, or the machine wakes up from sleep, ENet takes every
// connection for silent and ends it. So all code calls these functions in place of ENet's own. They give ENet the time of
// a clock that nobody sets, and that stands still while the machine sleeps.

#include "host/types.h"

#include <enet/enet.h>
#include <enet/time.h>

#include <chrono>

namespace host::online {

// Returns ENet's time in milliseconds.
inline u32 GetENetTime() {
    // All threads share ENet's time, so it may not change without need.
    constexpr u32 cToleratedError = 100;
    const auto getSteadyTime = [] {
        using namespace std::chrono;
        return static_cast<u32>(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
    };
    const u32 time = enet_time_get(), steadyTime = getSteadyTime();
    if (ENET_TIME_DIFFERENCE(time, steadyTime) <= cToleratedError)
        return time;
    enet_time_set(getSteadyTime());
    return enet_time_get();
}

// Returns the next event, or none. It does not wait, because ENet would not notice that the clock is set meanwhile.
inline int ServiceHost(ENetHost* host, ENetEvent* event) {
    GetENetTime();
    return enet_host_service(host, event, 0);
}

inline void FlushHost(ENetHost* host) {
    GetENetTime();
    enet_host_flush(host);
}

} // namespace host::online
