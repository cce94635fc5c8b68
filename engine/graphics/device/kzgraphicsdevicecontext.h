#pragma once

// All drawing goes through a device context. It tracks what is bound and holds references to it, rejects
// objects of the wrong kind, and passes only changes on to the device:
//     context->SetVertexBuffer(vertices, 0);
//     context->SetIndexBuffer(indices);
//     context->SetPrimitiveType(KZPrimitiveType::TriangleList);
//     context->DrawIndexed(indexCount, 0);
// An effect's pass sets the shaders, layout, states, constants and textures (KZEffect::BeginPass).
//
// The immediate context draws at once, on the render thread. A deferred one, used by one job at a time,
// records a command list for the immediate one to play back.

#include "engine/graphics/device/kzgraphicsbuffer.h"
#include "engine/graphics/device/kzrendercontext.h"
#include "engine/graphics/device/kzrenderstateset.h"
#include "engine/graphics/device/kzshader.h"
#include "engine/graphics/device/kzvertexdeclaration.h"
#include "host/graphics/deferredcontext.h"

class KZEffectConstantBuffer;
class KZEffectPass;
class KZEffectTechnique;
class KZEffectTextureParameter;
class KZGraphicsDevice;

enum class KZPrimitiveType : i32 {
    None = -1,
    PointList = 1,
    LineList = 2,
    LineStrip = 3,
    TriangleList = 4,
    TriangleStrip = 5,
};

constexpr u32 cClearColor = 1;
constexpr u32 cClearDepth = 2;
constexpr u32 cClearStencil = 4;

using host::graphics::cMaxConstantBuffers;
using host::graphics::cMaxStreams;
using host::graphics::cMaxTextures;

// The position and size as fractions of the render target, and the depth range.
struct KZViewport {
    f32 mX = 0;
    f32 mY = 0;
    f32 mWidth = 1;
    f32 mHeight = 1;
    f32 mMinDepth = 0;
    f32 mMaxDepth = 1;

    bool operator==(const KZViewport&) const = default;
};

// The command list that a deferred context recorded. The recording code owns it and sets mIsReady when it can
// be played back.
struct KZCommandListRecord {
    host::graphics::CommandListRef mCommandList;
    std::atomic<bool> mIsReady = false;
};

class KZGraphicsDeviceContext : public KZRefCounted {
public:
    // Use KZGraphicsDevice::CreateDeviceContext to create a context.
    KZGraphicsDeviceContext(KZGraphicsDevice* device, bool immediate);
    ~KZGraphicsDeviceContext() override;

    // Call these before and after each render pass, with the pass's render context.
    void BeginRenderPass(KZRenderPass* pass, KZRenderContext* renderContext);
    void EndRenderPass(KZRenderPass* pass, KZRenderContext* renderContext);
    KZRenderPass* GetCurrentRenderPass() const { return mpRenderPass; }
    KZRenderContext* GetCurrentRenderContext() const { return mpRenderContext; }

    // This render context is used whenever no other is current.
    void SetFullScreenRenderContext(KZRenderContext* renderContext) {
        mpFullScreenRenderContext = renderContext;
    }
    KZTexture* GetDepthNormalTexture() const;
    // Copies the depth target to the texture from which shaders read it.
    void CopyDepthNormalTexture();

    // These bind a resource to all shader stages at once. Passing null unbinds it.
    void SetPrimitiveType(KZPrimitiveType type);
    void SetVertexBuffer(KZGraphicsBuffer* buffer, u32 stream);
    void SetIndexBuffer(KZGraphicsBuffer* buffer);
    void SetConstantBuffer(KZGraphicsBuffer* buffer, u32 slot);
    // Binds a structured buffer. Its slot is numbered like those of the textures.
    void SetShaderResourceBuffer(KZGraphicsBuffer* buffer, u32 slot);
    void SetTexture(KZTexture* texture, u32 slot);
    void SetSamplerState(const host::graphics::SamplerRef& sampler, u32 slot);
    void SetVertexShader(KZShader* shader) { SetShader(KZShaderType::Vertex, shader); }
    void SetPixelShader(KZShader* shader) { SetShader(KZShaderType::Pixel, shader); }
    void SetGeometryShader(KZShader* shader) { SetShader(KZShaderType::Geometry, shader); }
    bool LinkShaders() { return mpContext->LinkShaders(); }
    void SetVertexDeclaration(KZVertexDeclaration* declaration);
    void SetRenderStateSet(KZRenderStateSet* states);
    // Null selects the back buffer. The set's textures are unbound from the texture slots.
    void SetRenderTargetSet(KZRenderTargetSet* targets);
    void SetViewport(const KZViewport* viewport);
    // Forces wireframe drawing, whatever the render states say, until the next Reset.
    void SetWireframe(bool wireframe) { mIsWireframe = wireframe; }
    // Skips pixels whose stored depth is outside the range. Does nothing if the device does not support this.
    void SetDepthBounds(bool enable, f32 minDepth, f32 maxDepth);
    void UnbindTexture(KZTexture* texture);

