#pragma once

#include "host/window/window.h"
#include "tests/waituntil.h"

#include <vector>

// Handles the window's messages, and collects them, until the condition holds. Returns false if it never does.
inline bool HandleMessagesUntil(host::window::Window& window, std::vector<host::window::Message>* messages,
                                const std::function<bool()>& condition) {
    return WaitUntil([&] {
        for (host::window::Message message; window.NextMessage(&message);)
            messages->push_back(message);
        return condition();
    });
}
