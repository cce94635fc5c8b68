/*
 * Creates textures from raw pixels, DDS files or other textures, and gives the CPU access to them.
 * Create, CreateFromDDS, CreateTextureArray and CreateInvalidTexture all end in CreateResource,
 * which makes the host texture and the view for sampling it. CreateView instead shares an existing
 * texture's resource and view. Map and Unmap must be paired, and they pass the mapped level and
 * slice to each other through members.
 */
#include "engine/graphics/device/kztexture.h"

#include "engine/fileio/kzstream.h"
#include "engine/graphics/device/kzgraphicsdevice.h"
#include "host/graphics/dds.h"

using namespace host::graphics;

// Holds the creator's reference from InitializeInvalidTexture until ReleaseInvalidTexture.
KZTexture* KZTexture::sInvalidTexture = nullptr;

// Other formats come back unchanged, so the sRGB mode has no effect on their views.
Format KZTexture::GetSRGBFormat(Format format) {
    return format == Format::R8G8B8A8_UNORM ? Format::R8G8B8A8_UNORM_SRGB : format;
}

Format KZTexture::GetDeviceFormat(KZTextureFormat format) {
    // The table is indexed by the value of KZTextureFormat, as is the one in GetBytesPerPixel. A
    // new format needs an entry at the same position in both.
    static constexpr Format cFormats[] = {
        Format::R8G8B8A8_UNORM,     Format::R8G8B8A8_UNORM,  Format::R16G16B16A16_UNORM,
        Format::R16G16B16A16_FLOAT, Format::R8G8B8A8_UNORM,  Format::D32_FLOAT_S8X24_UINT,
        Format::R24G8_TYPELESS,     Format::R16_TYPELESS,    Format::R32_FLOAT,
        Format::R32G32B32A32_FLOAT, Format::R11G11B10_FLOAT, Format::R8_UNORM,
        Format::R16G16_UNORM,       Format::R8G8_UNORM,      Format::R32_UINT,
    };
    const u32 index = static_cast<u32>(format);
    return KZ_ASSERT(index < std::size(cFormats), "Unsupported texture format: %d!", index) ? cFormats[index]
                                                                                            : Format::Unknown;
}

u32 KZTexture::GetBytesPerPixel(KZTextureFormat format) {
    // These are the sizes in the data that is passed to Create.
    static constexpr u32 cBytes[] = {4, 4, 8, 8, 4, 4, 4, 2, 4, 16, 4, 1, 4, 2, 4};
    const u32 index = static_cast<u32>(format);
    return KZ_ASSERT(index < std::size(cBytes), "Unknown format: %d", index) ? cBytes[index] : 1;
}

bool KZTexture::Create2D(u32 width, u32 height, KZTextureFormat format, u32 sRGBMode, u32 mipLevels,
                         const char* name, const void* data) {
    // The substitute is for the messages, since a null pointer must not be printed with %s.
    const char* shownName = name ? name : "No Name Available";
    if (!KZ_ASSERT(width, "Invalid texture width! (%d) (%s)", width, shownName) ||
        !KZ_ASSERT(height, "Invalid texture height! (%d) (%s)", height, shownName))
        return false;
    mName = name;
    // A depth of 0 marks a flat texture. Create counts it as 1 when it works out the size of the
    // data.
    return Create(width, height, 0, format, sRGBMode, mipLevels, 1, data);
}

bool KZTexture::Create(u32 width, u32 height, u32 depth, KZTextureFormat format, u32 sRGBMode, u32 mipLevels,
                       u32 arraySize, const void* data) {
    mFormat = format;
    mSRGBMode = sRGBMode;
    mArraySize = arraySize;
    mIsReadOnly = false;
    if (!KZ_ASSERT(mType != KZTextureType::Cube, "Texture type (%d) not supported yet!",
                   static_cast<u32>(mType)))
        return false;

    TextureDescription description;
    description.format = GetDeviceFormat(format);
    // Depth render targets that ask for this format get 24-bit depth with 8-bit stencil instead,
    // so the host format can differ from mFormat.
    if (mType == KZTextureType::RenderTarget && format == KZTextureFormat::Depth32Stencil8)
        description.format = Format::R24G8_TYPELESS;
    description.width = width;
    description.height = height;
    description.mips = mipLevels;
    if (mType == KZTextureType::Volume) {
        description.kind = TextureKind::Volume;
        description.depth = depth;
    } else {
        description.layers = arraySize;
    }
    std::vector<u8> bytes;
    if (data) {
        const auto* begin = static_cast<const u8*>(data);
        // The caller's data must be tightly packed and at least this long. A flat 256 x 256
        // texture with 4 bytes per pixel takes 4 * 256 * 256 * 1 = 262144 bytes. The mip count and
        // array size do not enter into it.
        bytes.assign(begin,
                     begin + std::size_t{GetBytesPerPixel(format)} * width * height * std::max(depth, 1u));
    }
    // The sRGB conversion is chosen through the view's format, while the resource keeps its own.
    return CreateResource(description, std::move(bytes),
                          sRGBMode & cSampleSRGB ? GetSRGBFormat(description.format) : description.format, 1);
}

