#pragma once

// Limits what somebody uses in the long run, and allows short bursts. Whatever is used adds to a debt, which is paid
// off at a steady rate.

#include "host/types.h"

#include <algorithm>
#include <chrono>

namespace host::online {

class Debt {
public:
    explicit Debt(f64 paidPerSecond) : mPaidPerSecond(paidPerSecond) {}

    void Add(f64 amount) {
        mAmount = GetAmount() + amount;
        mTime = Clock::now();
    }
    f64 GetAmount() const {
        const std::chrono::duration<f64> passed = Clock::now() - mTime;
        return std::max(mAmount - passed.count() * mPaidPerSecond, 0.0);
    }
    // Returns true if paying it off would take longer than a burst may last.
    bool IsTooHigh() const {
        constexpr f64 cBurstSeconds = 4.0;
        return GetAmount() > cBurstSeconds * mPaidPerSecond;
    }

private:
    using Clock = std::chrono::steady_clock;

    f64 mPaidPerSecond;
    f64 mAmount = 0.0;
    Clock::time_point mTime;
};

} // namespace host::online
