#include "host/graphics/surface.h"

#include <epoxy/egl.h>
#include <epoxy/gl.h>

namespace host::graphics {

namespace {

class HiddenSurface : public Surface {
public:
    // The display stays open, because other parts of the program may be using it.
    ~HiddenSurface() override {
        if (mContext == EGL_NO_CONTEXT)
            return;
        if (eglGetCurrentContext() == mContext)
            eglMakeCurrent(mDisplay, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        eglDestroyContext(mDisplay, mContext);
    }

    bool MakeCurrent(bool debug, std::string* error) override {
        const bool hasSurfaceless = epoxy_has_egl_extension(EGL_NO_DISPLAY, "EGL_MESA_platform_surfaceless");
        mDisplay = hasSurfaceless ? eglGetPlatformDisplayEXT(EGL_PLATFORM_SURFACELESS_MESA, nullptr, nullptr)
                                  : eglGetDisplay(EGL_DEFAULT_DISPLAY);
        if (!eglInitialize(mDisplay, nullptr, nullptr) || !eglBindAPI(EGL_OPENGL_API)) {
            *error = "EGL offers no display with OpenGL";
            return false;
        }
        // Drivers without robust contexts may support only EGL 1.4, which takes flags in place of single attributes.
        for (const EGLint robustness : {EGL_CONTEXT_OPENGL_ROBUST_ACCESS_BIT_KHR, 0}) {
            const EGLint flags = robustness | (debug ? EGL_CONTEXT_OPENGL_DEBUG_BIT_KHR : 0);
            const EGLint attributes[] = {EGL_CONTEXT_MAJOR_VERSION,
                                         4,
                                         EGL_CONTEXT_MINOR_VERSION,
                                         5,
                                         EGL_CONTEXT_OPENGL_PROFILE_MASK,
                                         EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT,
                                         EGL_CONTEXT_FLAGS_KHR,
                                         flags,
                                         EGL_NONE};
            mContext = eglCreateContext(mDisplay, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
            if (mContext != EGL_NO_CONTEXT)
                break;
        }
        if (mContext == EGL_NO_CONTEXT ||
            !eglMakeCurrent(mDisplay, EGL_NO_SURFACE, EGL_NO_SURFACE, mContext)) {
            *error = "there is no OpenGL 4.5";
            return false;
        }
        return true;
    }

    // Wait for the frame to finish. No display paces the frames, so they would otherwise pile up in the
    // driver.
    void Swap(u32) override { glFinish(); }
    bool IsVisible() const override { return true; }
    bool GetSize(u32*, u32*) const override { return false; }
    std::vector<DisplayMode> GetDisplayModes() const override { return {}; }

private:
    EGLDisplay mDisplay = EGL_NO_DISPLAY;
    EGLContext mContext = EGL_NO_CONTEXT;
};

} // namespace

std::unique_ptr<Surface> CreateHiddenSurface() {
    return std::make_unique<HiddenSurface>();
}

} // namespace host::graphics
