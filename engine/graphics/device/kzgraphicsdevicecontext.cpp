/*
 * Turns binding, clear and draw calls into calls on a host context, which is either the host
 * device's immediate one or a deferred one owned by the object. The setters for buffers, textures,
 * shaders and layouts compare with the tracked value and return early when nothing changes, so the
 * tracked fields and the host state must change together, and Reset clears both. Render states are
 * only remembered when set, and the draw methods send them just before drawing. Viewports are kept
 * as fractions, so binding targets converts and sends the current one again. A recording runs from
 * BeginRecording to EndRecording on a deferred context, and PlaybackCommandList then replays it.
 */
#include "engine/graphics/device/kzgraphicsdevicecontext.h"

#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/graphics/effectsframework/kzeffectconstantbuffer.h"
#include "engine/graphics/effectsframework/kzeffecttextureparameter.h"

#include <algorithm>

using namespace host::graphics;

KZGraphicsDeviceContext::KZGraphicsDeviceContext(KZGraphicsDevice* device, bool immediate)
    : mpDevice(device), mIsImmediate(immediate) {
    if (!immediate)
        mpDeferredContext = std::make_unique<DeferredContext>();
    // The immediate context only borrows the host device's own context, so the host device must
    // exist before this runs and must outlive this object. A deferred context points at the object
    // created just above.
    mpContext =
        immediate ? &KZGraphicsDevice::GetHostDevice()->GetImmediateContext() : mpDeferredContext.get();
}

KZGraphicsDeviceContext::~KZGraphicsDeviceContext() {
    // The device holds no reference to its immediate context, so its pointer has to be cleared
    // here or it would dangle. The comparison keeps the destruction of a deferred context from
    // clearing it.
    if (mpDevice->mpImmediateContext == this)
        mpDevice->mpImmediateContext = nullptr;
}

void KZGraphicsDeviceContext::BeginRenderPass(KZRenderPass* pass, KZRenderContext* renderContext) {
    KZ_ASSERT(!mpRenderPass, "Pass should be null! %p - %p", static_cast<void*>(mpRenderPass),
              static_cast<void*>(pass));
    KZ_ASSERT(!mpRenderContext, "Screen render context should be null! %p",
              static_cast<void*>(mpRenderContext));
    // Both pointers are borrowed, without a reference, so the pass and its render context must
    // stay alive until EndRenderPass. Passes cannot nest, because the asserts above expect both
    // fields to be null.
    mpRenderPass = pass;
    mpRenderContext = renderContext;
}

void KZGraphicsDeviceContext::EndRenderPass(KZRenderPass* pass, KZRenderContext* renderContext) {
    KZ_ASSERT(mpRenderPass == pass, "Passes should match! %p != %p", static_cast<void*>(mpRenderPass),
              static_cast<void*>(pass));
    // A pass that began without a render context may end with any, as only a context that is still
    // set has to match.
    KZ_ASSERT(!mpRenderContext || mpRenderContext == renderContext, "Render contexts should match! %p != %p",
              static_cast<void*>(mpRenderContext), static_cast<void*>(renderContext));
    mpRenderPass = nullptr;
    mpRenderContext = nullptr;
}

KZTexture* KZGraphicsDeviceContext::GetDepthNormalTexture() const {
    const KZRenderContext* renderContext = mpRenderContext ? mpRenderContext : mpFullScreenRenderContext;
    return renderContext ? renderContext->mDepthNormalTexture : nullptr;
}

void KZGraphicsDeviceContext::CopyDepthNormalTexture() {
    // The render pass's own context takes precedence, and the full-screen one is the fallback.
    // Nothing is copied if neither is set or if either of the two textures is missing.
    const KZRenderContext* renderContext = mpRenderContext ? mpRenderContext : mpFullScreenRenderContext;
    if (renderContext && renderContext->mDepthStencilTexture && renderContext->mDepthNormalTexture)
        renderContext->mDepthStencilTexture->CopyTo(this, renderContext->mDepthNormalTexture);
}

void KZGraphicsDeviceContext::SetPrimitiveType(KZPrimitiveType type) {
    if (type == mPrimitiveType)
        return;
    mPrimitiveType = type;
    // The host's topologies are numbered one lower than KZPrimitiveType, so TriangleList, 4,
    // becomes 3. None is -1 and has no counterpart, so it is kept out of the cast.
    if (KZ_ASSERT(type != KZPrimitiveType::None, "Invalid primitive type!"))
        mpContext->SetTopology(static_cast<Topology>(static_cast<i32>(type) - 1));
}

