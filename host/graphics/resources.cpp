/*
 * Splits the life of a resource into steps around its handle. Constructors make no OpenGL calls:
 * they take an id and store what creation will need. GetHandle then uses the name as its marker,
 * creating the object while the name is 0 and returning the same handle from then on. It takes no
 * lock, so it must stay on the render thread. Creating a view first creates its texture, and the
 * destructor only queues the handle.
 */
#include "host/graphics/resources.h"

#include "host/graphics/garbage.h"
#include "host/graphics/glformat.h"
#include "host/graphics/shadercode.h"

#include <epoxy/gl.h>

#include <algorithm>

namespace host::graphics {

// Members are initialised in the order of their declaration, so the id is taken before the pointer
// is moved. Declaring mGarbage ahead of mHandle would make TakeId run on a null pointer.
Resource::Resource(ObjectKind kind, std::shared_ptr<Garbage> garbage)
    : mKind(kind), mHandle{0, garbage->TakeId()}, mGarbage(std::move(garbage)) {}

// The last reference may go on a thread without an OpenGL context, so nothing is deleted here. A
// resource that was never used is added too, with the name 0.
Resource::~Resource() {
    mGarbage->Add(mKind, mHandle);
}

Buffer::Buffer(const BufferDescription& description, const void* data, std::shared_ptr<Garbage> garbage)
    : Resource(ObjectKind::Buffer, std::move(garbage)), mDescription(description) {
    // The data must hold at least description.size bytes. They are copied, so the caller may free
    // them afterwards.
    if (data)
        mData.assign(static_cast<const u8*>(data), static_cast<const u8*>(data) + description.size);
}

const Handle& Buffer::GetHandle() {
    if (mHandle.name)
        return mHandle;
    // Any part without initial data is filled with zeros.
    mData.resize(mDescription.size);
    glCreateBuffers(1, &mHandle.name);
    // This storage can never be resized or given other flags. With the flags 0, OpenGL refuses to
    // map a static buffer for writing or to update it with glNamedBufferSubData.
    glNamedBufferStorage(mHandle.name, mDescription.size, mData.data(),
                         mDescription.isStatic ? 0 : GL_DYNAMIC_STORAGE_BIT | GL_MAP_WRITE_BIT);
    mData = std::vector<u8>(); // unlike clear(), this frees the memory
    return mHandle;
}

static void ApplySwizzle(u32 name, const GlFormat& format) {
    if (!format.swizzle)
        return;
    GLint channels[4];
    for (int i = 0; i < 4; ++i) {
        const char from = format.swizzle[i];
        // Each character picks the source of one output channel, in the order red, green, blue,
        // alpha. For example, "bgr1" swaps red and blue and makes alpha 1. Anything other than 0,
        // 1, r or g selects blue.
        channels[i] = from == '0'   ? GL_ZERO
                      : from == '1' ? GL_ONE
                      : from == 'r' ? GL_RED
                      : from == 'g' ? GL_GREEN
                                    : GL_BLUE;
    }
    glTextureParameteriv(name, GL_TEXTURE_SWIZZLE_RGBA, channels);
}

Texture::Texture(const TextureDescription& description, std::vector<u8> data,
                 std::shared_ptr<Garbage> garbage)
    : Resource(ObjectKind::Texture, std::move(garbage)), mDescription(description), mData(std::move(data)) {}

u32 Texture::GetTarget() const {
    if (mDescription.kind == TextureKind::Volume)
        return GL_TEXTURE_3D;
    // The kind must be checked before the layers, because a cube has six of them and would
    // otherwise become a 2D array.
    if (mDescription.kind == TextureKind::Cube)
        return GL_TEXTURE_CUBE_MAP;
    return mDescription.layers > 1 ? GL_TEXTURE_2D_ARRAY : GL_TEXTURE_2D;
}

const Handle& Texture::GetHandle() {
    if (mHandle.name)
        return mHandle;
    const GlFormat& format = *FindGlFormat(mDescription.format);
    const GLenum target = GetTarget();
    // OpenGL needs at least one level, so a mip count of 0 must have been replaced by the real
    // count before this point.
    const auto [width, height, mips] = std::tuple(mDescription.width, mDescription.height, mDescription.mips);
    // glCreateTextures would not work here, because a texture view needs a name from glGenTextures.
    glGenTextures(1, &mHandle.name);
    // A generated name becomes a texture of this target only when it is first bound. Unbinding it
    // below leaves the active unit without a texture for this target, whatever was there before.
    glBindTexture(target, mHandle.name);
    if (target == GL_TEXTURE_3D)
        glTexStorage3D(target, mips, format.internalFormat, width, height, mDescription.depth);
    else if (target == GL_TEXTURE_2D_ARRAY)
        glTexStorage3D(target, mips, format.internalFormat, width, height, mDescription.layers);
    else
        glTexStorage2D(target, mips, format.internalFormat, width, height);
    glBindTexture(target, 0);
    ApplySwizzle(mHandle.name, format);

    // Clearing with a null pointer fills all layers with zeros. OpenGL cannot clear compressed
    // formats this way, so those go through the loop below, which uploads zeros.
    if (mData.empty() && !format.isCompressed) {
        for (u32 mip = 0; mip < mips; ++mip)
            glClearTexImage(mHandle.name, mip, format.layout, format.type, nullptr);
        return mHandle;
    }
    u64 offset = 0;
    // The data holds all mips of one layer before the next layer. With 4x4 pixels of four bytes
    // and three mips, a layer takes 64 + 16 + 4 = 84 bytes, so layer 1 starts at offset 84. Data
    // that ends early is extended with zeros.
    for (u32 layer = 0; layer < mDescription.layers; ++layer) {
        for (u32 mip = 0; mip < mips; ++mip) {
            const u64 size = mDescription.GetSurfaceBytes(mip);
            if (offset + size > mData.size())
                mData.resize(offset + size);
            Upload(layer, mip, mData.data() + offset);
            offset += size;
        }
    }
    mData = std::vector<u8>(); // unlike clear(), this frees the memory
    return mHandle;
}

// Replaces one whole mip level of one layer, or all slices of a volume at once. It uses the name
// directly, so the object must already exist. For cubes, the 3D calls take the face as their z
// offset.
void Texture::Upload(u32 layer, u32 mip, const u8* data) {
    const GlFormat& format = *FindGlFormat(mDescription.format);
    const GLsizei width = mDescription.GetWidth(mip);
    const GLsizei height = mDescription.GetHeight(mip);
    const bool isFlat = mDescription.kind == TextureKind::Flat && mDescription.layers == 1;
    const GLsizei depth = mDescription.kind == TextureKind::Volume ? mDescription.GetDepth(mip) : 1;
    // Rows are packed without padding. Under OpenGL's default alignment of 4, a row of three
    // one-byte pixels would be read as four bytes, which would skew the image.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    if (format.isCompressed) {
        const auto size = static_cast<GLsizei>(mDescription.GetSurfaceBytes(mip));
        if (isFlat)
            glCompressedTextureSubImage2D(mHandle.name, mip, 0, 0, width, height, format.internalFormat, size,
                                          data);
        else
            glCompressedTextureSubImage3D(mHandle.name, mip, 0, 0, layer, width, height, depth,
                                          format.internalFormat, size, data);
    } else if (isFlat) {
        glTextureSubImage2D(mHandle.name, mip, 0, 0, width, height, format.layout, format.type, data);
    } else {
        glTextureSubImage3D(mHandle.name, mip, 0, 0, layer, width, height, depth, format.layout, format.type,
                            data);
    }
}

