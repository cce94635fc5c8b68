#pragma once

#include <csignal>
#include <cstdlib>
#include <string>

#include <fcntl.h>
#include <sys/prctl.h>
#include <unistd.h>

// Gives the test a display of its own, which ends with it. Returns false if there is no Xvfb.
inline bool OpenTestDisplay(const char* size) {
    int pipes[2];
    if (pipe(pipes) != 0)
        return false;
    if (fork() == 0) {
        prctl(PR_SET_PDEATHSIG, SIGTERM); // after which the server removes its socket
        const int nowhere = open("/dev/null", O_RDWR);
        dup2(nowhere, STDOUT_FILENO);
        dup2(nowhere, STDERR_FILENO);
        const std::string number = std::to_string(pipes[1]);
        const std::string screen = std::string(size) + "x24";
        // Without -noreset the server starts anew behind each last client, and the next one may come too early. Many
        // desktops have no bitmap fonts.
        execlp("Xvfb", "Xvfb", "-displayfd", number.c_str(), "-noreset", "-fp", "built-ins", "-screen", "0",
               screen.c_str(), nullptr);
        _exit(1);
    }
    close(pipes[1]);
    char number[16] = "";
    const bool isOpen = read(pipes[0], number, sizeof number - 1) > 0;
    close(pipes[0]);
    setenv("DISPLAY", (":" + std::to_string(std::atoi(number))).c_str(), 1);
    return isOpen;
}
