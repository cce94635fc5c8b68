/*
 * Carries out drawing, clearing, copying and mapping through OpenGL. Requested shaders, buffers
 * and state objects are held as shared references, which keep them alive until they are replaced,
 * while the state that OpenGL has is held as plain numbers and values, which keep nothing alive.
 * As a friend of the resource classes, this context can call their private GetHandle, which
 * creates an OpenGL object on first use. Its work therefore belongs on the one thread where the
 * OpenGL context is current.
 */
#pragma once

#include "host/graphics/context.h"
#include "host/graphics/garbage.h"

#include <map>

namespace host::graphics {

// Turns commands into OpenGL calls. It tracks OpenGL's state and skips every call that would change nothing.
class ImmediateContext final : public Context {
public:
    // The garbage must be the one that the resources were created with, because a destroyed
    // resource hands its handle to the garbage it holds itself. The callback is a plain function
    // pointer, so it cannot carry any state of its own.
    ImmediateContext(std::shared_ptr<Garbage> garbage, void (*onMessage)(const char*));
    ~ImmediateContext() override;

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
    // OpenGL never gives a program the name 0, so LinkProgram can return 0 for a failure.
    bool LinkShaders() override { return LinkProgram() != 0; }
    void Draw(u32 vertexCount, u32 firstVertex) override;
    void DrawIndexed(u32 indexCount, u32 firstIndex) override;
    void DrawInstanced(u32 vertexCount, u32 instanceCount) override;
    void DrawIndexedInstanced(u32 indexCount, u32 instanceCount, u32 firstIndex) override;
    void ClearColor(const TextureViewRef& view, const std::array<f32, 4>& color) override;
    void ClearDepthStencil(const TextureViewRef& view, bool clearsDepth, bool clearsStencil, f32 depth,
                           u8 stencil) override;
    void ClearState() override;
    void* Map(const BufferRef& buffer) override;
    void Unmap(const BufferRef& buffer) override;
    void Update(const BufferRef& buffer, const void* data, u32 size) override;
    MappedTexture Map(const TextureRef& texture, u32 mip, u32 layer) override;
    void Unmap(const TextureRef& texture, u32 mip, u32 layer) override;
    bool CopyTexture(const TextureRef& target, const TextureRef& source) override;
    bool CopyLayer(const TextureRef& target, u32 targetLayer, const TextureRef& source, u32 sourceLayer,
                   u32 mip) override;

    // Copies an image into the default framebuffer, flipping it because that stores its bottom row first.
    void CopyToDisplay(const TextureViewRef& view, u32 width, u32 height);
    std::vector<u8> ReadTexture(const TextureRef& texture, Format format);

    // Deletes the OpenGL objects of destroyed resources.
    void CollectGarbage();

private:
    // The ids of the colour views and the depth view.
    using Targets = std::array<u32, cMaxTargets + 1>;
    using Program = std::array<u32, 3>; // the ids of its shaders, by stage
    // A texture unit has a separate binding for each target, so the id alone would not tell which
    // binding is in use.
    struct BoundTexture {
        u32 id = 0;
        u32 target = 0;
    };

    // A new OpenGL context has depth testing and face culling turned off, but the tracked state
    // below starts with isTested true and Cull::Back. The two must agree before any call is
    // skipped, or a request for the defaults would be dropped without ever taking effect.
    void SetBaseState();
    static Targets GetIds(std::span<const TextureViewRef> colors, const TextureViewRef& depthStencil);
    u32 GetFramebuffer(std::span<const TextureViewRef> colors, const TextureViewRef& depthStencil);
    u32 LinkProgram();
    bool PrepareDraw();
    void CountIndices(u32 count);
    void BindInputs();
    void ApplyBlend();
    static void CopyLevel(Texture& target, u32 targetLayer, Texture& source, u32 sourceLayer, u32 mip,
                          u32 layers);

    std::shared_ptr<Garbage> mGarbage;
    void (*mOnMessage)(const char*);
    // The keys are ids because OpenGL may reuse a name after deletion. A new view with a reused
    // name could otherwise match the framebuffer of a destroyed one.
    std::map<Targets, u32> mFramebuffers;
    std::map<Program, u32> mPrograms;
    bool mIsSoftware = false;
    u32 mUnflushedIndices = 0;
    u32 mZeroBuffer = 0;
    // One entry fits each target that Texture::GetTarget can return: 2D, 2D array, cube and 3D.
    std::array<std::pair<u32, u32>, 4> mZeroTextures; // pairs of texture target and name
    // The core profile cannot draw without a vertex array object, even if the shader reads no
    // attributes.
    u32 mEmptyVertexArray = 0;

    // The state that the caller has requested.
    std::array<ShaderRef, 3> mShaders;
    InputLayoutRef mLayout;
    std::array<BufferRef, cMaxStreams> mVertexBuffers;
    std::array<u32, cMaxStreams> mStrides = {};
    BufferRef mIndexBuffer;
    u32 mIndexSize = 2;
    u32 mTopology = 0;
    BlendStateRef mBlend;
    DepthStencilStateRef mDepthStencil;
    RasterizerStateRef mRasterizer;
    // These flags start as true, so that the initial state is not mistaken for one that has
    // already been applied.
    bool mAreShadersChanged = true;
    bool mAreInputsChanged = true;
    bool mIsBlendChanged = true;

    // The state that OpenGL currently has.
    u32 mProgram = 0;
    // This does not cover vertex and index buffers. Their bindings belong to the vertex array
    // object, so each InputLayout records its own in mStreams and mIndexBufferId.
    u32 mVertexArray = 0;
    u32 mFramebuffer = 0;
    Targets mTargets = {}; // the targets of mFramebuffer
    std::array<BoundTexture, cMaxTextures> mTextures;
    std::array<u32, cMaxTextures> mSamplers = {};
    std::array<u32, cMaxConstantBuffers> mConstantBuffers = {};
    std::array<u32, cMaxTextures> mStructuredBuffers = {};
    Viewport mViewport;
    // These are copies, not references, so they can be compared by content: two state objects with
    // equal fields count as the same state.
    BlendState mGlBlend;
    DepthStencilState mGlDepthStencil;
    RasterizerState mGlRasterizer;
};

} // namespace host::graphics
