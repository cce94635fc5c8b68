/*
 * DDS files are built in memory, loaded through the graphics device and read back pixel by pixel,
 * so a test covers the whole way from file bytes to host texture. Other tests create textures,
 * buffers and render targets directly and check what the context accepts. Where input is refused,
 * the test also looks for the text of the report.
 */
#include "tests/engine/graphics/graphicstest.h"

#include "host/graphics/dds.h"
#include "tests/files.h"
#include "tests/reports.h"

#include <cstring>

using namespace host::graphics;
using namespace testing;

namespace {

// Pixel format flags of a DDS header. Write puts one of them into word 20, where it tells whether
// the masks or the four character code describe the pixels.
constexpr u32 cRGB = 0x40;
constexpr u32 cLuminance = 0x20000;
constexpr u32 cFourCC = 4;
constexpr u32 cAlphaOnly = 2;

// The defaults describe one 32 bit pixel with red in the lowest byte, so a test names only what
// differs. Nothing here checks that pixels has the size that the header promises, which lets a
// test write files that don't add up.
struct DdsFile {
    u32 width = 1;
    u32 height = 1;
    u32 depth = 0;
    u32 mips = 0;
    bool isCube = false;
    u32 kind = cRGB;
    u32 fourCC = 0;
    u32 bits = 32;
    std::array<u32, 4> masks = {0xFF, 0xFF00, 0xFF0000, 0xFF000000};
    std::vector<u8> pixels;

    std::vector<u8> Write() const {
        // The 32 words are the 4 byte magic number and the 124 byte header. Depth and level count
        // are written even when zero, but their flags are set on the next line only when they
        // aren't.
        u32 words[32] = {0x20534444, 124, 0x1007, height, width, 0, depth, mips};
        words[2] |= (depth ? 0x800000 : 0) | (mips ? 0x20000 : 0);
        words[19] = 32;
        words[20] = kind;
        words[21] = fourCC;
        words[22] = bits;
        // Fills words 23 to 26 with the masks for red, green, blue and alpha, in that order.
        std::memcpy(words + 23, masks.data(), sizeof masks);
        words[27] = 0x1000 | (isCube ? 8 : 0);
        // 0xFE00 is the cube map bit 0x200 together with the bits of its six faces, 0x400 to
        // 0x8000.
        words[28] = isCube ? 0xFE00 : 0;
        std::vector<u8> file(sizeof words);
        std::memcpy(file.data(), words, sizeof words);
        file.insert(file.end(), pixels.begin(), pixels.end());
        return file;
    }
};

// The first letter goes into the lowest byte, so "DXT1" becomes 0x31545844 and its bytes lie in
// the file in reading order. The array of five takes four letters and the terminator; a literal of
// another length doesn't compile.
constexpr u32 MakeFourCC(const char (&text)[5]) {
    return static_cast<u32>(text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24);
}

class Textures : public GraphicsTest {
protected:
    // Returns null when the load fails, so callers test the result before they use it. The file is
    // taken by value, which keeps the buffer under the stream alive for the whole load, even when
    // a caller passes a temporary.
    static KZRef<KZTexture> Load(std::vector<u8> file, KZTextureType type = KZTextureType::Flat) {
        KZStream stream;
        stream.AttachBuffer(file.data(), file.size());
        auto texture = Adopt(gpGraphicsDevice->CreateTexture(type));
        return texture->Load("test.tga", &stream) ? texture : nullptr;
    }

