#pragma once

// A graphics device over OpenGL 4.5: makes buffers, textures, shaders and states, owns the back buffer and
// presents it.
//     std::string error;
//     auto device = host::graphics::Device::Create(host::graphics::CreateHiddenSurface(), {}, &error);
// The device is made, used and destroyed on one thread, the render thread; the Create operations may be
// called on any.

#include "host/graphics/context.h"
#include "host/graphics/deferredcontext.h"
#include "host/graphics/surface.h"

namespace host::graphics {

class ImmediateContext;

struct DeviceOptions {
    u32 width = 1280;
    u32 height = 720;
    bool debug = false;                       // has OpenGL check every call
    void (*onMessage)(const char*) = nullptr; // receives what it finds, and what shaders fail with
};

struct AdapterDescription {
    std::string name;
    u32 vendor = 0; // its PCI number; 0 when not known
    u64 dedicatedVideoMemory = 0;
    u64 dedicatedSystemMemory = 0;
    u64 sharedSystemMemory = 0;
};

class Device {
public:
    // Null, with the reason, when there is no OpenGL 4.5.
    static std::unique_ptr<Device> Create(std::unique_ptr<Surface> surface, const DeviceOptions& options,
                                          std::string* error);
    ~Device();

    // Any thread.
    BufferRef CreateBuffer(const BufferDescription& description, const void* data = nullptr);
    // The data holds whole surfaces, tightly packed: layer by layer, and each level by level. What it does
    // not reach is zero. Null for sizes and formats that cannot be had.
    TextureRef CreateTexture(const TextureDescription& description, std::vector<u8> data = {});
    // Of the first levels; null when the texture's bits cannot be read in that format.
    TextureViewRef CreateView(const TextureRef& texture, Format format, u32 mips = ~0u);
    SamplerRef CreateSampler(const SamplerDescription& description);
    // From the code that the shader compiler wrote. Null for any other.
    ShaderRef CreateShader(ShaderStage stage, std::span<const u8> code);
    // Null when the elements lack something that the vertex shader takes.
    InputLayoutRef CreateInputLayout(std::vector<InputElement> elements, const Shader& vertexShader);

    Context& GetImmediateContext();

    const TextureViewRef& GetBackBuffer() const { return mBackBuffer; }
    void ResizeBackBuffer(u32 width, u32 height);
    // Shows the back buffer. False when nobody can see it.
    bool Present(u32 interval);
    bool IsVisible() const { return mSurface->IsVisible(); }

    std::vector<DisplayMode> GetDisplayModes() const { return mSurface->GetDisplayModes(); }

    // The top level of the first layer, converted to an uncompressed format, rows packed tightly.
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
