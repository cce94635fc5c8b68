#pragma once

// A surface provides the OpenGL context and receives the finished frames. It is either a window or
// off-screen. Use it only on the render thread.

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

    // Creates the OpenGL context and makes it current on the calling thread. On failure, it returns false and
    // sets `error`.
    virtual bool MakeCurrent(bool debug, std::string* error) = 0;

    // Shows what was drawn into the default framebuffer. The interval is the number of display refreshes to
    // wait for, and may be 0.
    virtual void Swap(u32 interval) = 0;
    virtual bool IsVisible() const = 0;
    // Gets the size of the default framebuffer in pixels. Returns false if there is none.
    virtual bool GetSize(u32* width, u32* height) const = 0;
    // Returns the modes of the surface's display, in the system's order. This is thread-safe.
    virtual std::vector<DisplayMode> GetDisplayModes() const = 0;
};

// Creates a surface that needs no display or window system.
std::unique_ptr<Surface> CreateHiddenSurface();
// The window must be an SDL_Window that was created with SDL_WINDOW_OPENGL and outlives the surface.
std::unique_ptr<Surface> CreateWindowSurface(void* window);

} // namespace host::graphics