    KZRenderTargetSet* GetRenderTargetSet() const { return mRenderTargetSet; }
    const KZViewport& GetViewport() const { return mViewport; }
    KZTexture* GetTexture(u32 slot) const { return mTextures[slot]; }

    // The flags select whether to clear the colour, depth and stencil of the bound targets.
    void Clear(u32 flags, const f32 (&color)[4], f32 depth, u32 stencil, const KZViewport& area = {});

    void Draw(u32 vertexCount, u32 firstVertex);
    void DrawIndexed(u32 indexCount, u32 firstIndex);
    void DrawInstanced(u32 vertexCount, u32 instanceCount);
    void DrawIndexedInstanced(u32 indexCount, u32 instanceCount, u32 firstIndex);

    // Forgets all bindings, so that the next ones take effect even if other code has changed the device's
    // state. It is called after the user interface has drawn directly on this context.
    void Reset();

    // Deferred contexts record command lists, and the immediate context plays them back.
    bool SupportsRecording() const { return !mIsImmediate; }
    void BeginRecording(KZCommandListRecord* record);
    void EndRecording(KZCommandListRecord* record);
    void PlaybackCommandList(KZCommandListRecord* record);

    // Effects call these.

    void SetCurrentTechnique(KZEffectTechnique* technique);
    void SetCurrentPass(KZEffectPass* pass);
    KZEffectTechnique* GetCurrentTechnique() const { return mpTechnique; }
    KZEffectPass* GetCurrentPass() const { return mpPass; }

    // Selects a vertex layout by index, which the following passes use instead of their own.
    // KZEffect::BeginTechnique resets it to -1 (none), so call this between BeginTechnique and BeginPass.
    void SetVertexDeclarationOverride(i32 index) { mVertexDeclarationOverride = index; }
    i32 GetVertexDeclarationOverride() const { return mVertexDeclarationOverride; }

    // Each context has its own copies of the effects' constant buffers and texture slots, so that recording
    // jobs do not interfere with each other. `index` is the object's index in KZEffect's registries. A copy
    // is made on first use, and again whenever the original's layout or defaults have changed.
    KZEffectConstantBuffer* GetConstantBufferCopy(u32 index, KZEffectConstantBuffer* original);
    KZEffectTextureParameter* GetTextureParameterCopy(u32 index, KZEffectTextureParameter* original);

    host::graphics::Context& GetHostContext() { return *mpContext; }

private:
    void SetShader(KZShaderType type, KZShader* shader);
    bool IsRenderTarget(const KZTexture* texture, u32 slot) const;
    void ApplyRenderTargets();
    host::graphics::Viewport GetPixels(const KZViewport& viewport) const;
    void ApplyViewport();
    void ApplyRenderStates();

    KZGraphicsDevice* mpDevice;
    host::graphics::Context* mpContext;
    std::unique_ptr<host::graphics::DeferredContext> mpDeferredContext;
    const bool mIsImmediate;

    KZPrimitiveType mPrimitiveType = KZPrimitiveType::None;
    KZRef<KZGraphicsBuffer> mVertexBuffers[cMaxStreams];
    KZRef<KZGraphicsBuffer> mIndexBuffer;
    KZRef<KZGraphicsBuffer> mConstantBuffers[cMaxConstantBuffers];
    KZRef<KZGraphicsBuffer> mShaderResourceBuffers[cMaxTextures];
    KZRef<KZTexture> mTextures[cMaxTextures];
    KZRef<KZRenderTargetSet> mRenderTargetSet;
    KZRef<KZShader> mShaders[3]; // indexed by KZShaderType
    KZRef<KZVertexDeclaration> mVertexDeclaration;
    KZRef<KZRenderStateSet> mRenderStateSet;
    KZViewport mViewport;
    bool mIsWireframe = false;

    KZEffectTechnique* mpTechnique = nullptr;
    KZEffectPass* mpPass = nullptr;
    i32 mVertexDeclarationOverride = -1;
    KZRenderPass* mpRenderPass = nullptr;
    KZRenderContext* mpRenderContext = nullptr;
    KZRenderContext* mpFullScreenRenderContext = nullptr;
    KZArray<KZRef<KZEffectConstantBuffer>> mConstantBufferCopies;
    KZArray<KZRef<KZEffectTextureParameter>> mTextureParameterCopies;
};