void KZGraphicsDeviceContext::SetVertexBuffer(KZGraphicsBuffer* buffer, u32 stream) {
    // The range check comes first so that a bad stream never reaches the array access after it.
    if (!KZ_ASSERT(stream < cMaxStreams, "Invalid vertex buffer index (%d of %d)", stream, cMaxStreams) ||
        buffer == mVertexBuffers[stream])
        return;
    if (buffer)
        KZ_ASSERT(buffer->GetKind() == KZGraphicsBufferKind::Vertex,
                  "You can't set a non-vertex buffer as a vertex buffer!");
    mVertexBuffers[stream] = buffer;
    mpContext->SetVertexBuffer(stream, buffer ? buffer->GetHostBuffer() : nullptr,
                               buffer ? buffer->GetItemSize() : 0);
}

void KZGraphicsDeviceContext::SetIndexBuffer(KZGraphicsBuffer* buffer) {
    if (buffer == mIndexBuffer)
        return;
    if (buffer)
        KZ_ASSERT(buffer->GetKind() == KZGraphicsBufferKind::Index,
                  "You can't set a non-index buffer as an index buffer!");
    mIndexBuffer = buffer;
    // The host takes the index size in bytes. Items of 2 bytes give 2, items of another size give
    // 4, and unbinding passes 2.
    mpContext->SetIndexBuffer(buffer ? buffer->GetHostBuffer() : nullptr,
                              buffer && buffer->GetItemSize() != 2 ? 4 : 2);
}

void KZGraphicsDeviceContext::SetConstantBuffer(KZGraphicsBuffer* buffer, u32 slot) {
    if (!KZ_ASSERT(slot < cMaxConstantBuffers, "Invalid constant buffer index (%d of %d)", slot,
                   cMaxConstantBuffers) ||
        buffer == mConstantBuffers[slot])
        return;
    if (buffer)
        KZ_ASSERT(buffer->GetKind() == KZGraphicsBufferKind::Constant,
                  "You can't set a non-constant buffer as a constant buffer!");
    mConstantBuffers[slot] = buffer;
    mpContext->SetConstantBuffer(slot, buffer ? buffer->GetHostBuffer() : nullptr);
}

void KZGraphicsDeviceContext::SetShaderResourceBuffer(KZGraphicsBuffer* buffer, u32 slot) {
    if (!KZ_ASSERT(slot < cMaxTextures, "Invalid shader resource buffer index (%d of %d)", slot,
                   cMaxTextures) ||
        buffer == mShaderResourceBuffers[slot])
        return;
    if (buffer)
        KZ_ASSERT(buffer->GetKind() == KZGraphicsBufferKind::Structured,
                  "You can't set a non-structured buffer as a shader resource!");
    mShaderResourceBuffers[slot] = buffer;
    mpContext->SetStructuredBuffer(slot, buffer ? buffer->GetHostBuffer() : nullptr);
}

// Two textures may be views of the same memory.
static bool SharesMemory(const KZTexture* one, const KZTexture* other) {
    // The check for a host texture matters because two textures that have none would otherwise
    // compare as equal. `other` may be null, as for an empty slot, but `one` may not.
    return other && one->GetHostTexture() && one->GetHostTexture() == other->GetHostTexture();
}

// Sampling a texture that is being drawn into gives undefined results.
bool KZGraphicsDeviceContext::IsRenderTarget(const KZTexture* texture, u32 slot) const {
    if (!mRenderTargetSet)
        return false;
    for (u32 i = 0; i < cMaxColorTargets; ++i)
        if (SharesMemory(texture, mRenderTargetSet->GetColorTarget(i)))
            return !KZ_FAIL("Tried to set a texture (%s) to %d that is bound as render target %d",
                            texture->GetName().GetUtf8Ptr(), slot, i);
    if (SharesMemory(texture, mRenderTargetSet->GetDepthTarget()))
        return !KZ_FAIL("Tried to set a texture to %d that is bound as the depth stencil render target",
                        slot);
    return false;
}