// The base copies the garbage pointer before texture is moved from, and mMips reads from mTexture
// because the parameter is null by then. Asking for 10 mips of a texture with 4 gives 4.
TextureView::TextureView(std::shared_ptr<Texture> texture, Format format, u32 mips)
    : Resource(ObjectKind::Texture, texture->mGarbage),
      mTexture(std::move(texture)),
      mFormat(format),
      mMips(std::min(mips, mTexture->GetDescription().mips)) {}

const Handle& TextureView::GetHandle() {
    if (mHandle.name)
        return mHandle;
    const TextureDescription& description = mTexture->GetDescription();
    const GlFormat& format = *FindGlFormat(mFormat);
    // The texture must exist first, with storage from glTexStorage, because OpenGL makes views
    // only of immutable textures.
    const u32 textureName = mTexture->GetHandle().name;
    glGenTextures(1, &mHandle.name);
    glTextureView(mHandle.name, mTexture->GetTarget(), textureName, format.internalFormat, 0, mMips, 0,
                  description.layers);
    // A view has its own swizzle and does not inherit the one of its texture.
    ApplySwizzle(mHandle.name, format);
    return mHandle;
}

Sampler::Sampler(const SamplerDescription& description, std::shared_ptr<Garbage> garbage)
    : Resource(ObjectKind::Sampler, std::move(garbage)), mDescription(description) {}

