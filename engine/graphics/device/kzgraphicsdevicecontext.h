#pragma once

// What every drawing call goes through. It remembers what is bound, holds a reference on it, refuses the
// wrong kind, and hands only changes to the device:
//     context->SetVertexBuffer(vertices, 0);
//     context->SetIndexBuffer(indices);
//     context->SetPrimitiveType(KZPrimitiveType::TriangleList);
//     context->DrawIndexed(indexCount, 0);
// Shaders, layout, states, constants and textures are set by an effect's pass (KZEffect::BeginPass).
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

// Position and size in fractions of the render target, and the range of depths.
struct KZViewport {
    f32 mX = 0;
    f32 mY = 0;
    f32 mWidth = 1;
    f32 mHeight = 1;
    f32 mMinDepth = 0;
    f32 mMaxDepth = 1;

    bool operator==(const KZViewport&) const = default;
};

// What a deferred context recorded. The recorder owns it and sets the mark when it is ready to be played.
struct KZCommandListRecord {
    host::graphics::CommandListRef mCommandList;
    std::atomic<bool> mIsReady = false;
};

class KZGraphicsDeviceContext : public KZRefCounted {
public:
    // Made by KZGraphicsDevice::CreateDeviceContext.
    KZGraphicsDeviceContext(KZGraphicsDevice* device, bool immediate);
    ~KZGraphicsDeviceContext() override;

    // Around the passes of a frame, and around one pass. The render context is the pass's.
    void BeginRenderPass(KZRenderPass* pass, KZRenderContext* renderContext);
    void EndRenderPass(KZRenderPass* pass, KZRenderContext* renderContext);
    KZRenderPass* GetCurrentRenderPass() const { return mpRenderPass; }
    KZRenderContext* GetCurrentRenderContext() const { return mpRenderContext; }

    // Serves where no render context is current.
    void SetFullScreenRenderContext(KZRenderContext* renderContext) {
        mpFullScreenRenderContext = renderContext;
    }
    KZTexture* GetDepthNormalTexture() const;
    // The depth target into its readable copy.
    void CopyDepthNormalTexture();

    // Binding, for all shader stages at once. Null unbinds.
    void SetPrimitiveType(KZPrimitiveType type);
    void SetVertexBuffer(KZGraphicsBuffer* buffer, u32 stream);
    void SetIndexBuffer(KZGraphicsBuffer* buffer);
    void SetConstantBuffer(KZGraphicsBuffer* buffer, u32 slot);
    // A structured buffer, numbered as the textures are.
    void SetShaderResourceBuffer(KZGraphicsBuffer* buffer, u32 slot);
    void SetTexture(KZTexture* texture, u32 slot);
    void SetSamplerState(const host::graphics::SamplerRef& sampler, u32 slot);
    void SetVertexShader(KZShader* shader) { SetShader(KZShaderType::Vertex, shader); }
    void SetPixelShader(KZShader* shader) { SetShader(KZShaderType::Pixel, shader); }
    void SetGeometryShader(KZShader* shader) { SetShader(KZShaderType::Geometry, shader); }
    bool LinkShaders() { return mpContext->LinkShaders(); }
    void SetVertexDeclaration(KZVertexDeclaration* declaration);
    void SetRenderStateSet(KZRenderStateSet* states);
    // Null draws into the back buffer. The set's textures leave the texture slots.
    void SetRenderTargetSet(KZRenderTargetSet* targets);
    void SetViewport(const KZViewport* viewport);
    // Draws outlines whatever the render states say; until the next Reset.
    void SetWireframe(bool wireframe) { mIsWireframe = wireframe; }
    // Pixels whose stored depth lies outside are not drawn, where the device supports it.
    void SetDepthBounds(bool enable, f32 minDepth, f32 maxDepth);
    void UnbindTexture(KZTexture* texture);

    KZRenderTargetSet* GetRenderTargetSet() const { return mRenderTargetSet; }
    const KZViewport& GetViewport() const { return mViewport; }
    KZTexture* GetTexture(u32 slot) const { return mTextures[slot]; }

    // The flags say which of the bound targets' colour, depth and stencil.
    void Clear(u32 flags, const f32 (&color)[4], f32 depth, u32 stencil);

    void Draw(u32 vertexCount, u32 firstVertex);
    void DrawIndexed(u32 indexCount, u32 firstIndex);
    void DrawInstanced(u32 vertexCount, u32 instanceCount);
    void DrawIndexedInstanced(u32 indexCount, u32 instanceCount, u32 firstIndex);

    // Forgets all bindings, so that the next ones apply whatever others did to the device. Called after the
    // user interface has drawn on this context by itself.
    void Reset();

    // Recording, on deferred contexts; playing back, on the immediate one.
    bool SupportsRecording() const { return !mIsImmediate; }
    void BeginRecording(KZCommandListRecord* record);
    void EndRecording(KZCommandListRecord* record);
    void PlaybackCommandList(KZCommandListRecord* record);

    // For effects.

    void SetCurrentTechnique(KZEffectTechnique* technique);
    void SetCurrentPass(KZEffectPass* pass);
    KZEffectTechnique* GetCurrentTechnique() const { return mpTechnique; }
    KZEffectPass* GetCurrentPass() const { return mpPass; }

    // The index of the vertex layout that the next passes use in place of their own; -1 for none, which
    // KZEffect::BeginTechnique sets. So it goes between BeginTechnique and BeginPass.
    void SetVertexDeclarationOverride(i32 index) { mVertexDeclarationOverride = index; }
    i32 GetVertexDeclarationOverride() const { return mVertexDeclarationOverride; }

    // Every context draws from copies of its own of the effects' constants and texture slots, so that
    // recording jobs do not disturb each other. The index is the object's in the registries of KZEffect. The
    // copy is made on first use, and again when the original has got another layout or other defaults.
    KZEffectConstantBuffer* GetConstantBufferCopy(u32 index, KZEffectConstantBuffer* original);
    KZEffectTextureParameter* GetTextureParameterCopy(u32 index, KZEffectTextureParameter* original);

    host::graphics::Context& GetHostContext() { return *mpContext; }

private:
    void SetShader(KZShaderType type, KZShader* shader);
    bool IsRenderTarget(const KZTexture* texture, u32 slot) const;
    void ApplyRenderTargets();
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
    KZRef<KZShader> mShaders[3]; // by KZShaderType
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
