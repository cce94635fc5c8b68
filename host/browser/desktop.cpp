#include "host/browser/desktop.h"

#include "host/module.h"

#include <thread>

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace host::browser {

Desktop* Desktop::Get(std::string* error) {
    const auto isSet = [](const char* name) { return std::getenv(name) && *std::getenv(name); };
    if (!isSet("DISPLAY") && !isSet("WAYLAND_DISPLAY")) {
        *error = "there is no display";
        return nullptr;
    }
    auto* open = LoadModuleFunction<decltype(OpenDesktop)>("vorlune2_browser.so", "OpenDesktop", error);
    Desktop* desktop = open ? open() : nullptr;
    if (open && !desktop)
        *error = "the display cannot be used";
    return desktop;
}

bool OpenWithDefaultProgram(const std::string& address, std::function<void()> onFailure) {
    const char* const arguments[] = {"xdg-open", address.c_str(), nullptr};
    // The browser may outlive the game, and would keep the game's network ports occupied.
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
    pid_t child = 0;
    const bool isStarted = posix_spawnp(&child, arguments[0], &actions, nullptr,
                                        const_cast<char* const*>(arguments), environ) == 0;
    posix_spawn_file_actions_destroy(&actions);
    if (!isStarted)
        return false;
    std::thread([child, onFailure = std::move(onFailure)] {
        constexpr int cNoProgramFound = 3;
        int status = 0;
        waitpid(child, &status, 0);
        if (onFailure && WIFEXITED(status) && WEXITSTATUS(status) == cNoProgramFound)
            onFailure();
    }).detach();
    return true;
}

} // namespace host::browser
