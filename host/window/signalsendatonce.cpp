#include "host/window/signalsendatonce.h"

namespace host::window {

SignalsEndAtOnce::SignalsEndAtOnce() {
    struct sigaction action = {};
    action.sa_handler = SIG_DFL;
    for (size_t i = 0; i < std::size(cSignals); ++i) {
        sigaction(cSignals[i], nullptr, &mPrevious[i]);
        if (mPrevious[i].sa_handler != SIG_IGN)
            sigaction(cSignals[i], &action, nullptr);
    }
}

SignalsEndAtOnce::~SignalsEndAtOnce() {
    for (size_t i = 0; i < std::size(cSignals); ++i)
        sigaction(cSignals[i], &mPrevious[i], nullptr);
}

} // namespace host::window
