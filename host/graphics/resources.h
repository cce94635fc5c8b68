#pragma once

// The resources that a graphics device creates: buffers, textures and their views, shaders, input layouts and
// state objects. They are reference-counted and may be created and released on any thread. Each keeps its
// description and initial contents. The render thread creates its OpenGL object on first use, and deletes it
// after the last reference is gone.

#include "host/graphics/format.h"

#include <array>
#include <memory>
#include <string>
#include <vector>

namespace host::graphics {

class Garbage;

enum class ObjectKind { Buffer, Texture, Sampler, Shader, VertexArray };

// Identifies an OpenGL object. The name is 0 until the render thread has created it. The id is never reused,
// so contexts use it to track what is bound.
struct Handle {
    u32 name = 0;
    u32 id = 0;
};

// Owns an OpenGL object.
class Resource {
public:
    Resource(const Resource&) = delete;
    Resource& operator=(const Resource&) = delete;

protected:
    Resource(ObjectKind kind, std::shared_ptr<Garbage> garbage);
    ~Resource();

    const ObjectKind mKind;
    Handle mHandle;
    std::shared_ptr<Garbage> mGarbage;
};

enum class BufferKind { Vertex, Index, Constant, Structured };

struct BufferDescription {
    BufferKind kind = BufferKind::Vertex;
    u32 size = 0;
    bool isStatic = false; // never written after creation
};

class Buffer : public Resource {
public:
    Buffer(const BufferDescription& description, const void* data, std::shared_ptr<Garbage> garbage);

    const BufferDescription& GetDescription() const { return mDescription; }

private:
    friend class ImmediateContext;
    const Handle& GetHandle();

    BufferDescription mDescription;
    std::vector<u8> mData; // the initial contents, kept until they are uploaded
};

enum class TextureKind { Flat, Cube, Volume };

struct TextureDescription {
    TextureKind kind = TextureKind::Flat;
    Format format = Format::R8G8B8A8_UNORM;
    u32 width = 1;
    u32 height = 1;
    u32 depth = 1;  // only for volume textures
    u32 mips = 1;   // 0 means the full mip chain
    u32 layers = 1; // six for a cube

    bool operator==(const TextureDescription&) const = default;
    u32 GetWidth(u32 mip) const { return width >> mip ? width >> mip : 1; }
    u32 GetHeight(u32 mip) const { return height >> mip ? height >> mip : 1; }
    u32 GetDepth(u32 mip) const { return depth >> mip ? depth >> mip : 1; }
    u64 GetRowBytes(u32 mip) const { return graphics::GetSurfaceBytes(format, GetWidth(mip), 1, 1); }
    u64 GetSliceBytes(u32 mip) const {
        return graphics::GetSurfaceBytes(format, GetWidth(mip), GetHeight(mip), 1);
    }
    u64 GetSurfaceBytes(u32 mip) const { return GetSliceBytes(mip) * GetDepth(mip); }
};

class Texture : public Resource {
public:
    Texture(const TextureDescription& description, std::vector<u8> data, std::shared_ptr<Garbage> garbage);

    const TextureDescription& GetDescription() const { return mDescription; }

private:
    friend class ImmediateContext;
    friend class TextureView;
    const Handle& GetHandle();
    u32 GetTarget() const;
    void Upload(u32 layer, u32 mip, const u8* data);

    TextureDescription mDescription;
    std::vector<u8> mData;   // the initial contents, kept until they are uploaded
    std::vector<u8> mMapped; // the memory that Map returns
};

// A view through which a texture is read or drawn into. It sets the format and the number of visible mip
// levels.
class TextureView : public Resource {
public:
    TextureView(std::shared_ptr<Texture> texture, Format format, u32 mips);

    const std::shared_ptr<Texture>& GetTexture() const { return mTexture; }
    Format GetFormat() const { return mFormat; }

private:
    friend class ImmediateContext;
    const Handle& GetHandle();

    std::shared_ptr<Texture> mTexture;
    Format mFormat;
    u32 mMips;
};

enum class Filter { Point, Linear };
enum class Address { Wrap, Mirror, Clamp, Border, MirrorOnce };

struct SamplerDescription {
    Filter minify = Filter::Linear;
    Filter magnify = Filter::Linear;
    Filter mip = Filter::Linear;
    Address u = Address::Clamp;
    Address v = Address::Clamp;
    Address w = Address::Clamp;
    f32 mipBias = 0;
    std::array<f32, 4> border = {1, 1, 1, 1};
};

class Sampler : public Resource {
public:
    Sampler(const SamplerDescription& description, std::shared_ptr<Garbage> garbage);

