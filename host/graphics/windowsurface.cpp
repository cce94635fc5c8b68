#include "host/graphics/surface.h"

#include <SDL.h>

namespace host::graphics {

namespace {

class WindowSurface : public Surface {
public:
    explicit WindowSurface(SDL_Window* window) : mWindow(window) {}
    ~WindowSurface() override {
        if (mContext)
            SDL_GL_DeleteContext(mContext);
    }

    bool MakeCurrent(bool debug, std::string* error) override {
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 4);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 5);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
        // A robust context reads zeros beyond the end of a buffer, where an ordinary one may crash. Not all
        // drivers support it.
        for (const int robustness : {int{SDL_GL_CONTEXT_ROBUST_ACCESS_FLAG}, 0}) {
            SDL_GL_SetAttribute(SDL_GL_CONTEXT_FLAGS, robustness | (debug ? SDL_GL_CONTEXT_DEBUG_FLAG : 0));
            if ((mContext = SDL_GL_CreateContext(mWindow))) // also makes it current
                break;
        }
        if (!mContext)
            *error = SDL_GetError();
        return mContext != nullptr;
    }

    void Swap(u32 interval) override {
        if (interval != mInterval) {
            SDL_GL_SetSwapInterval(static_cast<int>(interval));
            mInterval = interval;
        }
        SDL_GL_SwapWindow(mWindow);
    }

    bool IsVisible() const override {
        return !(SDL_GetWindowFlags(mWindow) & (SDL_WINDOW_MINIMIZED | SDL_WINDOW_HIDDEN));
    }

    bool GetSize(u32* width, u32* height) const override {
        int size[2];
        SDL_GL_GetDrawableSize(mWindow, &size[0], &size[1]);
        *width = static_cast<u32>(size[0]);
        *height = static_cast<u32>(size[1]);
        return true;
    }

    std::vector<DisplayMode> GetDisplayModes() const override {
        std::vector<DisplayMode> modes;
        const int display = SDL_GetWindowDisplayIndex(mWindow);
        const int count = SDL_GetNumDisplayModes(display);
        SDL_DisplayMode mode;
        for (int i = 0; i < count; ++i)
            if (SDL_GetDisplayMode(display, i, &mode) == 0)
                modes.push_back({static_cast<u32>(mode.w), static_cast<u32>(mode.h)});
        return modes;
    }

private:
    SDL_Window* mWindow;
    SDL_GLContext mContext = nullptr;
    u32 mInterval = ~0u;
};

} // namespace

std::unique_ptr<Surface> CreateWindowSurface(void* window) {
    return std::make_unique<WindowSurface>(static_cast<SDL_Window*>(window));
}

} // namespace host::graphics
