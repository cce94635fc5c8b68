/*
 * Turns each call into a stored function that repeats the call on whichever context later plays
 * the list. Arguments are captured by value, so a command depends neither on the caller's
 * variables nor on this object. Writes to buffers and textures go into temporary memory that Map
 * allocates, and Unmap moves that memory into a command. Finish hands over everything recorded so
 * far as one list.
 */
#include "host/graphics/deferredcontext.h"

#include <cstring>
#include <utility>

namespace host::graphics {

// Taking the commands leaves an empty vector, so recording can go on at once. Memory that is still
// mapped stays in mMapped, and its contents go into the list that is being recorded when Unmap is
// called.
CommandListRef DeferredContext::Finish() {
    auto list = std::make_shared<CommandList>();
    list->mCommands = std::exchange(mCommands, {});
    return list;
}

void DeferredContext::SetTargets(std::span<const TextureViewRef> colors, const TextureViewRef& depthStencil) {
    // The span only points at the caller's array, which may be gone by playback, so the views are
    // copied into a vector.
    Record([targets = std::vector(colors.begin(), colors.end()), depthStencil](Context& context) {
        context.SetTargets(targets, depthStencil);
    });
}

void DeferredContext::SetViewport(const Viewport& viewport) {
    // Capturing with = copies the object behind a reference parameter, not the reference. The
    // other commands rely on this too, and for buffers, textures and states it keeps the resource
    // alive as long as the list.
    Record([=](Context& context) { context.SetViewport(viewport); });
}

void DeferredContext::SetScissor(bool enable, const Viewport& rectangle) {
    Record([=](Context& context) { context.SetScissor(enable, rectangle); });
}

void DeferredContext::SetBlendState(const BlendStateRef& state) {
    Record([=](Context& context) { context.SetBlendState(state); });
}

void DeferredContext::SetDepthStencilState(const DepthStencilStateRef& state) {
    Record([=](Context& context) { context.SetDepthStencilState(state); });
}

void DeferredContext::SetRasterizerState(const RasterizerStateRef& state) {
    Record([=](Context& context) { context.SetRasterizerState(state); });
}

void DeferredContext::SetDepthBounds(bool enable, f32 minDepth, f32 maxDepth) {
    Record([=](Context& context) { context.SetDepthBounds(enable, minDepth, maxDepth); });
}

void DeferredContext::SetTopology(Topology topology) {
    Record([=](Context& context) { context.SetTopology(topology); });
}

void DeferredContext::SetInputLayout(const InputLayoutRef& layout) {
    Record([=](Context& context) { context.SetInputLayout(layout); });
}

void DeferredContext::SetVertexBuffer(u32 stream, const BufferRef& buffer, u32 stride) {
    Record([=](Context& context) { context.SetVertexBuffer(stream, buffer, stride); });
}

void DeferredContext::SetIndexBuffer(const BufferRef& buffer, u32 indexSize) {
    Record([=](Context& context) { context.SetIndexBuffer(buffer, indexSize); });
}

void DeferredContext::SetShader(ShaderStage stage, const ShaderRef& shader) {
    Record([=](Context& context) { context.SetShader(stage, shader); });
}

void DeferredContext::SetConstantBuffer(u32 slot, const BufferRef& buffer) {
    Record([=](Context& context) { context.SetConstantBuffer(slot, buffer); });
}

void DeferredContext::SetStructuredBuffer(u32 slot, const BufferRef& buffer) {
    Record([=](Context& context) { context.SetStructuredBuffer(slot, buffer); });
}

void DeferredContext::SetTexture(u32 slot, const TextureViewRef& view) {
    Record([=](Context& context) { context.SetTexture(slot, view); });
}

void DeferredContext::SetSampler(u32 slot, const SamplerRef& sampler) {
    Record([=](Context& context) { context.SetSampler(slot, sampler); });
}

void DeferredContext::Draw(u32 vertexCount, u32 firstVertex) {
    Record([=](Context& context) { context.Draw(vertexCount, firstVertex); });
}

void DeferredContext::DrawIndexed(u32 indexCount, u32 firstIndex) {
    Record([=](Context& context) { context.DrawIndexed(indexCount, firstIndex); });
}

void DeferredContext::DrawInstanced(u32 vertexCount, u32 instanceCount) {
    Record([=](Context& context) { context.DrawInstanced(vertexCount, instanceCount); });
}

void DeferredContext::DrawIndexedInstanced(u32 indexCount, u32 instanceCount, u32 firstIndex) {
    Record([=](Context& context) { context.DrawIndexedInstanced(indexCount, instanceCount, firstIndex); });
}

void DeferredContext::ClearColor(const TextureViewRef& view, const std::array<f32, 4>& color) {
    Record([=](Context& context) { context.ClearColor(view, color); });
}

void DeferredContext::ClearDepthStencil(const TextureViewRef& view, bool clearsDepth, bool clearsStencil,
                                        f32 depth, u8 stencil) {
    Record([=](Context& context) {
        context.ClearDepthStencil(view, clearsDepth, clearsStencil, depth, stencil);
    });
}

// This is a command like the others. It drops neither the commands recorded before it nor any
// mapped memory.
void DeferredContext::ClearState() {
    Record([](Context& context) { context.ClearState(); });
}

void* DeferredContext::Map(const BufferRef& buffer) {
    if (buffer->GetDescription().isStatic)
        return nullptr;
    // Mapping the same buffer again before Unmap replaces the block and ends the life of the
    // earlier pointer. The new block starts as zeros, so bytes that the caller does not write are
    // played back as zeros.
    auto& mapped = mMapped[buffer.get()];
    mapped = std::make_shared<std::vector<u8>>(buffer->GetDescription().size);
    return mapped->data();
}

void DeferredContext::Unmap(const BufferRef& buffer) {
    // extract takes the entry out of the map, so Unmap must follow a Map that returned memory;
    // without an entry there is nothing to take. The block is held by a shared pointer, which lets
    // std::function copy the command without copying the data. The caller must not write to the
    // block after this.
    Record([buffer, data = mMapped.extract(buffer.get()).mapped()](Context& context) {
        context.Update(buffer, data->data(), static_cast<u32>(data->size()));
    });
}

void DeferredContext::Update(const BufferRef& buffer, const void* data, u32 size) {
    const auto* bytes = static_cast<const u8*>(data);
    // The caller may reuse its memory as soon as this returns, so the bytes are copied now.
    Record([buffer, copy = std::vector<u8>(bytes, bytes + size)](Context& context) {
        context.Update(buffer, copy.data(), static_cast<u32>(copy.size()));
    });
}

MappedTexture DeferredContext::Map(const TextureRef& texture, u32 mip, u32 layer) {
    const TextureDescription& description = texture->GetDescription();
    // An invalid mip or layer gives null data and creates no entry, so Unmap must not be called
    // for it.
    if (mip >= description.mips || layer >= description.layers)
        return {};
    // The key is the texture without mip or layer, so each surface must be unmapped before another
    // one of the same texture is mapped.
    auto& mapped = mMapped[texture.get()];
    mapped = std::make_shared<std::vector<u8>>(description.GetSurfaceBytes(mip));
    return {mapped->data(), static_cast<u32>(description.GetRowBytes(mip)),
            static_cast<u32>(description.GetSliceBytes(mip))};
}

void DeferredContext::Unmap(const TextureRef& texture, u32 mip, u32 layer) {
    Record([texture, mip, layer, data = mMapped.extract(texture.get()).mapped()](Context& context) {
        // The real texture is mapped only during playback. If that yields no memory, both the copy
        // and the Unmap are left out.
        if (const MappedTexture mapped = context.Map(texture, mip, layer); mapped.data) {
            // One copy covers the whole surface, so the playing context must map it with the same
            // row and slice pitches that Map returned here.
            std::memcpy(mapped.data, data->data(), data->size());
            context.Unmap(texture, mip, layer);
        }
    });
}

bool DeferredContext::CopyTexture(const TextureRef& target, const TextureRef& source) {
    Record([=](Context& context) { context.CopyTexture(target, source); });
    // The result means only that the copy was recorded. Whether the textures match is decided
    // during playback, where the return value is dropped. CopyLayer does the same.
    return true;
}

bool DeferredContext::CopyLayer(const TextureRef& target, u32 targetLayer, const TextureRef& source,
                                u32 sourceLayer, u32 mip) {
    Record([=](Context& context) { context.CopyLayer(target, targetLayer, source, sourceLayer, mip); });
    return true;
}

} // namespace host::graphics
