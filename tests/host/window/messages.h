#pragma once

#include "host/window/window.h"
#include "tests/waituntil.h"

#include <SDL2/SDL_version.h>

#include <vector>

// Newer systems have SDL 3 behind the interface of SDL 2. It then calls itself 2.30.50 or later.
inline bool IsSdl3() {
    SDL_version version;
    SDL_GetVersion(&version);
    return version.patch >= 50;
}

// Handles the window's messages, and collects them, until the condition holds. Returns false if it never does.
inline bool HandleMessagesUntil(host::window::Window& window, std::vector<host::window::Message>* messages,
                                const std::function<bool()>& condition) {
    return WaitUntil([&] {
        for (host::window::Message message; window.NextMessage(&message);)
            messages->push_back(message);
        return condition();
    });
}