void KZGraphicsDeviceContext::SetTexture(KZTexture* texture, u32 slot) {
    if (!KZ_ASSERT(slot < cMaxTextures, "Invalid texture index (%d of %d)", slot, cMaxTextures) ||
        texture == mTextures[slot])
        return;
    // A texture that is also a render target is replaced by null, and null is what gets tracked. A
    // later call with the same texture therefore does not return early, and it succeeds once the
    // targets have changed.
    if (texture && IsRenderTarget(texture, slot))
        texture = nullptr;
    mTextures[slot] = texture;
    mpContext->SetTexture(slot, texture ? texture->GetHostView() : nullptr);
}

void KZGraphicsDeviceContext::UnbindTexture(KZTexture* texture) {
    // Memory is compared instead of pointers, so other views of the same texture are unbound too.
    // Going through SetTexture keeps the tracked slot and the host in step. A null texture ends
    // the loop at once.
    for (u32 slot = 0; texture && slot < cMaxTextures; ++slot)
        if (SharesMemory(texture, mTextures[slot]))
            SetTexture(nullptr, slot);
}

void KZGraphicsDeviceContext::SetSamplerState(const SamplerRef& sampler, u32 slot) {
    // Samplers are not tracked, so each valid call reaches the host. A null sampler leaves the
    // slot's previous one in place.
    if (KZ_ASSERT(slot < cMaxTextures, "Invalid sample state index (%d of %d)!", slot, cMaxTextures) &&
        sampler)
        mpContext->SetSampler(slot, sampler);
}

void KZGraphicsDeviceContext::SetShader(KZShaderType type, KZShader* shader) {
    static constexpr const char* cMessages[] = {"Invalid vertex shader type!", "Invalid pixel shader type!",
                                                "Invalid geometry shader type!"};
    // The stage number indexes both cMessages and mShaders and is cast to the host's ShaderStage,
    // so the orders of all of these must agree.
    const u32 stage = static_cast<u32>(type);
    if (shader == mShaders[stage])
        return;
    if (shader)
        KZ_ASSERT(shader->GetType() == type, "%s", cMessages[stage]);
    mShaders[stage] = shader;
    mpContext->SetShader(static_cast<ShaderStage>(stage), shader ? shader->GetHostShader() : nullptr);
}

void KZGraphicsDeviceContext::SetVertexDeclaration(KZVertexDeclaration* declaration) {
    if (declaration == mVertexDeclaration)
        return;
    mVertexDeclaration = declaration;
    mpContext->SetInputLayout(declaration ? declaration->GetInputLayout() : nullptr);
}

void KZGraphicsDeviceContext::SetRenderStateSet(KZRenderStateSet* states) {
    // Nothing is sent to the host here. ApplyRenderStates reads the set at the next draw.
    if (states != mRenderStateSet)
        mRenderStateSet = states;
}

void KZGraphicsDeviceContext::SetRenderTargetSet(KZRenderTargetSet* targets) {
    // Textures of the new targets are unbound before the targets are bound, so that none is read
    // and drawn into at once. This is also why SetTexture may return early for an unchanged
    // texture without checking the targets again.
    if (targets != mRenderTargetSet) {
        mRenderTargetSet = targets;
        for (u32 i = 0; targets && i < cMaxColorTargets; ++i)
            UnbindTexture(targets->GetColorTarget(i));
        if (targets)
            UnbindTexture(targets->GetDepthTarget());
    }
    // This runs even if the set is unchanged. After Reset the tracked set is null, so a call with
    // null finds no difference but must still bind the back buffer.
    ApplyRenderTargets();
}

void KZGraphicsDeviceContext::ApplyRenderTargets() {
    if (mRenderTargetSet)
        mpContext->SetTargets(mRenderTargetSet->GetColorViews(), mRenderTargetSet->GetDepthView());
    else
        mpContext->SetTargets({&mpDevice->GetBackBuffer(), 1}, mpDevice->GetDefaultDepthStencilView());
    // The same fractions give other pixels on targets of another size, so the viewport must follow
    // each change of targets.
    ApplyViewport();
}

void KZGraphicsDeviceContext::SetViewport(const KZViewport* viewport) {
    if (!KZ_ASSERT(viewport, "The viewport can not be null!") || *viewport == mViewport)
        return;
    mViewport = *viewport;
    ApplyViewport();
}

