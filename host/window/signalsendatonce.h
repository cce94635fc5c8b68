#pragma once

// While the main thread waits for the user's answer, nothing looks at the flag of EndOnSignals. So as long as this
// object exists, the signals end the program at once.

#include <csignal>
#include <iterator>

namespace host::window {

class SignalsEndAtOnce {
public:
    SignalsEndAtOnce();
    ~SignalsEndAtOnce();
    SignalsEndAtOnce(const SignalsEndAtOnce&) = delete;

private:
    static constexpr int cSignals[] = {SIGTERM, SIGINT, SIGHUP};
    struct sigaction mPrevious[std::size(cSignals)] = {};
};

} // namespace host::window
