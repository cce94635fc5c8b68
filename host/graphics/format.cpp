#include "host/graphics/glformat.h"

#include <epoxy/gl.h>

namespace host::graphics {

static constexpr GlFormat cFormats[] = {
    {Format::R32G32B32A32_TYPELESS, 16, false, GL_RGBA32F, GL_RGBA, GL_FLOAT},
    {Format::R32G32B32A32_FLOAT, 16, false, GL_RGBA32F, GL_RGBA, GL_FLOAT},
    {Format::R32G32B32A32_UINT, 16, false, GL_RGBA32UI, GL_RGBA_INTEGER, GL_UNSIGNED_INT},
    {Format::R32G32B32A32_SINT, 16, false, GL_RGBA32I, GL_RGBA_INTEGER, GL_INT},
    {Format::R32G32B32_FLOAT, 12, false, GL_RGB32F, GL_RGB, GL_FLOAT},
    {Format::R16G16B16A16_TYPELESS, 8, false, GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT},
    {Format::R16G16B16A16_FLOAT, 8, false, GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT},
    {Format::R16G16B16A16_UNORM, 8, false, GL_RGBA16, GL_RGBA, GL_UNSIGNED_SHORT},
    {Format::R16G16B16A16_UINT, 8, false, GL_RGBA16UI, GL_RGBA_INTEGER, GL_UNSIGNED_SHORT},
    {Format::R16G16B16A16_SNORM, 8, false, GL_RGBA16_SNORM, GL_RGBA, GL_SHORT},
    {Format::R16G16B16A16_SINT, 8, false, GL_RGBA16I, GL_RGBA_INTEGER, GL_SHORT},
    {Format::R32G32_FLOAT, 8, false, GL_RG32F, GL_RG, GL_FLOAT},
    {Format::R32G32_UINT, 8, false, GL_RG32UI, GL_RG_INTEGER, GL_UNSIGNED_INT},
    {Format::R32G32_SINT, 8, false, GL_RG32I, GL_RG_INTEGER, GL_INT},
    {Format::D32_FLOAT_S8X24_UINT, 8, false, GL_DEPTH32F_STENCIL8, GL_DEPTH_STENCIL,
     GL_FLOAT_32_UNSIGNED_INT_24_8_REV},
    {Format::R10G10B10A2_TYPELESS, 4, false, GL_RGB10_A2, GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV},
    {Format::R10G10B10A2_UNORM, 4, false, GL_RGB10_A2, GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV},
    {Format::R10G10B10A2_UINT, 4, false, GL_RGB10_A2UI, GL_RGBA_INTEGER, GL_UNSIGNED_INT_2_10_10_10_REV},
    {Format::R11G11B10_FLOAT, 4, false, GL_R11F_G11F_B10F, GL_RGB, GL_UNSIGNED_INT_10F_11F_11F_REV},
    {Format::R8G8B8A8_TYPELESS, 4, false, GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE},
    {Format::R8G8B8A8_UNORM, 4, false, GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE},
    {Format::R8G8B8A8_UNORM_SRGB, 4, false, GL_SRGB8_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE},
    {Format::R8G8B8A8_UINT, 4, false, GL_RGBA8UI, GL_RGBA_INTEGER, GL_UNSIGNED_BYTE},
    {Format::R8G8B8A8_SNORM, 4, false, GL_RGBA8_SNORM, GL_RGBA, GL_BYTE},
    {Format::R8G8B8A8_SINT, 4, false, GL_RGBA8I, GL_RGBA_INTEGER, GL_BYTE},
    {Format::R16G16_FLOAT, 4, false, GL_RG16F, GL_RG, GL_HALF_FLOAT},
    {Format::R16G16_UNORM, 4, false, GL_RG16, GL_RG, GL_UNSIGNED_SHORT},
    {Format::R16G16_UINT, 4, false, GL_RG16UI, GL_RG_INTEGER, GL_UNSIGNED_SHORT},
    {Format::R16G16_SNORM, 4, false, GL_RG16_SNORM, GL_RG, GL_SHORT},
    {Format::R16G16_SINT, 4, false, GL_RG16I, GL_RG_INTEGER, GL_SHORT},
    {Format::D32_FLOAT, 4, false, GL_DEPTH_COMPONENT32F, GL_DEPTH_COMPONENT, GL_FLOAT},
    {Format::R32_FLOAT, 4, false, GL_R32F, GL_RED, GL_FLOAT},
    {Format::R32_UINT, 4, false, GL_R32UI, GL_RED_INTEGER, GL_UNSIGNED_INT},
    {Format::R32_SINT, 4, false, GL_R32I, GL_RED_INTEGER, GL_INT},
    {Format::R24G8_TYPELESS, 4, false, GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8},
    {Format::D24_UNORM_S8_UINT, 4, false, GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8},
    {Format::R24_UNORM_X8_TYPELESS, 4, false, GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8},
    {Format::R8G8_UNORM, 2, false, GL_RG8, GL_RG, GL_UNSIGNED_BYTE},
    {Format::R8G8_UINT, 2, false, GL_RG8UI, GL_RG_INTEGER, GL_UNSIGNED_BYTE},
    {Format::R8G8_SNORM, 2, false, GL_RG8_SNORM, GL_RG, GL_BYTE},
    {Format::R8G8_SINT, 2, false, GL_RG8I, GL_RG_INTEGER, GL_BYTE},
    {Format::R16_TYPELESS, 2, false, GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT},
    {Format::R16_FLOAT, 2, false, GL_R16F, GL_RED, GL_HALF_FLOAT},
    {Format::D16_UNORM, 2, false, GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT},
    {Format::R16_UNORM, 2, false, GL_R16, GL_RED, GL_UNSIGNED_SHORT},
    {Format::R16_UINT, 2, false, GL_R16UI, GL_RED_INTEGER, GL_UNSIGNED_SHORT},
    {Format::R16_SNORM, 2, false, GL_R16_SNORM, GL_RED, GL_SHORT},
    {Format::R16_SINT, 2, false, GL_R16I, GL_RED_INTEGER, GL_SHORT},
    {Format::R8_UNORM, 1, false, GL_R8, GL_RED, GL_UNSIGNED_BYTE},
    {Format::R8_UINT, 1, false, GL_R8UI, GL_RED_INTEGER, GL_UNSIGNED_BYTE},
    {Format::R8_SNORM, 1, false, GL_R8_SNORM, GL_RED, GL_BYTE},
    {Format::R8_SINT, 1, false, GL_R8I, GL_RED_INTEGER, GL_BYTE},
    {Format::A8_UNORM, 1, false, GL_R8, GL_RED, GL_UNSIGNED_BYTE, "000r"},
    {Format::R9G9B9E5_SHAREDEXP, 4, false, GL_RGB9_E5, GL_RGB, GL_UNSIGNED_INT_5_9_9_9_REV},
    {Format::BC1_TYPELESS, 8, true, GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, 0, 0},
    {Format::BC1_UNORM, 8, true, GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, 0, 0},
    {Format::BC1_UNORM_SRGB, 8, true, GL_COMPRESSED_SRGB_ALPHA_S3TC_DXT1_EXT, 0, 0},
    {Format::BC2_TYPELESS, 16, true, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 0, 0},
    {Format::BC2_UNORM, 16, true, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 0, 0},
    {Format::BC2_UNORM_SRGB, 16, true, GL_COMPRESSED_SRGB_ALPHA_S3TC_DXT3_EXT, 0, 0},
    {Format::BC3_TYPELESS, 16, true, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 0, 0},
    {Format::BC3_UNORM, 16, true, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 0, 0},
    {Format::BC3_UNORM_SRGB, 16, true, GL_COMPRESSED_SRGB_ALPHA_S3TC_DXT5_EXT, 0, 0},
    {Format::BC4_UNORM, 8, true, GL_COMPRESSED_RED_RGTC1, 0, 0},
    {Format::BC4_SNORM, 8, true, GL_COMPRESSED_SIGNED_RED_RGTC1, 0, 0},
    {Format::BC5_UNORM, 16, true, GL_COMPRESSED_RG_RGTC2, 0, 0},
    {Format::BC5_SNORM, 16, true, GL_COMPRESSED_SIGNED_RG_RGTC2, 0, 0},
    {Format::B5G6R5_UNORM, 2, false, GL_RGB565, GL_RGB, GL_UNSIGNED_SHORT_5_6_5},
    {Format::B5G5R5A1_UNORM, 2, false, GL_RGB5_A1, GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV},
    {Format::B8G8R8A8_UNORM, 4, false, GL_RGBA8, GL_BGRA, GL_UNSIGNED_BYTE},
    {Format::B8G8R8X8_UNORM, 4, false, GL_RGBA8, GL_BGRA, GL_UNSIGNED_BYTE, "rgb1"},
    {Format::B8G8R8A8_TYPELESS, 4, false, GL_RGBA8, GL_BGRA, GL_UNSIGNED_BYTE},
    {Format::B8G8R8A8_UNORM_SRGB, 4, false, GL_SRGB8_ALPHA8, GL_BGRA, GL_UNSIGNED_BYTE},
    {Format::BC6H_UF16, 16, true, GL_COMPRESSED_RGB_BPTC_UNSIGNED_FLOAT, 0, 0},
    {Format::BC6H_SF16, 16, true, GL_COMPRESSED_RGB_BPTC_SIGNED_FLOAT, 0, 0},
    {Format::BC7_UNORM, 16, true, GL_COMPRESSED_RGBA_BPTC_UNORM, 0, 0},
    {Format::BC7_UNORM_SRGB, 16, true, GL_COMPRESSED_SRGB_ALPHA_BPTC_UNORM, 0, 0},
};

const GlFormat* FindGlFormat(Format format) {
    for (const GlFormat& entry : cFormats)
        if (entry.format == format)
            return &entry;
    return nullptr;
}

u32 GetBlockBytes(Format format) {
    const GlFormat* entry = FindGlFormat(format);
    return entry ? entry->blockBytes : 0;
}

bool IsBlockCompressed(Format format) {
    const GlFormat* entry = FindGlFormat(format);
    return entry && entry->isCompressed;
}

bool IsDepth(Format format) {
    const GlFormat* entry = FindGlFormat(format);
    return entry && (entry->layout == GL_DEPTH_STENCIL || entry->layout == GL_DEPTH_COMPONENT);
}

u64 GetSurfaceBytes(Format format, u32 width, u32 height, u32 depth) {
    const u64 columns = IsBlockCompressed(format) ? (width + u64{3}) / 4 : width;
    const u64 rows = IsBlockCompressed(format) ? (height + u64{3}) / 4 : height;
    return columns * rows * depth * GetBlockBytes(format);
}

} // namespace host::graphics
