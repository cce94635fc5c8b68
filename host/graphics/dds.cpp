/*
 * Turns the bytes of a DDS file into a texture description and the pixel data that goes with it.
 * ReadDds copies out the fixed header, then takes the format from the extended header or has
 * FindFormat look it up in two tables. It fills in the description first, works out how many bytes
 * that description needs and compares this with the rest of the file. Only then does it copy the
 * pixels or pass them to one of two converters, which both produce R8G8B8A8_UNORM.
 */
#include "host/graphics/dds.h"

#include <bit>
#include <cstring>

namespace host::graphics {

namespace {

// ReadDds copies file bytes straight over this struct as a part of Header, so the order and width
// of the fields must not change. It takes 32 bytes, and Header takes 124.
struct PixelFormat {
    u32 size;
    u32 flags;
    u32 fourCC;
    u32 bits;
    u32 masks[4]; // red or luminance, green, blue, alpha
};

struct Header {
    u32 size;
    u32 flags;
    u32 height;
    u32 width;
    u32 pitch;
    u32 depth;
    u32 mips;
    u32 reserved[11];
    PixelFormat format;
    u32 caps;
    u32 caps2;
    u32 unused[3];
};

// This follows Header in files whose code is DX10. The format is filled directly from the file, so
// the values of Format must equal the numbers stored there.
struct ExtendedHeader {
    Format format;
    u32 dimension;
    u32 flags;
    u32 layers;
    u32 flags2;
};

// These bits belong to different fields. The first two are tested in the header's flags, the next
// four in the pixel format's flags, cComplex in caps and cWholeCube in caps2.
constexpr u32 cHasDepth = 0x800000;
constexpr u32 cHasMips = 0x20000;
constexpr u32 cAlphaOnly = 0x2;
constexpr u32 cFourCC = 0x4;
constexpr u32 cRGB = 0x40;
constexpr u32 cLuminance = 0x20000;
constexpr u32 cComplex = 0x8;
// ReadDds requires every one of these bits, so a cube map with missing faces does not count as a
// cube.
constexpr u32 cWholeCube = 0xFE00;
constexpr u32 cIsCube = 0x4; // a flag of the extended header

// The first character goes into the lowest byte, which matches a little-endian read of the file:
// "DXT1" becomes 0x31545844. The array length of 5 is four characters and the terminator, so text
// of another length does not compile.
constexpr u32 MakeFourCC(const char (&text)[5]) {
    return static_cast<u32>(text[0]) | static_cast<u32>(text[1]) << 8 | static_cast<u32>(text[2]) << 16 |
           static_cast<u32>(text[3]) << 24;
}

// DXT2 and DXT4 differ from DXT3 and DXT5 only in having premultiplied alpha, which Format does
// not express, so each pair shares an entry. The last entries match files that store a plain
// number in this field instead of four letters.
constexpr struct {
    u32 fourCC;
    Format format;
} cFourCCs[] = {
    {MakeFourCC("DXT1"), Format::BC1_UNORM},
    {MakeFourCC("DXT2"), Format::BC2_UNORM},
    {MakeFourCC("DXT3"), Format::BC2_UNORM},
    {MakeFourCC("DXT4"), Format::BC3_UNORM},
    {MakeFourCC("DXT5"), Format::BC3_UNORM},
    {MakeFourCC("ATI1"), Format::BC4_UNORM},
    {MakeFourCC("BC4U"), Format::BC4_UNORM},
    {MakeFourCC("BC4S"), Format::BC4_SNORM},
    {MakeFourCC("ATI2"), Format::BC5_UNORM},
    {MakeFourCC("BC5U"), Format::BC5_UNORM},
    {MakeFourCC("BC5S"), Format::BC5_SNORM},
    {MakeFourCC("RGBG"), Format::R8G8_B8G8_UNORM},
    {MakeFourCC("GRGB"), Format::G8R8_G8B8_UNORM},
    {36, Format::R16G16B16A16_UNORM},
    {110, Format::R16G16B16A16_SNORM},
    {111, Format::R16_FLOAT},
    {112, Format::R16G16_FLOAT},
    {113, Format::R16G16B16A16_FLOAT},
    {114, Format::R32_FLOAT},
    {115, Format::R32G32_FLOAT},
    {116, Format::R32G32B32A32_FLOAT},
};

// An entry applies only if the bit count and all four masks are equal. Format names start at the
// lowest bits, so B5G6R5 has its red mask at the top, 0xF800. Layouts that are not listed, such as
// 32 bits with red in 0x00FF0000, go through ConvertByMasks.
constexpr struct {
    u32 kind;
    u32 bits;
    u32 masks[4];
    Format format;
} cMasks[] = {
    {cRGB, 16, {0xF800, 0x07E0, 0x001F, 0}, Format::B5G6R5_UNORM},
    {cRGB, 16, {0x7C00, 0x03E0, 0x001F, 0x8000}, Format::B5G5R5A1_UNORM},
    {cRGB, 16, {0x7C00, 0x03E0, 0x001F, 0}, Format::B5G5R5A1_UNORM},
    {cRGB, 32, {0x000000FF, 0x0000FF00, 0x00FF0000, 0xFF000000}, Format::R8G8B8A8_UNORM},
    {cRGB, 32, {0x000000FF, 0x0000FF00, 0x00FF0000, 0}, Format::R8G8B8A8_UNORM},
    {cRGB, 32, {0x000003FF, 0x000FFC00, 0x3FF00000, 0xC0000000}, Format::R10G10B10A2_UNORM},
    {cRGB, 32, {0x0000FFFF, 0xFFFF0000, 0, 0}, Format::R16G16_UNORM},
    {cRGB, 32, {0xFFFFFFFF, 0, 0, 0}, Format::R32_FLOAT},
    {cLuminance, 8, {0x000000FF, 0, 0, 0}, Format::R8_UNORM},
    {cLuminance, 16, {0x0000FFFF, 0, 0, 0}, Format::R16_UNORM},
    {cLuminance, 16, {0x000000FF, 0, 0, 0x0000FF00}, Format::R8G8_UNORM},
};

// Returns Unknown if the pixels must be converted with their channel masks.
Format FindFormat(const PixelFormat& format) {
    // A file with a code never falls through to the masks, and ReadDds tests the same flag before
    // it converts by masks.
    if (format.flags & cFourCC) {
        for (const auto& entry : cFourCCs)
            if (entry.fourCC == format.fourCC)
                return entry.format;
        return Format::Unknown;
    }
    if (format.flags & cAlphaOnly && format.bits == 8)
        return Format::A8_UNORM;
    for (const auto& entry : cMasks)
        if (format.flags & entry.kind && entry.bits == format.bits &&
            std::memcmp(entry.masks, format.masks, sizeof format.masks) == 0)
            return entry.format;
    return Format::Unknown;
}

// Extracts one channel of a pixel and scales it to 8 bits.
u8 GetChannel(u32 pixel, u32 mask) {
    // The shifted mask is the channel's largest value, and adding half of it rounds to the nearest
    // result. With mask 0x7C00, a stored 16 gives (16 * 255 + 15) / 31 = 132. The product needs 64
    // bits because a mask may cover all 32. The mask must not be zero, or the division fails.
    const u64 most = mask >> std::countr_zero(mask);
    const u64 value = (pixel & mask) >> std::countr_zero(mask);
    return static_cast<u8>((value * 255 + most / 2) / most);
}

// The bit count must be 8, 16, 24 or 32, which ReadDds checks through hasMasks.
std::vector<u8> ConvertByMasks(std::span<const u8> source, const PixelFormat& format) {
    const u32 pixelBytes = format.bits / 8;
    std::vector<u8> target;
    target.reserve(source.size() / pixelBytes * 4);
    const bool isGray = format.flags & cLuminance;
    for (std::size_t i = 0; i + pixelBytes <= source.size(); i += pixelBytes) {
        u32 pixel = 0;
        // Only the pixel's own bytes are copied, so for a 24-bit pixel the top byte keeps the zero
        // set above.
        std::memcpy(&pixel, source.data() + i, pixelBytes);
        for (u32 channel = 0; channel < 4; ++channel) {
            // Gray pixels have one mask for brightness, which is used for red, green and blue
            // alike. A channel without a mask becomes 0, except that alpha becomes 255, which is
            // opaque.
            const u32 mask = format.masks[isGray && channel < 3 ? 0 : channel];
            target.push_back(mask ? GetChannel(pixel, mask) : channel == 3 ? 255 : 0);
        }
    }
    return target;
}

// Converts a format in which every four bytes hold two pixels that share red and blue.
std::vector<u8> ConvertPairs(std::span<const u8> source, const TextureDescription& description,
                             bool isGreenFirst) {
    std::vector<u8> target;
    std::size_t position = 0;
    for (u32 layer = 0; layer < description.layers; ++layer) {
        for (u32 mip = 0; mip < description.mips; ++mip) {
            const u32 width = description.GetWidth(mip);
            // The slices of a volume follow each other without gaps, so they can be walked as
            // additional rows.
            const u32 rows = description.GetHeight(mip) * description.GetDepth(mip);
            for (u32 row = 0; row < rows; ++row) {
                for (u32 x = 0; x < width; ++x) {
                    // Pixels 2n and 2n + 1 read the same four bytes. For x = 5 the pair starts at
                    // byte 8 of the row, and with red first the green value is its byte 3.
                    const u8* pair = source.data() + position + x / 2 * 4;
                    const u8 green = pair[(isGreenFirst ? 0 : 1) + x % 2 * 2];
                    target.insert(target.end(), {pair[isGreenFirst], green, pair[2 + isGreenFirst], 255});
                }
                // A row of odd width still ends with a whole pair, so 5 pixels take 12 bytes. The
                // size calculation in ReadDds rounds the same way, which keeps these reads inside
                // the data.
                position += (width + 1) / 2 * 4;
            }
        }
    }
    return target;
}

} // namespace

std::optional<DdsImage> ReadDds(std::span<const u8> file) {
    constexpr std::size_t cMarkBytes = 4;
    Header header;
    if (file.size() < cMarkBytes + sizeof header)
        return {};
    std::memcpy(&header, file.data() + cMarkBytes, sizeof header);
    if (header.size != sizeof header || header.format.size != sizeof header.format)
        return {};
    file = file.subspan(cMarkBytes + sizeof header);

    DdsImage image;
    TextureDescription& description = image.description;
    description.width = header.width;
    description.height = header.height;
    if (header.flags & cHasDepth && header.depth > 1) {
        description.kind = TextureKind::Volume;
        description.depth = header.depth;
    }
    // A stored count of 0 or 1 leaves the description's default in place.
    if (header.flags & cHasMips && header.mips > 1)
        description.mips = header.mips;
    bool isCube = header.caps & cComplex && (header.caps2 & cWholeCube) == cWholeCube;
    Format format;
    // This has to come before FindFormat, whose table does not contain the DX10 code. The extended
    // header also overrides the cube test made above.
    if (header.format.flags & cFourCC && header.format.fourCC == MakeFourCC("DX10")) {
        ExtendedHeader extended;
        if (file.size() < sizeof extended)
            return {};
        std::memcpy(&extended, file.data(), sizeof extended);
        file = file.subspan(sizeof extended);
        format = extended.format;
        isCube = extended.flags & cIsCube;
        description.layers = extended.layers;
    } else {
        format = FindFormat(header.format);
    }
    // Six layers replace any count from the extended header, so only the first cube of an array is
    // read.
    if (isCube) {
        description.kind = TextureKind::Cube;
        description.layers = 6;
    }

    // These limits keep the size calculations below from overflowing.
    if (description.width > cMostPixels || description.height > cMostPixels ||
        description.depth > cMostPixels || description.layers > cMostPixels ||
        description.mips > static_cast<u32>(std::bit_width(cMostPixels)))
        return {};
    // The description reports the converted format, while `format` keeps the file's own, which the
    // size calculation and ConvertPairs still need.
    const bool isPairs = format == Format::R8G8_B8G8_UNORM || format == Format::G8R8_G8B8_UNORM;
    const bool hasMasks = format == Format::Unknown && !(header.format.flags & cFourCC) &&
                          header.format.flags & (cRGB | cLuminance) && header.format.bits % 8 == 0 &&
                          header.format.bits > 0 && header.format.bits <= 32;
    description.format = isPairs || hasMasks ? Format::R8G8B8A8_UNORM : format;
    u64 size = 0;
    for (u32 mip = 0; mip < description.mips; ++mip) {
        const u64 pixels =
            u64{description.GetWidth(mip)} * description.GetHeight(mip) * description.GetDepth(mip);
        const u64 pairs =
            u64{(description.GetWidth(mip) + 1) / 2} * description.GetHeight(mip) * description.GetDepth(mip);
        size += isPairs    ? pairs * 4
                : hasMasks ? pixels * header.format.bits / 8
                           : description.GetSurfaceBytes(mip);
    }
    size *= description.layers;
    // A layer count of zero ends up here as size 0. Bytes after the last surface are allowed and
    // are cut off below.
    if (size == 0 || size > file.size())
        return {};
    file = file.first(size);
    image.data = isPairs    ? ConvertPairs(file, description, format == Format::G8R8_G8B8_UNORM)
                 : hasMasks ? ConvertByMasks(file, header.format)
                            : std::vector<u8>(file.begin(), file.end());
    return image;
}

} // namespace host::graphics