const Handle& Sampler::GetHandle() {
    if (mHandle.name)
        return mHandle;
    // The enum values index these tables, so their order must match Address. In cMinify, the row
    // is the filter within a level and the column the one between levels: Point with a linear mip
    // filter gives [0][1], GL_NEAREST_MIPMAP_LINEAR.
    static constexpr GLint cAddresses[] = {GL_REPEAT, GL_MIRRORED_REPEAT, GL_CLAMP_TO_EDGE,
                                           GL_CLAMP_TO_BORDER, GL_MIRROR_CLAMP_TO_EDGE};
    static constexpr GLint cMinify[2][2] = {{GL_NEAREST_MIPMAP_NEAREST, GL_NEAREST_MIPMAP_LINEAR},
                                            {GL_LINEAR_MIPMAP_NEAREST, GL_LINEAR_MIPMAP_LINEAR}};
    const SamplerDescription& d = mDescription;
    glCreateSamplers(1, &mHandle.name);
    const auto set = [&](GLenum parameter, GLint value) {
        glSamplerParameteri(mHandle.name, parameter, value);
    };
    set(GL_TEXTURE_MIN_FILTER, cMinify[d.minify == Filter::Linear][d.mip == Filter::Linear]);
    set(GL_TEXTURE_MAG_FILTER, d.magnify == Filter::Linear ? GL_LINEAR : GL_NEAREST);
    set(GL_TEXTURE_WRAP_S, cAddresses[static_cast<u32>(d.u)]);
    set(GL_TEXTURE_WRAP_T, cAddresses[static_cast<u32>(d.v)]);
    set(GL_TEXTURE_WRAP_R, cAddresses[static_cast<u32>(d.w)]);
    glSamplerParameterf(mHandle.name, GL_TEXTURE_LOD_BIAS, d.mipBias);
    glSamplerParameterfv(mHandle.name, GL_TEXTURE_BORDER_COLOR, d.border.data());
    return mHandle;
}

Shader::Shader(ShaderStage stage, std::string text, std::vector<ShaderInput> inputs,
               std::shared_ptr<Garbage> garbage)
    : Resource(ObjectKind::Shader, std::move(garbage)),
      mStage(stage),
      mText(std::move(text)),
      mInputs(std::move(inputs)) {}

const Handle& Shader::GetHandle() {
    if (mHandle.name)
        return mHandle;
    static constexpr GLenum cStages[] = {GL_VERTEX_SHADER, GL_FRAGMENT_SHADER, GL_GEOMETRY_SHADER};
    mHandle.name = glCreateShader(cStages[static_cast<u32>(mStage)]);
    const char* text = mText.c_str();
    // OpenGL copies the text, so it can be freed below. Compilation errors are not checked here: a
    // shader that failed still has a name, and linking it fails.
    glShaderSource(mHandle.name, 1, &text, nullptr);
    glCompileShader(mHandle.name);
    mText = {};
    return mHandle;
}

InputLayout::InputLayout(std::vector<InputElement> elements, std::shared_ptr<Garbage> garbage)
    : Resource(ObjectKind::VertexArray, std::move(garbage)), mElements(std::move(elements)) {}

const Handle& InputLayout::GetHandle() {
    if (mHandle.name)
        return mHandle;
    glCreateVertexArrays(1, &mHandle.name);
    const u32 name = mHandle.name;
    for (const InputElement& element : mElements) {
        // The location depends only on the semantic and index, so the vertex array object is not
        // tied to one shader.
        const i32 location = GetInputLocation(element.semantic, element.index);
        if (location < 0)
            continue; // no shader can ask for it
        glEnableVertexArrayAttrib(name, location);
        // The stream serves as the binding index, so buffers can be exchanged later without
        // setting the formats again.
        glVertexArrayAttribBinding(name, location, element.stream);
        const auto count = static_cast<GLint>(element.count);
        switch (element.type) {
            case ElementType::Float:
                glVertexArrayAttribFormat(name, location, count, GL_FLOAT, GL_FALSE, element.offset);
                break;
            case ElementType::Half:
                glVertexArrayAttribFormat(name, location, count, GL_HALF_FLOAT, GL_FALSE, element.offset);
                break;
            case ElementType::UnsignedByte:
                glVertexArrayAttribIFormat(name, location, count, GL_UNSIGNED_BYTE, element.offset);
                break;
            case ElementType::NormalizedByte:
                glVertexArrayAttribFormat(name, location, count, GL_UNSIGNED_BYTE, GL_TRUE, element.offset);
                break;
            case ElementType::ColorByte:
                // GL_BGRA takes the place of the count, so element.count is ignored, and OpenGL
                // accepts it only with normalisation. The bytes 0, 0, 255, 255 give opaque red.
                glVertexArrayAttribFormat(name, location, GL_BGRA, GL_UNSIGNED_BYTE, GL_TRUE, element.offset);
                break;
            case ElementType::UnsignedInt:
                glVertexArrayAttribIFormat(name, location, count, GL_UNSIGNED_INT, element.offset);
                break;
        }
    }
    // Stream 1 advances once per instance. Stream 0 keeps the default divisor of 0 and advances
    // with every vertex.
    glVertexArrayBindingDivisor(name, 1, 1);
    return mHandle;
}

} // namespace host::graphics
