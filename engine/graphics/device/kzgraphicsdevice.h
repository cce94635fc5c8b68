#pragma once

// The renderer's one handle on the graphics hardware: it says what the hardware can do, makes every other
// device object, presents frames, follows the window's size and writes screenshots.
//
// The graphics manager owns it. Factories may be called on any thread; everything else runs on the render
// thread. Objects that a factory returns have one reference, the caller's.

#include "engine/graphics/device/kzgraphicsdevicecontext.h"
#include "host/graphics/device.h"

class KZEffect;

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

    // Sharing of state objects among equal render-state sets, and of samplers among equal texture parameters.
    // Any thread.
    void RegisterRenderStateSet(KZRenderStateSet* states);
    void UnregisterRenderStateSet(KZRenderStateSet* states);
    void RegisterTextureParameter(KZEffectTextureParameter* parameter);
    void UnregisterTextureParameter(KZEffectTextureParameter* parameter);

    // Null before RenderThreadInitialize.
    host::graphics::Device* GetDevice() const { return mpDevice.get(); }
    KZGraphicsDeviceContext* GetImmediateContext() const { return mpImmediateContext; }
    const host::graphics::TextureViewRef& GetDefaultDepthStencilView() const {
        return mDefaultDepthStencilView;
    }

private:
    friend class KZGraphicsDeviceContext;
    KZGraphicsDevice() = default;
    void CreateDefaultDepthStencil();
    u32 GetPresentInterval() const;

    std::unique_ptr<host::graphics::Device> mpDevice;
    KZWindowRecord mNoWindow;
    KZWindowRecord* mpWindow = &mNoWindow;
    KZGraphicsDeviceContext* mpImmediateContext = nullptr; // not counted
    KZRef<KZTexture> mDefaultDepthStencil;
    host::graphics::TextureViewRef mDefaultDepthStencilView;
    bool mIsReady = false;
    bool mIsOccluded = false;
    bool mSupportsDepthBounds = false;
    bool mSupportsStructuredBuffers = false;

    KZCriticalSection mLock{"KZGraphicsDevice"};
    KZArray<KZRef<KZRenderStateSet>> mRenderStateSets;
    KZArray<KZRef<KZEffectTextureParameter>> mTextureParameters;
};

// Null before KZGraphicsDevice::Create and after the device is deleted.
extern KZGraphicsDevice* gpGraphicsDevice;