    // Texture assets are stored with one byte before the file.
    static std::vector<u8> Pack(const DdsFile& file) {
        std::vector<u8> bytes = file.Write();
        // 0 says that the DDS data follows at once. With 1, raw pixels and their dimensions come
        // first.
        bytes.insert(bytes.begin(), 0);
        return bytes;
    }
};

TEST_F(Textures, EveryPixelFormatArrivesAsItsColour) {
    const u8 half[] = {0x00, 0x38}; // 0.5
    // The bytes are little endian: in "565", 0x00 and 0xF8 make 0xF800, which fills the red mask
    // and leaves green and blue at zero. In "4444", 0xF00F has blue and alpha at 15 of 15, which
    // must widen to 255.
    const struct {
        const char* name;
        DdsFile file;
        // The host format may differ from the layout in the file. "blue first", "24 bits", "4444"
        // and "pairs" arrive as R8G8B8A8_UNORM, with red and blue changing places where needed and
        // alpha 255 where the file has none.
        Format format;
        // Read gives 8 bits a channel: 0x8000 of 0xFFFF and the half float 0.5 both come to about
        // 127.5, which reads as 128. Colour channels that a format lacks read as 0 and a missing
        // alpha as 255. A8_UNORM shows its one byte in the first channel, not in the fourth.
        Pixel pixel;
    } cCases[] = {
        {"565",
         {.bits = 16, .masks = {0xF800, 0x7E0, 0x1F, 0}, .pixels = {0x00, 0xF8}},
         Format::B5G6R5_UNORM,
         {255, 0, 0, 255}},
        {"1555",
         {.bits = 16, .masks = {0x7C00, 0x3E0, 0x1F, 0x8000}, .pixels = {0x1F, 0x80}},
         Format::B5G5R5A1_UNORM,
         {0, 0, 255, 255}},
        {"8888", {.pixels = {1, 2, 3, 4}}, Format::R8G8B8A8_UNORM, {1, 2, 3, 4}},
        {"blue first",
         {.masks = {0xFF0000, 0xFF00, 0xFF, 0xFF000000}, .pixels = {10, 20, 30, 40}},
         Format::R8G8B8A8_UNORM,
         {30, 20, 10, 40}},
        {"blue first without alpha",
         {.masks = {0xFF0000, 0xFF00, 0xFF, 0}, .pixels = {10, 20, 30, 40}},
         Format::R8G8B8A8_UNORM,
         {30, 20, 10, 255}},
        {"24 bits",
         {.bits = 24, .masks = {0xFF0000, 0xFF00, 0xFF, 0}, .pixels = {10, 20, 30}},
         Format::R8G8B8A8_UNORM,
         {30, 20, 10, 255}},
        {"4444",
         {.bits = 16, .masks = {0xF00, 0xF0, 0xF, 0xF000}, .pixels = {0x0F, 0xF0}},
         Format::R8G8B8A8_UNORM,
         {0, 0, 255, 255}},
        {"1010102",
         {.masks = {0x3FF, 0xFFC00, 0x3FF00000, 0xC0000000}, .pixels = {0xFF, 0x03, 0, 0xC0}},
         Format::R10G10B10A2_UNORM,
         {255, 0, 0, 255}},
        {"R16G16",
         {.masks = {0xFFFF, 0xFFFF0000, 0, 0}, .pixels = {0, 0x80, 0xFF, 0xFF}},
         Format::R16G16_UNORM,
         {128, 255, 0, 255}},
        {"gray",
         {.kind = cLuminance, .bits = 8, .masks = {0xFF}, .pixels = {77}},
         Format::R8_UNORM,
         {77, 0, 0, 255}},
        {"gray and alpha",
         {.kind = cLuminance, .bits = 16, .masks = {0xFF, 0, 0, 0xFF00}, .pixels = {77, 88}},
         Format::R8G8_UNORM,
         {77, 88, 0, 255}},
        {"alpha",
         {.kind = cAlphaOnly, .bits = 8, .masks = {0, 0, 0, 0xFF}, .pixels = {99}},
         Format::A8_UNORM,
         {99, 0, 0, 255}},
        {"R16F",
         {.kind = cFourCC, .fourCC = 111, .pixels = {half[0], half[1]}},
         Format::R16_FLOAT,
         {128, 0, 0, 255}},
        {"pairs",
         {.width = 2, .kind = cFourCC, .fourCC = MakeFourCC("RGBG"), .pixels = {10, 20, 30, 40}},
         Format::R8G8B8A8_UNORM,
         {10, 20, 30, 255}},
        {"DXT1",
         {.width = 4,
          .height = 4,
          .kind = cFourCC,
          .fourCC = MakeFourCC("DXT1"),
          .pixels = {0, 0xF8, 0, 0, 0, 0, 0, 0}},
         Format::BC1_UNORM,
         {255, 0, 0, 255}},
        {"DXT5",
         {.width = 4,
          .height = 4,
          .kind = cFourCC,
          .fourCC = MakeFourCC("DXT5"),
          .pixels = {128, 0, 0, 0, 0, 0, 0, 0, 0xE0, 0x07, 0, 0, 0, 0, 0, 0}},
         Format::BC3_UNORM,
         {0, 255, 0, 128}},
        {"ATI2",
         {.width = 4,
          .height = 4,
          .kind = cFourCC,
          .fourCC = MakeFourCC("ATI2"),
          .pixels = {50, 0, 0, 0, 0, 0, 0, 0, 60, 0, 0, 0, 0, 0, 0, 0}},
         Format::BC5_UNORM,
         {50, 60, 0, 255}},
    };
    for (const auto& [name, file, format, pixel] : cCases) {
        const auto texture = Load(Pack(file));
        // Ends the whole test, not just this case, because the next lines dereference the texture.
        ASSERT_TRUE(texture) << name;
        EXPECT_EQ(texture->GetHostTexture()->GetDescription().format, format) << name;
        // In the block compressed cases the index bits are zero, so each pixel takes the block's
        // first end point: 0xF800, red, for "DXT1"; alpha 128 and 0x07E0, green, for "DXT5"; 50
        // and 60 for "ATI2".
        EXPECT_EQ(Read(texture->GetHostTexture(), 0, 0), pixel) << name;
    }
}

TEST_F(Textures, FilesMayCarryPixelsForTheProcessor) {
    const ExpectedAssertions expected;
    // The leading 1 announces raw pixels: two little endian dimensions, 2 and 1, then 2 * 1 * 4 =
    // 8 bytes. The DDS file follows directly behind them.
    std::vector<u8> file = {1, 2, 0, 0, 0, 1, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8};
    const std::vector<u8> dds = DdsFile{.pixels = {9, 9, 9, 9}}.Write();
    file.insert(file.end(), dds.begin(), dds.end());
    const auto texture = Load(file);
    ASSERT_TRUE(texture);
    // The DDS pixel consists of nines, so these values can only come from the raw part.
    EXPECT_THAT(texture->GetPixels(), ElementsAre(1, 2, 3, 4, 5, 6, 7, 8));
    EXPECT_EQ(texture->GetPixelDimension(0), 2u);

    // A file without that header also loads, with a warning.
    EXPECT_TRUE(Load(dds));
    // The bare file begins with 0x44, the first byte of the DDS magic number, which is neither 0
    // nor 1.
    EXPECT_THAT(TakeReports(), HasSubstr("ContainsRawPixelData Byte has a value"));
}

TEST_F(Textures, LevelsCubesAndVolumes) {
    // The levels are 4 x 2, 2 x 1 and 1 x 1, so 8 + 2 + 1 pixels of 4 bytes.
    const auto flat =
        Load(Pack({.width = 4, .height = 2, .mips = 3, .pixels = std::vector<u8>((8 + 2 + 1) * 4, 50)}));
    ASSERT_TRUE(flat);
    EXPECT_EQ(flat->GetMipLevelCount(), 3u);
    const auto volume = Load(Pack({.width = 2, .height = 2, .depth = 2, .pixels = std::vector<u8>(32, 60)}),
                             KZTextureType::Volume);
    u32 width, height, depth;
    // The texture is checked first, so GetDimensions isn't called on null. The three numbers have
    // no value until that call has set them.
    ASSERT_TRUE(volume && volume->GetDimensions(&width, &height, &depth));
    EXPECT_EQ(depth, 2u);
    // Each face has 4 + 1 pixels over its two levels, which makes 20 bytes, and there are six
    // faces.
    const auto cube = Load(
        Pack({.width = 2, .height = 2, .mips = 2, .isCube = true, .pixels = std::vector<u8>(6 * 20, 70)}),
        KZTextureType::Cube);
    ASSERT_TRUE(cube);
    EXPECT_EQ(cube->GetHostTexture()->GetDescription().kind, TextureKind::Cube);
    EXPECT_EQ(Read(cube->GetHostTexture(), 1, 1), (Pixel{70, 70, 70, 70}));

    // The list holds plain pointers, so flat has to stay alive while the array is made from it.
    // The same texture may fill several layers.
    KZArray<KZTexture*> textures = {flat, flat, flat};
    const auto array = Adopt(gpGraphicsDevice->CreateTextureArray(textures, nullptr));
    EXPECT_EQ(array->GetArraySize(), 3u);
    EXPECT_EQ(Read(array->GetHostTexture(), 3, 1), (Pixel{50, 50, 50, 50}));
}

TEST_F(Textures, EveryFormatCanBeFilledAndDrawnInto) {
    // Formats are made from plain numbers, so one added after 14 is tested only once this bound
    // grows.
    for (u32 value = 0; value <= 14; ++value) {
        const auto format = static_cast<KZTextureFormat>(value);
        const std::vector<u8> data(4 * 4 * KZTexture::GetBytesPerPixel(format));
        // The sRGB flags for sampling and for rendering are independent, which gives four
        // combinations.
        for (const u32 mode : {0u, cSampleSRGB, cRenderSRGB, cSampleSRGB | cRenderSRGB}) {
            const auto texture = Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::Flat));
            EXPECT_TRUE(texture->Create2D(4, 4, format, mode, 1, "flat", data.data())) << value;
            mContext->SetTexture(texture, 0);

            // The formats 5 to 7 hold depth, so they need the other kind of target and have no
            // colour to read back.
            const bool isDepth = value >= 5 && value <= 7;
            const auto targets = Adopt(gpGraphicsDevice->CreateRenderTargetSet());
            targets->SetSize(4, 4);
            isDepth ? targets->CreateDepthTarget(format, mode) : targets->CreateColorTarget(0, format, mode);
            mContext->SetRenderTargetSet(targets);
            mContext->Clear(cClearColor | cClearDepth, {1, 0, 0, 1}, 1, 0);
            // Red is cleared to 1, which sRGB encoding leaves at 1, so 255 is right in all four
            // modes. Pixel 3, 3 is the far corner, so the clear must have covered the target.
            // R32Uint is left out because it holds integers.
            if (!isDepth && format != KZTextureFormat::R32Uint) {
                EXPECT_EQ(Read(targets->GetColorTarget(0)->GetHostTexture(), 3, 3).r, 255) << value;
            }
        }
    }
}

