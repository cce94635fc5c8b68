#pragma once

// The interface for drawing commands. The device's immediate context executes them at once, and a deferred
// context records them into a command list for later playback. Only one thread may use a context at a time,
// and the immediate context belongs to the render thread.
//
// Images are stored top row first, so texture coordinate (0, 0) is the top left corner. Depth runs from 0 to
// 1. Unbound slots read as zeros.

#include "host/graphics/resources.h"

#include <functional>
#include <span>

namespace host::graphics {

enum class Topology { PointList, LineList, LineStrip, TriangleList, TriangleStrip };

constexpr u32 cMaxConstantBuffers = 14;
constexpr u32 cMaxTextures = 16;

// The rectangle is in pixels from the top left corner.
struct Viewport {
    f32 x = 0;
    f32 y = 0;
    f32 width = 0;
    f32 height = 0;
    f32 minDepth = 0;
    f32 maxDepth = 1;

    bool operator==(const Viewport&) const = default;
};

struct MappedTexture {
    u8* data = nullptr;
    u32 rowPitch = 0;
    u32 depthPitch = 0;
};

class Context {
public:
    virtual ~Context() = default;

    virtual void SetTargets(std::span<const TextureViewRef> colors, const TextureViewRef& depthStencil) = 0;
    virtual void SetViewport(const Viewport& viewport) = 0;
    // Limits both drawing and clearing to the rectangle. A viewport alone does not limit clearing.
    virtual void SetScissor(bool enable, const Viewport& rectangle) = 0;
    virtual void SetBlendState(const BlendStateRef& state) = 0;
    virtual void SetDepthStencilState(const DepthStencilStateRef& state) = 0;
    virtual void SetRasterizerState(const RasterizerStateRef& state) = 0;
    // This has an effect only if the device supports depth bounds.
    virtual void SetDepthBounds(bool enable, f32 minDepth, f32 maxDepth) = 0;

    virtual void SetTopology(Topology topology) = 0;
    virtual void SetInputLayout(const InputLayoutRef& layout) = 0;
    virtual void SetVertexBuffer(u32 stream, const BufferRef& buffer, u32 stride) = 0;
    // The index size is 2 or 4 bytes.
    virtual void SetIndexBuffer(const BufferRef& buffer, u32 indexSize) = 0;

    virtual void SetShader(ShaderStage stage, const ShaderRef& shader) = 0;
    // All shader stages share the same slots.
    virtual void SetConstantBuffer(u32 slot, const BufferRef& buffer) = 0;
    virtual void SetStructuredBuffer(u32 slot, const BufferRef& buffer) = 0;
    virtual void SetTexture(u32 slot, const TextureViewRef& view) = 0;
    virtual void SetSampler(u32 slot, const SamplerRef& sampler) = 0;

    // Links the current shaders, which the first draw with them would otherwise do. Only the immediate
    // context does this. Returns false if they do not link.
    virtual bool LinkShaders() { return true; }

    virtual void Draw(u32 vertexCount, u32 firstVertex) = 0;
    virtual void DrawIndexed(u32 indexCount, u32 firstIndex) = 0;
    virtual void DrawInstanced(u32 vertexCount, u32 instanceCount) = 0;
    virtual void DrawIndexedInstanced(u32 indexCount, u32 instanceCount, u32 firstIndex) = 0;

    // Clearing ignores the write masks.
    virtual void ClearColor(const TextureViewRef& view, const std::array<f32, 4>& color) = 0;
    virtual void ClearDepthStencil(const TextureViewRef& view, bool clearsDepth, bool clearsStencil,
                                   f32 depth, u8 stencil) = 0;
    // Forgets all bindings.
    virtual void ClearState() = 0;

    // Returns memory for the buffer's entire new contents, which replace the old ones at Unmap. Returns null
    // for a static buffer.
    virtual void* Map(const BufferRef& buffer) = 0;
    virtual void Unmap(const BufferRef& buffer) = 0;
    // Replaces the buffer's contents in one step.
    virtual void Update(const BufferRef& buffer, const void* data, u32 size) = 0;

    // Maps one mip level of one layer.
    virtual MappedTexture Map(const TextureRef& texture, u32 mip, u32 layer) = 0;
    virtual void Unmap(const TextureRef& texture, u32 mip, u32 layer) = 0;

    // Copies the whole texture. Returns false if the two textures do not match.
    virtual bool CopyTexture(const TextureRef& target, const TextureRef& source) = 0;
    virtual bool CopyLayer(const TextureRef& target, u32 targetLayer, const TextureRef& source,
                           u32 sourceLayer, u32 mip) = 0;
};

// Recorded commands, with references to everything that they use. A list may be played back more than once.
class CommandList {
public:
    void Play(Context& context) const {
        for (const auto& command : mCommands)
            command(context);
    }

private:
    friend class DeferredContext;
    std::vector<std::function<void(Context&)>> mCommands;
};
using CommandListRef = std::shared_ptr<const CommandList>;

} // namespace host::graphics
