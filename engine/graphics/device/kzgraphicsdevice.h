#pragma once

// The renderer's one handle on the graphics hardware: it says what the hardware can do, makes every other
// device object, presents frames, follows the window's size and writes screenshots.
//
// The graphics manager owns it. Factories may be called on any thread; everything else runs on the render
// thread. Objects that a factory returns have one reference, the caller's.

#include "engine/graphics/device/kzgraphicsdevicecontext.h"
#include "host/graphics/device.h"

class KZEffect;

// What the texture parameters that share a sampler have in common: slot, filters and address modes.
using KZSamplerKey = std::array<u16, 6>;

// The window drawn into. Without a handle there is no display, and frames stay in memory.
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

    // Makes gpGraphicsDevice, and deletes it.
    static KZGraphicsDevice* Create();
    ~KZGraphicsDevice();

    // Copies the window given into the owner's record, which must live as long as the device: the device
    // reads the size from there from now on.
    void SetWindow(const KZWindowRecord& window, KZWindowRecord* record);
    const KZWindowRecord& GetWindow() const { return *mpWindow; }

    // Makes device, back buffer and default depth target. IsReady tells whether it succeeded.
    void RenderThreadInitialize();
    // The record has a new size.
    void DisplaySizeChanged();

    // False while the window cannot be seen.
    bool CanRender();
    void Present();

    // Any thread.
    KZEffect* CreateEffect();
    KZGraphicsBuffer* CreateGraphicsBuffer();
    KZTexture* CreateTexture(KZTextureType type);
    KZRenderTargetSet* CreateRenderTargetSet();
    KZShader* CreateShader();
    KZVertexDeclaration* CreateVertexDeclaration();
    // On the given context, or the immediate one.
    KZTexture* CreateTextureArray(const KZArray<KZTexture*>& textures, KZGraphicsDeviceContext* context);
    KZGraphicsDeviceContext* CreateDeviceContext(bool immediate);

    // Appends each size once, in the order the system lists them.
    void GetDisplayModes(KZArray<KZDisplayMode>* modes) const;
    KZTexture* GetDefaultDepthStencilTexture() const { return mDefaultDepthStencil; }

    // Writes the back buffer as a JPEG file; prefix, date, build and a counter make its name.
    void TakeScreenshot(const KZString& prefix);
    // Writes an opaque PNG file, adding ".png" to the name.
    void SaveTextureToFile(const KZTexture* texture, const KZString& name);

    // Set by RenderThreadInitialize.
    bool IsReady() const { return mIsReady; }
    bool SupportsDepthBounds() const { return mSupportsDepthBounds; }
    bool SupportsStructuredBuffers() const { return mSupportsStructuredBuffers; }
    // Whether the device has what the shader asks for; logs when not.
    bool SupportsStructuredBuffers(const KZString& shaderName, u32 featureFlags) const;
    static constexpr bool SupportsInstancing() { return true; }
    static constexpr bool SupportsCommandLists() { return true; }
    static constexpr bool SupportsScreenshots() { return true; }
    static constexpr u32 GetMaxVerticesPerDraw() { return 0xFFFFFFFF; }

    // Gives the set its state objects, and the parameter its sampler; equal ones share them. Any thread.
    void RegisterRenderStateSet(KZRenderStateSet* states);
    void RegisterTextureParameter(KZEffectTextureParameter* parameter);

    // The device under this one; null, after an assertion, before RenderThreadInitialize.
    static host::graphics::Device* GetHostDevice();
    const host::graphics::TextureViewRef& GetBackBuffer() const { return mpDevice->GetBackBuffer(); }
    // Reports a call on another thread.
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
    KZGraphicsDeviceContext* mpImmediateContext = nullptr; // not counted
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
    // Without references, so that a sampler goes with the last parameter that has it.
    KZArray<std::pair<KZSamplerKey, std::weak_ptr<host::graphics::Sampler>>> mSamplers;
};

// Null before KZGraphicsDevice::Create and after the device is deleted.
extern KZGraphicsDevice* gpGraphicsDevice;
