#pragma once

// A test that broadcasts must not reach the machine's real network. It begins with SKIP_WITHOUT_OWN_NETWORK().

#include <gtest/gtest.h>

#include <net/if.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

// Moves the calling thread, and the threads and programs that it starts from now on, into a new network
// namespace that has only the loopback interface. Returns false if the system does not allow that.
inline bool EnterOwnNetwork() {
    const auto enter = [] {
        const uid_t user = geteuid();
        if (unshare(CLONE_NEWNET) != 0) {
            if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0)
                return false;
            // Only as root may the programs that the test starts change the network.
            std::ofstream("/proc/self/uid_map") << "0 " << user << " 1";
        }
        ifreq loopback = {{"lo"}, {}};
        loopback.ifr_flags = IFF_UP | IFF_LOOPBACK | IFF_RUNNING;
        const int control = socket(AF_INET, SOCK_DGRAM, 0);
        const bool isUp = ioctl(control, SIOCSIFFLAGS, &loopback) == 0;
        close(control);
        return isUp;
    };
    // Some systems grant the namespace but not the right to bring up its loopback interface. The thread could not go back
    // to a network that works for the tests that follow, so a child process tries it first.
    const pid_t child = fork();
    if (child == 0)
        _exit(enter() ? 0 : 1);
    int status = 0;
    return child > 0 && waitpid(child, &status, 0) == child && status == 0 && enter();
}

// No player in the test's network can hear another's broadcasts until the returned socket is closed: it has their port for
// itself.
inline int BlockBroadcasts() {
    const sockaddr_in address = {AF_INET, htons(27410), {INADDR_ANY}, {}};
    const int blocker = socket(AF_INET, SOCK_DGRAM, 0);
    EXPECT_EQ(bind(blocker, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    return blocker;
}

#define SKIP_WITHOUT_OWN_NETWORK() \
    if (!EnterOwnNetwork())        \
    GTEST_SKIP() << "This test broadcasts, and the system does not allow a network namespace for it."