host::graphics::Viewport KZGraphicsDeviceContext::GetPixels(const KZViewport& viewport) const {
    const auto width =
        static_cast<f32>(mRenderTargetSet ? mRenderTargetSet->GetWidth() : mpDevice->GetWindow().mWidth);
    const auto height =
        static_cast<f32>(mRenderTargetSet ? mRenderTargetSet->GetHeight() : mpDevice->GetWindow().mHeight);
    // Only the position and size are scaled. With targets of 1920 by 1080, an mX of 0.5 and an
    // mWidth of 0.5 give a left edge of 960 and a width of 960. The depth range passes through
    // unchanged.
    return {viewport.mX * width,       viewport.mY * height, viewport.mWidth * width,
            viewport.mHeight * height, viewport.mMinDepth,   viewport.mMaxDepth};
}

void KZGraphicsDeviceContext::ApplyViewport() {
    mpContext->SetViewport(GetPixels(mViewport));
}

void KZGraphicsDeviceContext::SetDepthBounds(bool enable, f32 minDepth, f32 maxDepth) {
    if (mpDevice->SupportsDepthBounds())
        mpContext->SetDepthBounds(enable, minDepth, maxDepth);
}

void KZGraphicsDeviceContext::Clear(u32 flags, const f32 (&color)[4], f32 depth, u32 stencil,
                                    const KZViewport& area) {
    // The default viewport covers the whole target and needs no scissor. An area with a width and
    // height of 0.5 on a 1280 by 720 target sets a scissor of 640 by 360.
    const bool isPart = area != KZViewport();
    if (isPart)
        mpContext->SetScissor(true, GetPixels(area));
    const std::array<f32, 4> rgba = std::to_array(color);
    const auto clearColor = [&](const TextureViewRef& view) {
        if (view && flags & cClearColor)
            mpContext->ClearColor(view, rgba);
    };
    if (mRenderTargetSet)
        std::ranges::for_each(mRenderTargetSet->GetColorViews(), clearColor);
    else
        clearColor(mpDevice->GetBackBuffer());
    const TextureViewRef& depthView =
        mRenderTargetSet ? mRenderTargetSet->GetDepthView() : mpDevice->GetDefaultDepthStencilView();
    // Depth and stencil share one view, so either flag leads here. With colour and depth
    // requested, flags is 3, and masking it with 6 leaves 2, which clears depth but not stencil.
    // Only the low 8 bits of the stencil value are used.
    if (depthView && flags & (cClearDepth | cClearStencil))
        mpContext->ClearDepthStencil(depthView, flags & cClearDepth, flags & cClearStencil, depth,
                                     static_cast<u8>(stencil));
    // The scissor would otherwise stay on and cut off later draws.
    if (isPart)
        mpContext->SetScissor(false, {});
}

void KZGraphicsDeviceContext::ApplyRenderStates() {
    // Without a state set the host's states stay as they are, and the wireframe setting has no
    // effect either.
    if (!mRenderStateSet)
        return;
    mpContext->SetBlendState(mRenderStateSet->mBlend);
    mpContext->SetDepthStencilState(mRenderStateSet->mDepthStencil);
    if (mIsWireframe) {
        // Created on first use and shared by all contexts, as the language makes the
        // initialization of a local static thread-safe. It replaces the set's whole rasterizer
        // state, not just the fill mode.
        static const auto cWireframe =
            std::make_shared<const RasterizerState>(RasterizerState{.isWireframe = true});
        mpContext->SetRasterizerState(cWireframe);
    } else {
        mpContext->SetRasterizerState(mRenderStateSet->mRasterizer);
    }
}

void KZGraphicsDeviceContext::Draw(u32 vertexCount, u32 firstVertex) {
    ApplyRenderStates();
    mpContext->Draw(vertexCount, firstVertex);
}

void KZGraphicsDeviceContext::DrawIndexed(u32 indexCount, u32 firstIndex) {
    ApplyRenderStates();
    mpContext->DrawIndexed(indexCount, firstIndex);
}

void KZGraphicsDeviceContext::DrawInstanced(u32 vertexCount, u32 instanceCount) {
    ApplyRenderStates();
    mpContext->DrawInstanced(vertexCount, instanceCount);
}

void KZGraphicsDeviceContext::DrawIndexedInstanced(u32 indexCount, u32 instanceCount, u32 firstIndex) {
    ApplyRenderStates();
    mpContext->DrawIndexedInstanced(indexCount, instanceCount, firstIndex);
}

