#include "host/window/signalsendatonce.h"

#include <pthread.h>
#include <sys/prctl.h>

namespace host::window {

namespace {

thread_local bool sIsAsking = false;

} // namespace

SignalsEndAtOnce::SignalsEndAtOnce() {
    static const int cIsPrepared = pthread_atfork(nullptr, nullptr, [] {
        if (sIsAsking)
            prctl(PR_SET_PDEATHSIG, SIGKILL);
    });
    (void)cIsPrepared;
    sIsAsking = true;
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
    sIsAsking = false;
}

} // namespace host::window
