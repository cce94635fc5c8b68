#pragma once

// A texture and the view through which shaders sample it. The device creates it empty. It is then initialised
// from parameters, loaded from a texture file, or set up as a second view of a render target.
//
// Plain textures that were created from parameters can be mapped and rewritten. Loaded textures are
// read-only.

#include "engine/allocator/kzcontainers.h"
#include "engine/graphics/device/kzrefcounted.h"
#include "engine/utilities/kzstring.h"
#include "host/graphics/resources.h"

class KZGraphicsDeviceContext;
class KZStream;

enum class KZTextureType : u32 { Flat = 1, RenderTarget = 2, Cube = 3, Volume = 4 };

enum class KZTextureFormat : u32 {
    RGBA8 = 0, // the codes 1 and 4 mean the same format
    RGBA8_1 = 1,
    RGBA16 = 2,
    RGBA16Float = 3,
    RGBA8_4 = 4,
    Depth32Stencil8 = 5,
    Depth24Stencil8 = 6,
    Depth16 = 7,
    R32Float = 8,
    RGBA32Float = 9,
    R11G11B10Float = 10,
    R8 = 11,
    RG16 = 12,
    RG8 = 13,
    R32Uint = 14,
};

// Flags for a texture's sRGB mode. They say whether shaders read it as sRGB and whether it is rendered to as
// sRGB.
constexpr u32 cSampleSRGB = 1;
constexpr u32 cRenderSRGB = 2;

class KZTexture : public KZRefCounted {
public:
    explicit KZTexture(KZTextureType type) : mType(type) {}

    // A yellow and magenta checkerboard that replaces missing textures. It is null before
    // InitializeInvalidTexture.
    static KZTexture* sInvalidTexture;
    static void InitializeInvalidTexture();
    static void ReleaseInvalidTexture();

    // These may be called on any thread. If `data` is given, it fills the first mip level.
    bool Create2D(u32 width, u32 height, KZTextureFormat format, u32 sRGBMode, u32 mipLevels,
                  const char* name = nullptr, const void* data = nullptr);
    bool Create(u32 width, u32 height, u32 depth, KZTextureFormat format, u32 sRGBMode, u32 mipLevels,
                u32 arraySize, const void* data = nullptr);

    // Reads a texture file, which holds an optional copy of the pixels for the CPU, followed by a DDS file.
    bool Load(const KZString& name, KZStream* stream);
    bool LoadFromData(KZStream* stream);

    // Creates a texture array whose layers are the given textures. They must match in size and format.
    static KZTexture* CreateTextureArray(const KZArray<KZTexture*>& textures,
                                         KZGraphicsDeviceContext* context);

    // Creates another texture object that views the same render target.
    KZTexture* CreateView(u32 sRGBMode) const;

    // Returns a pointer to the mip level's data, or null on failure. The old contents are discarded. Any
    // output parameter may be null.
    u8* Map(KZGraphicsDeviceContext* context, u32 mipLevel = 0, u32* width = nullptr, u32* height = nullptr,
            u32* rowPitch = nullptr, u32* depthPitch = nullptr, u32 arraySlice = 0);
    void Unmap(KZGraphicsDeviceContext* context);
    void CopyTo(KZGraphicsDeviceContext* context, KZTexture* destination) const;

    // Returns false if the texture has not been created. `depth` is written only for a volume texture.
    bool GetDimensions(u32* width, u32* height, u32* depth = nullptr) const;
    u32 GetMipLevelCount() const;
    u32 GetArraySize() const { return mArraySize; }
    bool HasAlpha() const;

    KZTextureType GetType() const { return mType; }
    const KZString& GetName() const { return mName; }
    KZTextureFormat GetFormat() const { return mFormat; }
    u32 GetSRGBMode() const { return mSRGBMode; }

    // These return the file's CPU copy of the pixels, at 4 bytes each, and its two dimensions. Most textures
    // have no such copy.
    const KZArray<u8>& GetPixels() const { return mPixels; }
    u32 GetPixelDimension(u32 index) const { return mPixelDimensions[index]; }

    const host::graphics::TextureRef& GetHostTexture() const { return mResource; }
    const host::graphics::TextureViewRef& GetHostView() const { return mView; }

    static host::graphics::Format GetDeviceFormat(KZTextureFormat format);
    // Returns the format unchanged if it has no sRGB variant.
    static host::graphics::Format GetSRGBFormat(host::graphics::Format format);
    static u32 GetBytesPerPixel(KZTextureFormat format);

private:
    bool CreateInvalidTexture();
    bool CreateFromDDS(const u8* file, u64 byteCount);
    bool CreateResource(const host::graphics::TextureDescription& description, std::vector<u8> data,
                        host::graphics::Format viewFormat, u32 viewMips);

    KZString mName;
    KZTextureType mType;
    KZTextureFormat mFormat = KZTextureFormat::RGBA8;
    u32 mSRGBMode = 0;
    u32 mArraySize = 1;
    bool mIsReadOnly = true;
    bool mIsMapped = false;
    u32 mMappedLevel = 0;
    u32 mMappedSlice = 0;
    host::graphics::TextureRef mResource;
    host::graphics::TextureViewRef mView;
    KZArray<u8> mPixels;
    u32 mPixelDimensions[2] = {};
};