TEST_F(Textures, DamageIsRefused) {
    const ExpectedAssertions expected;
    // Three levels have 16 + 4 + 1 = 21 pixels, so 84 bytes follow the leading byte and the 128 of
    // the header.
    const std::vector<u8> whole =
        Pack({.width = 4, .height = 4, .mips = 3, .pixels = std::vector<u8>(21 * 4, 1)});
    // Cuts the file at each length from 0 to one byte short of whole; none of these may load.
    for (std::size_t size = 0; size < whole.size(); ++size)
        EXPECT_FALSE(Load({whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(size)})) << size;
    // Stops before the 84 bytes of pixels, since changed pixels would still make a valid file.
    // Each of the 129 bytes in front takes four values in turn.
    for (std::size_t i = 0; i < whole.size() - 84; ++i)
        for (const u8 value : {0x00, 0x01, 0x7F, 0xFF}) {
            std::vector<u8> damaged = whole;
            damaged[i] = value;
            // A changed header can still describe a loadable texture, so neither outcome is a
            // failure. What counts is that loading and reading come to an end.
            if (const auto texture = Load(damaged))
                texture->GetHostTexture() ? Read(texture->GetHostTexture(), 0, 0) : Pixel();
        }
    // The pixels would end far beyond the end of the file.
    EXPECT_FALSE(Load({1, 255, 255, 255, 255, 255, 255, 255, 255, 0, 0}));
    EXPECT_THAT(TakeReports(), HasSubstr("doesn't contain the specified number of pixels"));
}