// Fields and host state are cleared together. If only the host were cleared, the setters would
// still see the old values and skip calls that are needed. The current technique, pass and render
// contexts, the layout override and the effect copies are kept.
void KZGraphicsDeviceContext::Reset() {
    mPrimitiveType = KZPrimitiveType::None;
    std::ranges::fill(mVertexBuffers, nullptr);
    mIndexBuffer = nullptr;
    std::ranges::fill(mConstantBuffers, nullptr);
    std::ranges::fill(mShaderResourceBuffers, nullptr);
    std::ranges::fill(mTextures, nullptr);
    mRenderTargetSet = nullptr;
    std::ranges::fill(mShaders, nullptr);
    mVertexDeclaration = nullptr;
    mRenderStateSet = nullptr;
    mViewport = {0, 0, 0, 0, 0, 0}; // differs from any viewport that is set next
    mIsWireframe = false;
    mpContext->ClearState();
}

void KZGraphicsDeviceContext::BeginRecording(KZCommandListRecord* record) {
    if (!KZ_ASSERT(SupportsRecording(), "This context does not support recording!"))
        return;
    // The flag drops before the old list is released, so that the record is not marked as ready
    // without its list.
    record->mIsReady = false;
    record->mCommandList = nullptr;
    // The result is discarded, which drops commands recorded since the last Finish and keeps them
    // out of the new list.
    mpDeferredContext->Finish();
    Reset();
    // Other contexts may write to the buffers before this recording is played back.
    for (const auto& buffer : mConstantBufferCopies)
        if (buffer)
            buffer->MarkDirty();
}

void KZGraphicsDeviceContext::EndRecording(KZCommandListRecord* record) {
    if (!KZ_ASSERT(SupportsRecording(), "This context does not support recording!"))
        return;
    // The list is stored before the atomic flag is set, so a thread that reads true from mIsReady
    // also sees the finished list.
    record->mCommandList = mpDeferredContext->Finish();
    record->mIsReady = true;
}

void KZGraphicsDeviceContext::PlaybackCommandList(KZCommandListRecord* record) {
    KZGraphicsDevice::CheckRenderThread("KZGraphicsDeviceContext::PlaybackCommandList");
    if (record->mCommandList)
        record->mCommandList->Play(*mpContext);
    // The played commands change the host state without passing through the setters, so the
    // tracked bindings no longer describe it. This happens even when there was no list to play.
    Reset();
}

void KZGraphicsDeviceContext::SetCurrentTechnique(KZEffectTechnique* technique) {
    // Exactly one of the new and current technique must be null, so calls alternate between
    // setting one and clearing it. SetCurrentPass follows the same rule.
    KZ_ASSERT(!technique != !mpTechnique, "Invalid technique state (%p, %p)", static_cast<void*>(technique),
              static_cast<void*>(mpTechnique));
    mpTechnique = technique;
}

void KZGraphicsDeviceContext::SetCurrentPass(KZEffectPass* pass) {
    KZ_ASSERT(!pass != !mpPass, "Invalid pass state (%p, %p)", static_cast<void*>(pass),
              static_cast<void*>(mpPass));
    mpPass = pass;
}

template <class T>
static T* GetCopy(KZArray<KZRef<T>>* copies, u32 index, T* original) {
    // The array grows on demand. Index 5 in an array of 2 resizes it to 6 and leaves entries 2 to
    // 4 null, so code that walks the copies must check for null.
    if (index >= copies->size())
        copies->resize(index + 1);
    KZRef<T>& copy = (*copies)[index];
    // The context's reference is the one the clone was created with, hence Adopt. Replacing an
    // outdated copy releases the context's reference to it, so callers should fetch the copy again
    // instead of keeping the pointer.
    if (!copy || !copy->IsCopyOf(*original))
        copy = KZRef<T>::Adopt(original->Clone());
    return copy;
}

KZEffectConstantBuffer* KZGraphicsDeviceContext::GetConstantBufferCopy(u32 index,
                                                                       KZEffectConstantBuffer* original) {
    return GetCopy(&mConstantBufferCopies, index, original);
}

KZEffectTextureParameter* KZGraphicsDeviceContext::GetTextureParameterCopy(
    u32 index, KZEffectTextureParameter* original) {
    return GetCopy(&mTextureParameterCopies, index, original);
}