bool KZTexture::CreateResource(const TextureDescription& description, std::vector<u8> data, Format viewFormat,
                               u32 viewMips) {
    // Both are cleared first so that a failure does not leave the previous image in use.
    mResource = nullptr;
    mView = nullptr;
    Device* device = KZGraphicsDevice::GetHostDevice();
    if (!device)
        return false;
    mResource = device->CreateTexture(description, std::move(data));
    if (!KZ_ASSERT(mResource, "We failed to create a texture for %s (%d x %d, format %d)!",
                   mName.GetUtf8Ptr(), description.width, description.height,
                   static_cast<u32>(description.format)))
        return false;
    mView = device->CreateView(mResource, viewFormat, viewMips);
    KZ_ASSERT(mView, "We failed to create a resource view for %s!", mName.GetUtf8Ptr());
    // A missing view asserts but still counts as success here. CreateFromDDS checks mView itself
    // because a loaded texture needs one.
    return true;
}

bool KZTexture::Load(const KZString& name, KZStream* stream) {
    mName = name;
    // This makes Map refuse textures that come from files.
    mIsReadOnly = true;
    return KZ_ASSERT(stream, "The stream can not be null!") && LoadFromData(stream);
}

// The data starts with a flag byte. If it is 1, two 32-bit dimensions and the raw pixels at 4
// bytes each come next. The DDS file follows.
bool KZTexture::LoadFromData(KZStream* stream) {
    const u8* data = stream->GetBuffer() + stream->GetPosition();
    u64 left = stream->GetBytesLeft();
    if (!KZ_ASSERT(left > 0, "Texture file header too small."))
        return false;
    const u8 containsPixels = *data;
    // A flag of 2 or more is taken to be the first byte of a DDS file without the header, so it is
    // not skipped.
    if (KZ_ASSERT(containsPixels < 2,
                  "ContainsRawPixelData Byte has a value that is neither 0 nor 1. This probably "
                  "means it was exported without the header")) {
        ++data;
        --left;
    }
    if (containsPixels == 1) {
        if (!KZ_ASSERT(left >= sizeof mPixelDimensions, "Texture file header too small."))
            return false;
        // The dimensions follow a single byte and may be unaligned, so they are copied rather than
        // read through a pointer.
        std::memcpy(mPixelDimensions, data, sizeof mPixelDimensions);
        data += sizeof mPixelDimensions;
        left -= sizeof mPixelDimensions;
        // Both dimensions have 32 bits, so the pixel count fits into 64 bits, but the byte count might not.
        const u64 pixels = u64{mPixelDimensions[0]} * mPixelDimensions[1];
        // This tests left > pixels * 4 without a multiplication that could overflow. At least one
        // byte must remain for the DDS data: 4 pixels need 17 bytes, because 16 / 4 equals 4 with
        // no remainder, whereas 17 leaves 1.
        if (KZ_ASSERT(
                left / 4 > pixels || (left / 4 == pixels && left % 4),
                "Texture file marked as having raw pixel data, but doesn't contain the specified number of "
                "pixels")) {
            mPixels.assign(data, data + pixels * 4);
            data += pixels * 4;
            left -= pixels * 4;
        } else {
            // Zero dimensions show that no raw pixels were kept. The DDS data is then expected
            // straight after the dimensions.
            mPixelDimensions[0] = mPixelDimensions[1] = 0;
        }
    }
    return CreateFromDDS(data, left);
}

bool KZTexture::CreateFromDDS(const u8* file, u64 byteCount) {
    std::optional<DdsImage> image = ReadDds({file, byteCount});
    if (!KZ_ASSERT(image, "We failed to create a texture for %s (damaged or unknown DDS data)!",
                   mName.GetUtf8Ptr()))
        return false;
    const TextureDescription& description = image->description;
    KZ_ASSERT(
        description.kind != TextureKind::Cube || description.mips > 1,
        "Loading in a cubemap(%s) without mips, if it's an environment map, roughness may not look right",
        mName.GetUtf8Ptr());
    // Map checks slices against this count, so volumes and cubes accept only slice 0.
    mArraySize = description.kind == TextureKind::Flat ? description.layers : 1;
    // Only the pixel data is moved out of the image, so the description reference stays valid
    // during the call.
    return CreateResource(description, std::move(image->data), description.format, description.mips) && mView;
}

