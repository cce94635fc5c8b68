#pragma once

// Where finished frames go, and where the OpenGL context comes from: a window, or nowhere. Used on the render
// thread only.

#include "host/types.h"

#include <memory>
#include <string>
#include <vector>

namespace host::graphics {

struct DisplayMode {
    u32 width;
    u32 height;
};

class Surface {
public:
    virtual ~Surface() = default;

    // Makes the OpenGL context and makes it current on the calling thread. False with the reason.
    virtual bool MakeCurrent(bool debug, std::string* error) = 0;

    // Shows what was drawn into the default framebuffer. The interval counts the display's refreshes, 0 waits
    // for none.
    virtual void Swap(u32 interval) = 0;
    virtual bool IsVisible() const = 0;
    // Of the default framebuffer, in pixels; false when there is none.
    virtual bool GetSize(u32* width, u32* height) const = 0;
    // Of the display that shows it, in the system's order; any thread.
    virtual std::vector<DisplayMode> GetDisplayModes() const = 0;
};

// Draws without a display or a window system.
std::unique_ptr<Surface> CreateHiddenSurface();
// Draws into an SDL_Window that was made with SDL_WINDOW_OPENGL and outlives the surface.
std::unique_ptr<Surface> CreateWindowSurface(void* window);

} // namespace host::graphics
