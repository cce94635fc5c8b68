/*
 * Declares a context that stores its calls instead of executing them. Each override passes a
 * closure to Record, and Finish moves the closures into a CommandList that can be played on
 * another context. Map and Unmap work as a pair around memory held in mMapped, so the recording
 * thread needs no access to the real resource's storage. The object has no lock, so one thread at
 * a time may record into it.
 */
#pragma once

#include "host/graphics/context.h"

#include <map>

namespace host::graphics {

// Records commands. Mapped memory belongs to the recording, so any number of deferred contexts can work in
// parallel.
class DeferredContext : public Context {
public:
    // Returns the commands recorded since the last call. The next recording starts without bindings.
    CommandListRef Finish();

    void SetTargets(std::span<const TextureViewRef> colors, const TextureViewRef& depthStencil) override;
    void SetViewport(const Viewport& viewport) override;
    void SetScissor(bool enable, const Viewport& rectangle) override;
    void SetBlendState(const BlendStateRef& state) override;
    void SetDepthStencilState(const DepthStencilStateRef& state) override;
    void SetRasterizerState(const RasterizerStateRef& state) override;
    void SetDepthBounds(bool enable, f32 minDepth, f32 maxDepth) override;
    void SetTopology(Topology topology) override;
    void SetInputLayout(const InputLayoutRef& layout) override;
    void SetVertexBuffer(u32 stream, const BufferRef& buffer, u32 stride) override;
    void SetIndexBuffer(const BufferRef& buffer, u32 indexSize) override;
    void SetShader(ShaderStage stage, const ShaderRef& shader) override;
    void SetConstantBuffer(u32 slot, const BufferRef& buffer) override;
    void SetStructuredBuffer(u32 slot, const BufferRef& buffer) override;
    void SetTexture(u32 slot, const TextureViewRef& view) override;
    void SetSampler(u32 slot, const SamplerRef& sampler) override;
    void Draw(u32 vertexCount, u32 firstVertex) override;
    void DrawIndexed(u32 indexCount, u32 firstIndex) override;
    void DrawInstanced(u32 vertexCount, u32 instanceCount) override;
    void DrawIndexedInstanced(u32 indexCount, u32 instanceCount, u32 firstIndex) override;
    void ClearColor(const TextureViewRef& view, const std::array<f32, 4>& color) override;
    void ClearDepthStencil(const TextureViewRef& view, bool clearsDepth, bool clearsStencil, f32 depth,
                           u8 stencil) override;
    void ClearState() override;
    // The returned memory is valid until the matching Unmap, which records its contents as an
    // Update of the whole buffer.
    void* Map(const BufferRef& buffer) override;
    void Unmap(const BufferRef& buffer) override;
    void Update(const BufferRef& buffer, const void* data, u32 size) override;
    // The pitches describe tightly packed rows and slices.
    MappedTexture Map(const TextureRef& texture, u32 mip, u32 layer) override;
    void Unmap(const TextureRef& texture, u32 mip, u32 layer) override;
    bool CopyTexture(const TextureRef& target, const TextureRef& source) override;
    bool CopyLayer(const TextureRef& target, u32 targetLayer, const TextureRef& source, u32 sourceLayer,
                   u32 mip) override;

private:
    // Forwarding moves a temporary closure into the list, together with any vectors that it
    // captured. The closure must be copyable, because std::function requires it.
    template <class Command>
    void Record(Command&& command) {
        mCommands.emplace_back(std::forward<Command>(command));
    }

    // Playback follows the order of this vector, so state must be recorded before the draws that
    // depend on it.
    std::vector<std::function<void(Context&)>> mCommands;
    // The memory that the caller writes between Map and Unmap, for each buffer or texture.
    std::map<const Resource*, std::shared_ptr<std::vector<u8>>> mMapped;
};

} // namespace host::graphics