// The caller owns the returned reference. Null is returned only for a bad count; later failures
// return an array that may have no resource or lack some layers.
KZTexture* KZTexture::CreateTextureArray(const KZArray<KZTexture*>& textures,
                                         KZGraphicsDeviceContext* context) {
    constexpr u32 cMostTextures = 2048;
    const u32 count = static_cast<u32>(textures.size());
    if (!KZ_ASSERT(count >= 2, "We need more than one texture to create a texture array!") ||
        !KZ_ASSERT(count <= cMostTextures, "That is too many textures (%d > %d)!", count, cMostTextures))
        return nullptr;
    auto* array = new KZTexture(textures[0]->mType);
    array->mName = "TextureArray";
    array->mFormat = textures[0]->mFormat;
    array->mArraySize = count;
    const TextureRef& first = textures[0]->mResource;
    if (!KZ_ASSERT(first && first->GetDescription().kind == TextureKind::Flat,
                   "We currently only support texture arrays for 2D textures. This one is %d",
                   static_cast<u32>(textures[0]->mType)))
        return array;
    // The first texture decides the size, format and mip count for all layers.
    TextureDescription description = first->GetDescription();
    description.layers = count;
    // No initial data is passed because the copies below fill the layers. Taking the format from
    // the first texture's view keeps its sRGB choice.
    if (!array->CreateResource(description, {}, textures[0]->mView->GetFormat(), description.mips))
        return array;
    for (u32 i = 0; i < count; ++i) {
        const TextureRef& source = textures[i]->mResource;
        if (!KZ_ASSERT(source && source->GetDescription().layers == 1,
                       "We should only be copying in single textures to a texture array!"))
            continue;
        // Each mip level is a separate copy, so 3 textures with 5 mips need 15. A mismatch ends
        // the copying of this texture, and the loop goes on with the next.
        for (u32 mip = 0; mip < description.mips; ++mip)
            if (!KZ_ASSERT(context->GetHostContext().CopyLayer(array->mResource, i, source, 0, mip),
                           "Dimensions must match for all textures in a texture array!"))
                break;
    }
    return array;
}

// The result shares the memory and the sampling view of this texture, and the caller owns its
// reference. The new mode takes effect when KZRenderTargetSet::SetColorTarget creates a view for
// drawing.
KZTexture* KZTexture::CreateView(u32 sRGBMode) const {
    if (!KZ_ASSERT(mType == KZTextureType::RenderTarget, "Only supporting render targets for now"))
        return nullptr;
    KZTexture* view = gpGraphicsDevice->CreateTexture(mType);
    view->mName = mName;
    view->mIsReadOnly = mIsReadOnly;
    view->mFormat = mFormat;
    view->mSRGBMode = sRGBMode;
    view->mArraySize = mArraySize;
    view->mResource = mResource;
    view->mView = mView;
    return view;
}

// Returns null on failure, and then Unmap must not be called. The four output pointers may be
// null.
u8* KZTexture::Map(KZGraphicsDeviceContext* context, u32 mipLevel, u32* width, u32* height, u32* rowPitch,
                   u32* depthPitch, u32 arraySlice) {
    if (!KZ_ASSERT(!mIsReadOnly, "You can't map a read only texture (%s)!", mName.GetUtf8Ptr()) ||
        !KZ_ASSERT(!mIsMapped, "This buffer is already mapped!") ||
        !KZ_ASSERT(arraySlice < mArraySize, "Invalid texture index (%d of %d)!", arraySlice, mArraySize) ||
        !mResource)
        return nullptr;
    const MappedTexture mapped = context->GetHostContext().Map(mResource, mipLevel, arraySlice);
    if (!mapped.data)
        return nullptr;
    // The state is recorded only once the host has mapped the texture, so a failed attempt does
    // not block the next one.
    mIsMapped = true;
    mMappedLevel = mipLevel;
    mMappedSlice = arraySlice;
    const auto store = [](u32* out, u32 value) {
        if (out)
            *out = value;
    };
    // These are the dimensions of the top level, whichever level is mapped. A 256 x 256 texture
    // mapped at level 1 still reports 256.
    store(width, mResource->GetDescription().width);
    store(height, mResource->GetDescription().height);
    store(rowPitch, mapped.rowPitch);
    store(depthPitch, mapped.depthPitch);
    return mapped.data;
}

void KZTexture::Unmap(KZGraphicsDeviceContext* context) {
    if (!KZ_ASSERT(mIsMapped, "Why unmap a texture that isn't mapped? (%s)!", mName.GetUtf8Ptr()))
        return;
    // The remembered level and slice name the same part that Map opened.
    mIsMapped = false;
    context->GetHostContext().Unmap(mResource, mMappedLevel, mMappedSlice);
}