TEST_F(Textures, RewrittenTexturesAndBuffers) {
    const ExpectedAssertions expected;
    const auto texture = Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::Flat));
    ASSERT_TRUE(texture->Create2D(3, 2, KZTextureFormat::RGBA8, 0, 1, "video"));
    // Created without data, the texture must read as zeros.
    EXPECT_EQ(Read(texture->GetHostTexture(), 2, 1), (Pixel{0, 0, 0, 0}));
    u32 pitch = 0;
    u8* pixels = texture->Map(mContext, 0, nullptr, nullptr, &pitch);
    ASSERT_TRUE(pixels);
    // A row can take more than its 3 * 4 = 12 bytes, so offsets go by pitch. Both rows are cleared
    // before one byte is set, so the result doesn't depend on what the mapped memory held.
    std::memset(pixels, 0, pitch * 2);
    // Red of pixel 2, 1: one row down, then two pixels of 4 bytes.
    pixels[pitch + 2 * 4] = 200;
    texture->Unmap(mContext);
    EXPECT_EQ(Read(texture->GetHostTexture(), 2, 1), (Pixel{200, 0, 0, 0}));

    const auto constants = Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    constants->Initialize(KZGraphicsBufferKind::Constant, 100, 0);
    // The size of a constant buffer is rounded up to a multiple of 16: 100 becomes 7 * 16 = 112.
    EXPECT_EQ(constants->GetByteSize(), 112u);
    const u8 tooMuch[200] = {};
    constants->Fill(mContext, tooMuch, sizeof tooMuch);
    EXPECT_THAT(TakeReports(), HasSubstr("Can't fill 200 bytes into a buffer of 112!"));
}

