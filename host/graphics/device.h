#pragma once

// A graphics device that uses OpenGL 4.5. It creates buffers, textures, shaders and states, and owns and
// presents the back buffer.
//     std::string error;
//     auto device = host::graphics::Device::Create(host::graphics::CreateHiddenSurface(), {}, &error);
// The device is created, used and destroyed on the render thread. The functions that create resources may be
// called on any thread.

#include "host/graphics/context.h"
#include "host/graphics/deferredcontext.h"
#include "host/graphics/surface.h"

namespace host::graphics {

class ImmediateContext;

struct DeviceOptions {
    u32 width = 1280;
    u32 height = 720;
    bool debug = false;                       // makes OpenGL check every call
    void (*onMessage)(const char*) = nullptr; // receives debug messages and shader errors
};

struct AdapterDescription {
    std::string name;
    u32 vendor = 0; // the PCI vendor id, or 0 if unknown
    u64 dedicatedVideoMemory = 0;
    u64 dedicatedSystemMemory = 0;
    u64 sharedSystemMemory = 0;
};

class Device {
public:
    // Returns null and sets `error` if OpenGL 4.5 is not available.
    static std::unique_ptr<Device> Create(std::unique_ptr<Surface> surface, const DeviceOptions& options,
                                          std::string* error);
    ~Device();

    // The functions that create resources are thread-safe.
    BufferRef CreateBuffer(const BufferDescription& description, const void* data = nullptr);
    // The data holds whole, tightly packed surfaces, ordered by layer and then by mip level. Any part of the
    // texture that it does not cover is zero. Returns null for unsupported sizes and formats.
    TextureRef CreateTexture(const TextureDescription& description, std::vector<u8> data = {});
    // Creates a view of the first `mips` levels. Returns null if the texture cannot be read in that format.
    TextureViewRef CreateView(const TextureRef& texture, Format format, u32 mips = ~0u);
    SamplerRef CreateSampler(const SamplerDescription& description);
    // The code must come from our shader compiler. Returns null for any other code.
    ShaderRef CreateShader(ShaderStage stage, std::span<const u8> code);
    // Returns null if the elements lack one of the vertex shader's inputs.
    InputLayoutRef CreateInputLayout(std::vector<InputElement> elements, const Shader& vertexShader);

    Context& GetImmediateContext();

    const TextureViewRef& GetBackBuffer() const { return mBackBuffer; }
    void ResizeBackBuffer(u32 width, u32 height);
    // Shows the back buffer. Returns false if the window is not visible.
    bool Present(u32 interval);
    bool IsVisible() const { return mSurface->IsVisible(); }

    std::vector<DisplayMode> GetDisplayModes() const { return mSurface->GetDisplayModes(); }

    // Returns the top mip level of the first layer in an uncompressed format, with tightly packed rows.
    std::vector<u8> ReadTexture(const TextureRef& texture, Format format = Format::R8G8B8A8_UNORM);

    const AdapterDescription& GetAdapter() const { return mAdapter; }
    bool SupportsDepthBounds() const;
    bool SupportsStructuredBuffers() const;

private:
    Device() = default;

    std::unique_ptr<Surface> mSurface;
    std::shared_ptr<Garbage> mGarbage;
    std::unique_ptr<ImmediateContext> mContext;
    AdapterDescription mAdapter;
    TextureViewRef mBackBuffer;
};

} // namespace host::graphics