void KZTexture::CopyTo(KZGraphicsDeviceContext* context, KZTexture* destination) const {
    // If either texture has no resource, nothing is copied and nothing is reported. The
    // destination pointer itself must not be null.
    if (mResource && destination->mResource)
        KZ_ASSERT(context->GetHostContext().CopyTexture(destination->mResource, mResource),
                  "The textures %s and %s are not alike!", mName.GetUtf8Ptr(),
                  destination->mName.GetUtf8Ptr());
}

// The width and height pointers must be valid, whereas depth may be null.
bool KZTexture::GetDimensions(u32* width, u32* height, u32* depth) const {
    if (!mResource)
        return false;
    const TextureDescription& description = mResource->GetDescription();
    *width = description.width;
    *height = description.height;
    // For other kinds the caller's depth value is left untouched, so initialise it before the
    // call.
    if (depth && description.kind == TextureKind::Volume)
        *depth = description.depth;
    return true;
}

u32 KZTexture::GetMipLevelCount() const {
    return mResource ? mResource->GetDescription().mips : 1;
}

bool KZTexture::HasAlpha() const {
    // This goes by the host format because loading a DDS file does not set mFormat. A texture
    // without a resource becomes Unknown and reports no alpha. The pixels themselves are not
    // examined.
    switch (mResource ? mResource->GetDescription().format : Format::Unknown) {
        case Format::R32G32B32A32_TYPELESS:
        case Format::R32G32B32A32_FLOAT:
        case Format::R32G32B32A32_UINT:
        case Format::R32G32B32A32_SINT:
        case Format::R16G16B16A16_TYPELESS:
        case Format::R16G16B16A16_FLOAT:
        case Format::R16G16B16A16_UNORM:
        case Format::R16G16B16A16_UINT:
        case Format::R16G16B16A16_SNORM:
        case Format::R16G16B16A16_SINT:
        case Format::R10G10B10A2_TYPELESS:
        case Format::R10G10B10A2_UNORM:
        case Format::R10G10B10A2_UINT:
        case Format::R8G8B8A8_TYPELESS:
        case Format::R8G8B8A8_UNORM:
        case Format::R8G8B8A8_UNORM_SRGB:
        case Format::R8G8B8A8_UINT:
        case Format::R8G8B8A8_SNORM:
        case Format::R8G8B8A8_SINT:
        case Format::A8_UNORM:
        case Format::BC2_TYPELESS:
        case Format::BC2_UNORM:
        case Format::BC2_UNORM_SRGB:
        case Format::BC3_TYPELESS:
        case Format::BC3_UNORM:
        case Format::BC3_UNORM_SRGB:
        case Format::B8G8R8A8_TYPELESS:
        case Format::B8G8R8A8_UNORM_SRGB:
            return true;
        default:
            return false;
    }
}

void KZTexture::InitializeInvalidTexture() {
    // Repeated calls keep the existing texture instead of leaking it.
    if (sInvalidTexture)
        return;
    sInvalidTexture = gpGraphicsDevice->CreateTexture(KZTextureType::Flat);
    sInvalidTexture->CreateInvalidTexture();
}

void KZTexture::ReleaseInvalidTexture() {
    // The pointer becomes null, so the texture can be created again later. Anyone who holds a
    // reference keeps the old one alive.
    KZSafeRelease(sInvalidTexture);
}

bool KZTexture::CreateInvalidTexture() {
    mName = "InvalidTexture";
    constexpr u8 cYellow[4] = {0xFF, 0xFF, 0x00, 0xFF};
    constexpr u8 cMagenta[4] = {0xFF, 0x00, 0xFF, 0x00};
    TextureDescription description;
    description.width = description.height = 4;
    description.mips = 3;
    std::vector<u8> pixels;
    // The levels are appended from largest to smallest and must match the mip count above: 16 + 4
    // + 1 = 21 pixels, or 84 bytes.
    for (u32 size = 4; size > 0; size /= 2)
        for (u32 y = 0; y < size; ++y)
            for (u32 x = 0; x < size; ++x) {
                // Each level is split into quadrants, and those on the diagonal are yellow. At
                // size 4, x = 1 gives 0 and y = 2 gives 1, so that pixel is magenta. The single
                // pixel of the last level is yellow.
                const bool isYellow = (x * 2 / size == y * 2 / size);
                pixels.insert(pixels.end(), isYellow ? cYellow : cMagenta,
                              (isYellow ? cYellow : cMagenta) + 4);
            }
    return CreateResource(description, std::move(pixels), description.format, description.mips);
}