TEST_F(Textures, TheContextRefusesWhatCannotBe) {
    const ExpectedAssertions expected;
    const auto targets = Adopt(gpGraphicsDevice->CreateRenderTargetSet());
    targets->SetSize(4, 4);
    // Only slot 2 is filled, yet the count is 3, as it runs to the highest slot in use.
    targets->CreateColorTarget(2, KZTextureFormat::RGBA8, 0);
    EXPECT_EQ(targets->GetColorTargetCount(), 3u);
    KZTexture* target = targets->GetColorTarget(2);
    // Accepted, because the target isn't bound for rendering yet. The same call after
    // SetRenderTargetSet must leave the slot empty.
    mContext->SetTexture(target, 5);
    EXPECT_EQ(mContext->GetTexture(5), target);
    mContext->SetRenderTargetSet(targets); // unbinds its textures
    EXPECT_EQ(mContext->GetTexture(5), nullptr);
    mContext->SetTexture(target, 5);
    EXPECT_EQ(mContext->GetTexture(5), nullptr);
    mContext->SetTexture(Adopt(target->CreateView(cSampleSRGB)), 5); // it shares the memory
    EXPECT_EQ(mContext->GetTexture(5), nullptr);
    // Two slots exist, 0 and 1, so 2 is the first index that is refused.
    mContext->SetVertexBuffer(nullptr, 2);
    EXPECT_THAT(
        TakeReports(),
        AllOf(HasSubstr("Tried to set a texture (RenderTarget2) to 5 that is bound as render target 2"),
              HasSubstr("Invalid vertex buffer index (2 of 2)")));
}

TEST_F(Textures, ScreenshotsAreFiles) {
    const TemporaryFolder folder;
    mContext->Clear(cClearColor, {1, 0, 0, 0}, 1, 0);
    gpGraphicsDevice->TakeScreenshot((folder / "screenshot_").c_str());
    // The same prefix again: the number at the end of the name keeps the second picture from
    // replacing the first.
    gpGraphicsDevice->TakeScreenshot((folder / "screenshot_").c_str());
    const auto texture = Load(Pack({.pixels = {1, 2, 3, 4}}));
    gpGraphicsDevice->SaveTextureToFile(texture, (folder / "tile").c_str());
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder.GetPath()))
        names.push_back(entry.path().filename());
    // If midnight passes between the two, the second begins a new count.
    const auto isScreenshot = MatchesRegex("screenshot_.*_111043_000[12]\\.jpg");
    // A directory is listed in no fixed order, so the names are matched in any. The callers gave
    // no extension; screenshots get .jpg and a saved texture .png.
    EXPECT_THAT(names, UnorderedElementsAre(isScreenshot, isScreenshot, "tile.png"));
}

} // namespace
