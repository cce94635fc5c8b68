#pragma once

// The renderer's interface to the graphics hardware. It reports the hardware's capabilities, creates all
// other device objects, presents frames, follows the window's size and writes screenshots.
//
// The graphics manager owns the device. The factory functions may be called on any thread, and everything
// else runs on the render thread. A newly created object has one reference, which belongs to the caller.

#include "engine/graphics/device/kzgraphicsdevicecontext.h"
#include "host/graphics/device.h"

class KZEffect;

// Texture parameters share a sampler if they have the same key, which consists of the slot, filters and
// address modes.
using KZSamplerKey = std::array<u16, 6>;

// The window to draw into. Without a window handle, frames are rendered off-screen.
struct KZWindowRecord {
    void* mpWindow = nullptr; // an SDL_Window
    u32 mWidth = 0;
    u32 mHeight = 0;
};

struct KZDisplayMode {
    u32 mWidth;
    u32 mHeight;

    bool operator==(const KZDisplayMode&) const = default;
};

class KZGraphicsDevice {
public:
    KZ_MEMORY(Graphics);

    // Create sets gpGraphicsDevice, and the destructor clears it.
    static KZGraphicsDevice* Create();
    ~KZGraphicsDevice();

    // Copies `window` into `record`, from which the device reads the size from then on. The record must live
    // as long as the device.
    void SetWindow(const KZWindowRecord& window, KZWindowRecord* record);
    const KZWindowRecord& GetWindow() const { return *mpWindow; }

    // Creates the host device, the back buffer and the default depth target. IsReady tells whether this
    // succeeded.
    void RenderThreadInitialize();
    // Call this when the size in the window record has changed.
    void DisplaySizeChanged();

    // Returns false while the window is not visible.
    bool CanRender();
    void Present();

    // These factories may be called on any thread.
    KZEffect* CreateEffect();
    KZGraphicsBuffer* CreateGraphicsBuffer();
    KZTexture* CreateTexture(KZTextureType type);
    KZRenderTargetSet* CreateRenderTargetSet();
    KZShader* CreateShader();
    KZVertexDeclaration* CreateVertexDeclaration();
    // Uses the immediate context if `context` is null.
    KZTexture* CreateTextureArray(const KZArray<KZTexture*>& textures, KZGraphicsDeviceContext* context);
    KZGraphicsDeviceContext* CreateDeviceContext(bool immediate);

    // Appends each size once, in the order the system lists them.
    void GetDisplayModes(KZArray<KZDisplayMode>* modes) const;
    KZTexture* GetDefaultDepthStencilTexture() const { return mDefaultDepthStencil; }

    // Writes the back buffer to a JPEG file whose name consists of the prefix, the date, the build number and
    // a counter.
    void TakeScreenshot(const KZString& prefix);
    // Writes an opaque PNG file, adding ".png" to the name.
    void SaveTextureToFile(const KZTexture* texture, const KZString& name);

    // Set by RenderThreadInitialize.
    bool IsReady() const { return mIsReady; }
    bool SupportsDepthBounds() const { return mSupportsDepthBounds; }
    bool SupportsStructuredBuffers() const { return mSupportsStructuredBuffers; }
    // Returns true if the device has the features that the shader needs, and logs a line if it does not.
    bool SupportsStructuredBuffers(const KZString& shaderName, u32 featureFlags) const;
    static constexpr bool SupportsInstancing() { return true; }
    static constexpr bool SupportsCommandLists() { return true; }
    static constexpr bool SupportsScreenshots() { return true; }
    static constexpr u32 GetMaxVerticesPerDraw() { return 0xFFFFFFFF; }

    // These assign the set's state objects and the parameter's sampler. Equal descriptions share one object.
    // Both are thread-safe.
    void RegisterRenderStateSet(KZRenderStateSet* states);
    void RegisterTextureParameter(KZEffectTextureParameter* parameter);

    // Returns the underlying host device. Before RenderThreadInitialize, it asserts and returns null.
    static host::graphics::Device* GetHostDevice();
    const host::graphics::TextureViewRef& GetBackBuffer() const { return mpDevice->GetBackBuffer(); }
    // Asserts if the caller is not on the render thread.
    static void CheckRenderThread(const char* operation);
    KZGraphicsDeviceContext* GetImmediateContext() const { return mpImmediateContext; }
    const host::graphics::TextureViewRef& GetDefaultDepthStencilView() const {
        return mDefaultDepthStencilView;
    }

private:
    friend class KZGraphicsDeviceContext;
    KZGraphicsDevice() = default;
    void CreateDefaultDepthStencil();

    std::unique_ptr<host::graphics::Device> mpDevice;
    KZWindowRecord mNoWindow;
    KZWindowRecord* mpWindow = &mNoWindow;
    KZGraphicsDeviceContext* mpImmediateContext = nullptr; // holds no reference
    KZRef<KZTexture> mDefaultDepthStencil;
    host::graphics::TextureViewRef mDefaultDepthStencilView;
    u32 mPresentInterval = 0;
    bool mIsReady = false;
    bool mSupportsDepthBounds = false;
    bool mSupportsStructuredBuffers = false;

    KZCriticalSection mLock{"KZGraphicsDevice"};
    KZArray<host::graphics::BlendStateRef> mBlendStates;
    KZArray<host::graphics::DepthStencilStateRef> mDepthStencilStates;
    KZArray<host::graphics::RasterizerStateRef> mRasterizerStates;
    // The pointers are weak, so that a sampler is destroyed with the last parameter that uses it.
    KZArray<std::pair<KZSamplerKey, std::weak_ptr<host::graphics::Sampler>>> mSamplers;
};

// This is null before KZGraphicsDevice::Create and after the device is deleted.
extern KZGraphicsDevice* gpGraphicsDevice;