    const SamplerDescription& GetDescription() const { return mDescription; }

private:
    friend class ImmediateContext;
    const Handle& GetHandle();

    SamplerDescription mDescription;
};

enum class Blend {
    Zero,
    One,
    SourceAlpha,
    InverseSourceAlpha,
    TargetAlpha,
    InverseTargetAlpha,
    SourceColor,
    InverseSourceColor,
    TargetColor,
    InverseTargetColor,
};
enum class BlendOperation { Add, Subtract, ReverseSubtract, Min, Max };
enum class Comparison { Always, Never, Equal, Greater, GreaterEqual, Less, LessEqual };
enum class Cull { None, Front, Back };

struct TargetBlend {
    bool isEnabled = false;
    Blend source = Blend::One;
    Blend target = Blend::Zero;
    BlendOperation operation = BlendOperation::Add;
    Blend sourceAlpha = Blend::One;
    Blend targetAlpha = Blend::Zero;
    BlendOperation operationAlpha = BlendOperation::Add;
    u8 writeMask = 15; // one bit each for red, green, blue and alpha

    bool operator==(const TargetBlend&) const = default;
};

constexpr u32 cMaxTargets = 4;

struct BlendState {
    std::array<TargetBlend, cMaxTargets> targets;

    bool operator==(const BlendState&) const = default;
};

struct DepthStencilState {
    bool isTested = true;
    bool isWritten = true;
    Comparison comparison = Comparison::Less;

    bool operator==(const DepthStencilState&) const = default;
};

// Clockwise triangles are front-facing.
struct RasterizerState {
    bool isWireframe = false;
    Cull cull = Cull::Back;
    bool clampsDepth = false; // draws what lies before or behind the range of depths, instead of clipping it

    bool operator==(const RasterizerState&) const = default;
};

enum class ShaderStage : u8 { Vertex, Pixel, Geometry };

// One value that a vertex shader takes from the vertex buffers.
struct ShaderInput {
    std::string semantic;
    u32 index = 0;
};

class Shader : public Resource {
public:
    Shader(ShaderStage stage, std::string text, std::vector<ShaderInput> inputs,
           std::shared_ptr<Garbage> garbage);

    ShaderStage GetStage() const { return mStage; }
    const std::vector<ShaderInput>& GetInputs() const { return mInputs; }

private:
    friend class ImmediateContext;
    const Handle& GetHandle();

    ShaderStage mStage;
    std::string mText;
    std::vector<ShaderInput> mInputs;
};

enum class ElementType { Float, Half, UnsignedByte, NormalizedByte, ColorByte, UnsignedInt };

constexpr u32 cMaxStreams = 2;

struct InputElement {
    std::string semantic;
    u32 index = 0;
    u32 stream = 0; // 0 advances with every vertex, 1 with every instance
    u32 offset = 0;
    ElementType type = ElementType::Float;
    u32 count = 4;
};

class InputLayout : public Resource {
public:
    InputLayout(std::vector<InputElement> elements, std::shared_ptr<Garbage> garbage);

private:
    friend class ImmediateContext;
    struct Stream {
        u32 bufferId = ~0u;
        u32 stride = 0;

        bool operator==(const Stream&) const = default;
    };
    const Handle& GetHandle();

    std::vector<InputElement> mElements;
    // The buffers that are bound to the vertex array object.
    std::array<Stream, cMaxStreams> mStreams;
    u32 mIndexBufferId = 0;
};

using BufferRef = std::shared_ptr<Buffer>;
using TextureRef = std::shared_ptr<Texture>;
using TextureViewRef = std::shared_ptr<TextureView>;
using SamplerRef = std::shared_ptr<Sampler>;
using BlendStateRef = std::shared_ptr<const BlendState>;
using DepthStencilStateRef = std::shared_ptr<const DepthStencilState>;
using RasterizerStateRef = std::shared_ptr<const RasterizerState>;
using ShaderRef = std::shared_ptr<Shader>;
using InputLayoutRef = std::shared_ptr<InputLayout>;

} // namespace host::graphics
