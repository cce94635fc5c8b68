// Tests the errors of the effect compiler, and how the engine reads valid, foreign and damaged effect files.

#include "tests/engine/graphics/graphicstest.h"
#include "tests/files.h"
#include "tests/reports.h"
#include "tools/effectcompiler/effectcompiler.h"

#include <cstring>
#include <thread>

using namespace testing;

namespace {

constexpr char cPlain[] = R"(/* effect
{
    "samplers": { "gPicture": { "filter": "Point", "mag": "Linear", "u": "Mirror", "mipBias": 0.5 } },
    "techniques": [
        { "name": "Plain", "variants": ["FOG", { "STEPS": [1, 2] }], "vertex": "VS", "pixel": "PS", "layout": "PosUV" }
    ]
}
*/
Texture2D gPicture : register(t0);
SamplerState gSampler : register(s0);
cbuffer TransformGlobals : register(b1) { float4 gTint; };
struct V { float4 position : SV_Position; float2 uv : TEXCOORD0; };
V VS(float3 position : POSITION, float2 uv : TEXCOORD0) { V v; v.position = float4(position, 1); v.uv = uv; return v; }
float4 PS(V v) : SV_Target0 { return gPicture.Sample(gSampler, v.uv) * gTint; }
)";

// Replaces the first occurrence of `from`, which must exist.
std::string Exchange(std::string text, const std::string& from, const std::string& to) {
    // EXPECT_NE does not stop the function, but it names the missing text before replace throws
    // for a position of npos.
    const std::size_t position = text.find(from);
    EXPECT_NE(position, std::string::npos) << from;
    return text.replace(position, from.size(), to);
}

// The fixed file name matters: error messages begin with "plain.fx", and the effect gets the name
// "plain" from it.
CompiledEffect Compile(const std::string& text) {
    const TemporaryFolder folder;
    WriteFile(folder / "plain.fx", text);
    return CompileEffect(folder / "plain.fx");
}

TEST(EffectCompiler, NamesFileAndLineOfAMistake) {
    const struct {
        const char* from;
        const char* to;
        const char* error;
    } cCases[] = {
        {"/* effect", "/*", "plain.fx:1: there is no comment"},
        {"\"vertex\": \"VS\",", "\"vertex\": \"VS\"", "plain.fx:5: Missing ','"},
        {"\"Mirror\"", "\"Round\"", "plain.fx:3: this must be one of Wrap, Mirror"},
        {"\"PosUV\"", "\"PosVU\"", "plain.fx:5: there is no vertex layout \"PosVU\""},
        {"\"PosUV\"", "\"PosUV\", \"states\": {\"Cul\": \"None\"}", "plain.fx:5: \"Cul\" is no render state"},
        {"\"pixel\": \"PS\"", "\"pixel\": \"PX\"", "plain.fx:5: there is no function PX"},
        {"{ \"gPicture\"", "{ \"gImage\"", "plain.fx:3: no shader uses the texture gImage"},
        {"[\"FOG\", { \"STEPS\": [1, 2] }]", "\"FOG\"", "plain.fx:5: variants must be a list"},
        {"\"techniques\": [", "\"defaults\": [1], \"techniques\": [",
         "plain.fx:4: defaults must be an object"},
        {"* gTint", "* gTnit", "plain.fx:14: 'gTnit' : unknown variable"},
        {"Texture2D", "#include \"none.hlsl\"\nTexture2D", "plain.fx:9: cannot read"},
        {"register(s0)", "register(s1)", "must be in the same slot"},
        {" : register(b1)", "", "has no register"},
        {"{ float4 gTint; }", "{ float a; float2 gPair; float4 gTint; }", "gPair begins at byte 4"},
        {"gTint;", "gTint = 1;", "plain.fx:11: constants have their defaults in the effect's description"},
        {"V v) : SV_Target0 {", "V v, float2 second : TEXCOORD0) : SV_Target0 { v.uv += second;",
         "two values have the semantic TEXCOORD0"},
        // A driver would report these only at the first draw, or not at all.
        {"PS(V v)", "PS(V v, float4 c : COLOR0)", "plain.fx:5: PS takes COLOR0, which VS does not give"},
        {"PS(V v) : SV_Target0 { return gPicture.Sample(gSampler, v.uv)",
         "PS(float4 uv : TEXCOORD0) : SV_Target0 { return gPicture.Sample(gSampler, uv.xy)",
         "PS takes TEXCOORD0 as float4, and VS gives float2"},
        {"\"PosUV\"", "\"Pos\"", "VS takes TEXCOORD0, which the layout Pos does not give"},
        {"float2 uv : TEXCOORD0)", "int2 uv : TEXCOORD0)", "VS takes TEXCOORD0 as int2"},
        {"SV_Position", "POSITION", "nothing gives SV_Position"},
        {"gPicture.Sample(gSampler, v.uv)", "tex2D(gSampler, v.uv)", "PS: not supported: 'gSampler'"},
        {"float4 PS(V v) : SV_Target0 { return",
         "Texture2D gTwin : register(t0);\nfloat4 PS(V v) : SV_Target0 { return gTwin.Sample(gSampler, v.uv) "
         "*",
         "are in the same slot"},
        // Some versions of the HLSL front end crash on this, and others report it.
        {"Texture2D", "struct S { float x; }; float S;\nTexture2D", "plain.fx"},
    };
    for (const auto& [from, to, error] : cCases) {
        const CompiledEffect effect = Compile(Exchange(cPlain, from, to));
        // Further errors may stand beside the expected one, since a mistake can have consequences.
        // Whatever the errors are, no file may come out.
        EXPECT_THAT(effect.errors, Contains(HasSubstr(error))) << to;
        EXPECT_THAT(effect.file, IsEmpty()) << to;
    }
}

// Gives each test its own copy of one compiled cPlain, which it may damage or rewrite.
class Effects : public GraphicsTest {
protected:
    void SetUp() override {
        GraphicsTest::SetUp();
        // Being static, it is compiled by the first test that gets here and reused by later ones
        // in the same process.
        static const std::vector<u8> cFile = Compile(cPlain).file;
        mFile = cFile;
        ASSERT_FALSE(mFile.empty());
    }

    std::vector<u8> mFile;
};

TEST_F(Effects, ReadWhatWasCompiled) {
    const auto effect = LoadEffect(mFile);
    EXPECT_EQ(effect->GetName(), "plain");
    // Two values of FOG times two of STEPS.
    EXPECT_EQ(effect->GetTechniqueCount(), 4u);
    // The values follow the order of the variants list and become part of the name: {false, 2} is
    // "Plain_false_2".
    EXPECT_EQ(effect->FindTechniqueVariant("Plain", {false, 2}),
              effect->FindTechnique("Plain_false_2", true));
    // STEPS has no value 3, and a mere beginning of a technique's name must not match either.
    EXPECT_EQ(effect->FindTechniqueVariant("Plain", {true, 3}), -1);
    EXPECT_EQ(effect->FindTechniqueVariant("Pla", {true, 1}), -1);

    const auto sampler = effect->GetTextureParameter(mContext, effect->FindShaderParameter("gPicture"));
    const host::graphics::SamplerDescription description = sampler->GetSamplerDescription();
    EXPECT_EQ(description.minify, host::graphics::Filter::Point);
    // "filter" sets every filter to Point, and "mag" then overrides the one for magnification.
    EXPECT_EQ(description.magnify, host::graphics::Filter::Linear);
    EXPECT_EQ(description.u, host::graphics::Address::Mirror);
    // The description sets no "v", so this is the default.
    EXPECT_EQ(description.v, host::graphics::Address::Wrap);
    EXPECT_EQ(description.mipBias, 0.5f);
}

TEST_F(Effects, ShareConstantBuffersByNameAndSlot) {
    const auto first = LoadEffect(mFile);
    const auto second = LoadEffect(mFile);
    // The index is also used with the second and the brighter effect. That works because their
    // parameters are the same; the wider effect has one more constant and looks up its own.
    const u32 tint = first->FindShaderParameter("gTint");
    KZEffectConstantBuffer* const buffer = first->GetConstantBuffer(mContext, tint);
    EXPECT_EQ(second->GetConstantBuffer(mContext, tint), buffer);
    u32 index = 0;
    const auto shared = Adopt(KZEffect::FindUniformBuffer("TransformGlobals", &index, true));
    // The context has to use the very same object, or values set through an effect would not reach
    // what is drawn.
    EXPECT_EQ(mContext->GetConstantBufferCopy(index, shared), buffer);

    // A new layout also changes the copies that the contexts have.
    const auto wider =
        LoadEffect(Compile(Exchange(cPlain, "{ float4 gTint; }", "{ float4 gFirst; float4 gTint; }")).file);
    // Two float4 of 16 bytes each.
    EXPECT_EQ(wider->GetConstantBuffer(mContext, wider->FindShaderParameter("gTint"))->GetSize(), 32u);
    // New defaults do too, for example when somebody edits the effect while the game is running.
    const auto brighter = LoadEffect(
        Compile(Exchange(cPlain, "\"techniques\"", "\"defaults\": {\"gTint\": 2}, \"techniques\"")).file);
    f32 value = 0;
    // In this layout gTint is at the start of the buffer, so the first four bytes are its x.
    std::memcpy(&value, brighter->GetConstantBuffer(mContext, tint)->GetValues(), sizeof value);
    EXPECT_EQ(value, 2.0f);
}

// Replaces every occurrence of the word by another of the same length.
std::vector<u8> ReplaceAll(std::vector<u8> file, std::string_view word, std::string_view with) {
    // The search goes on behind each replacement. Equal lengths keep the sizes and positions
    // stored in the file right.
    for (auto found = file.begin();; found += std::ssize(with)) {
        found = std::search(found, file.end(), word.begin(), word.end());
        if (found == file.end())
            return file;
        std::ranges::copy(with, found);
    }
}

TEST_F(Effects, CompileShadersFromTextWhenTheirCodeIsRefused) {
    const ExpectedAssertions expected;
    // Overwriting this word makes the compiled code unusable, so that reading has to fall back on
    // the shader text that the file also holds. The report checked below proves that it did.
    mFile = ReplaceAll(mFile, "GLSHADE", "FOREIGN");
    const auto effect = LoadEffect(mFile);
    // A white texel leaves gTint as the result of the multiplication.
    const u8 white[] = {255, 255, 255, 255};
    const auto texture = Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::Flat));
    texture->Create2D(1, 1, KZTextureFormat::RGBA8, 0, 1, "white", white);
    KZShaderParameterBundle bundle;
    bundle.GetOrAddParameter<KZShaderParameterTexture>(effect, "gPicture")->SetTexture(texture);
    bundle.GetOrAddParameter<KZShaderParameterColor>(effect, "gTint")->mValue = {0.5f, 1, 0, 1};
    Begin();
    bundle.Apply(mContext, effect);
    // One triangle that reaches beyond the target covers it completely. The texture coordinates
    // are left at zero, which is enough for a single texel.
    Draw(effect, "Plain_true_1", std::vector<std::array<f32, 5>>{{-1, -1}, {-1, 3}, {3, -1}});
    // 0.5 to the power 2.2 is about 0.218, which is 55 of 255; 0 and 1 stay as they are.
    EXPECT_EQ(Read(32, 32), (Pixel{55, 255, 0, 255})); // colours are converted to linear space
    EXPECT_THAT(TakeReports(), HasSubstr("Compiled PS from text"));

    const std::vector<u8> broken = ReplaceAll(mFile, "* gTint", "* gTnit");
    KZStream stream;
    stream.AttachBuffer(broken.data(), broken.size());
    EXPECT_FALSE(Adopt(gpGraphicsDevice->CreateEffect())->Read("broken", &stream));
    EXPECT_THAT(TakeReports(), HasSubstr("Failed to compile VS: plain.fx:14: 'gTnit' : unknown variable"));
}

// A truncated or damaged file must give false or a usable effect, and never a crash.
TEST_F(Effects, SurviveDamage) {
    const ExpectedAssertions expected;
    const std::vector<u8> whole = mFile;
    // Every cut is shorter than the whole file, so each must be refused. The odd step lets the
    // cuts fall on odd and even positions without trying each size.
    for (std::size_t size = 0; size < whole.size(); size += 97) {
        KZStream stream;
        stream.AttachBuffer(whole.data(), size);
        EXPECT_FALSE(Adopt(gpGraphicsDevice->CreateEffect())->Read("cut", &stream)) << size;
    }
    // Damage only what follows the shaders, because their code has a checksum.
    const std::string_view text(reinterpret_cast<const char*>(whole.data()), whole.size());
    u32 turn = 0;
    // The name is preceded by its length in 4 bytes and the number of techniques in 2, hence the
    // 6. SwappedAndOlderFilesReadAlike writes the same order.
    for (std::size_t i = text.rfind("Plain_false_1") - 6; i < whole.size(); ++i) {
        // These turn a byte of a count, length or index into zero, a large value or all ones.
        for (const u8 value : {0x00, 0x7F, 0xFF}) {
            std::vector<u8> damaged = whole;
            damaged[i] = value;
            KZStream stream;
            stream.AttachBuffer(damaged.data(), damaged.size());
            const auto effect = Adopt(gpGraphicsDevice->CreateEffect());
            // The result is ignored, because damage may go unnoticed, for example inside a name.
            effect->Read("damaged", &stream);
            // Drawing is tried for one in 16 files to save time. The counter comes first in the
            // condition, so it also advances for files that gave no technique.
            if (++turn % 16 || !effect->GetTechniqueCount() || !effect->GetTechnique(0))
                continue;
            Begin();
            Draw(effect, effect->GetTechnique(0)->GetName().GetUtf8Ptr(),
                 std::vector<std::array<f32, 5>>{{-1, -1}, {-1, 3}, {3, -1}});
        }
    }
    // What the damaged files reported does not matter, so it is taken and dropped.
    TakeReports();
}

// Assets are loaded while the game draws.
TEST_F(Effects, AreMadeOnAnyThread) {
    const auto effect = LoadEffect(mFile);
    // Declared after the effect, so at the end of the test the threads are joined before the
    // effect goes.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int turn = 0; turn < 50; ++turn) {
                // Effects with equal constant buffers share them, so these threads look up the
                // same buffers that the main thread is drawing with.
                const auto other = LoadEffect(mFile);
                const u8 white[] = {255, 255, 255, 255};
                const auto texture = Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::Flat));
                EXPECT_TRUE(texture->Create2D(1, 1, KZTextureFormat::RGBA8, 0, 1, "white", white));
            }
        });
    // The drawing stays on the main thread and overlaps with the loading.
    for (int frame = 0; frame < 50; ++frame) {
        Begin();
        Draw(effect, "Plain_true_1", std::vector<std::array<f32, 5>>{{-1, -1}, {-1, 3}, {3, -1}});
        gpGraphicsDevice->Present();
    }
}

TEST_F(Effects, SwappedAndOlderFilesReadAlike) {
    // The smallest file has a technique with one pass but no shaders, and one constant of each kind.
    const auto write = [](u16 version, bool swap) {
        std::vector<u8> file;
        // Each number is reversed by its own size, as a machine of the other byte order would have
        // written it. Text is appended without going through here and stays as it is, except for
        // its length.
        const auto number = [&]<class T>(T value) {
            u8 bytes[sizeof value];
            std::memcpy(bytes, &value, sizeof value);
            if (swap)
                std::reverse(bytes, bytes + sizeof value);
            file.insert(file.end(), bytes, bytes + sizeof value);
        };
        // A string is its length in 4 bytes and then its characters, without a final zero.
        const auto string = [&](std::string_view value) {
            number(static_cast<u32>(value.size()));
            file.insert(file.end(), value.begin(), value.end());
        };
        number(version);
        string("tiny");
        // Three tables without entries, each just a count of zero.
        for (int table = 0; table < 3; ++table)
            number(u16{0});
        number(u16{1});
        string("Only");
        // Version 10 has one string more for each technique than version 9. A reader that ignored
        // the version would take the following numbers for text.
        if (version >= 10)
            string("");
        number(u16{1});
        string("");
        // 0xFFFF in place of an index says that the pass has no shader for this stage.
        for (int stage = 0; stage < 3; ++stage)
            number(u16{0xFFFF});
        string("Pos");
        number(u16{1});
        number(u8{37});
        number(u8{0});
        number(u16{0});
        number(u16{1});
        string("TinyConstants");
        number(u16{4});
        number(u16{2});
        string("gSwitches");
        // The size and the offset come first: two bools of 4 bytes each at byte 0. For gNumber
        // below it is 4 bytes at byte 16.
        for (const int word : {8, 0, 0})
            number(static_cast<u16>(word));
        number(u8{0});
        // The default values of two bools are swapped as one number.
        number(u16{0x0100});
        string("gNumber");
        for (const int word : {4, 16, 0})
            number(static_cast<u16>(word));
        number(u8{1});
        number(1.5f);
        return file;
    };
    for (const auto& [version, swap] : {std::pair<u16, bool>{9, false}, {10, false}, {10, true}}) {
        const auto effect = LoadEffect(write(version, swap));
        EXPECT_EQ(effect->GetVersion(), version);
        EXPECT_EQ(effect->FindTechnique("Only", true), 0);
        KZEffectConstantBuffer* buffer =
            effect->GetConstantBuffer(mContext, effect->FindShaderParameter("gNumber"));
        // gNumber ends the buffer: 16 + 4 bytes.
        ASSERT_EQ(buffer->GetSize(), 20u);
        // The words at index 2 and 3 are the gap between the two constants. The float is compared
        // by its bits.
        const u32 expected[] = {0, 1, 0, 0, std::bit_cast<u32>(1.5f)};
        EXPECT_EQ(std::memcmp(buffer->GetValues(), expected, sizeof expected), 0);
        // Otherwise the next turn would find this turn's TinyConstants by name, and a mistake in
        // reading could stay hidden. The context has copies of the buffers too, so it is replaced
        // as well.
        KZEffect::ShutdownRegistries();
        mContext = Adopt(gpGraphicsDevice->CreateDeviceContext(true));
    }
}

// Whoever holds a pointer to a bundle's parameter must be able to keep it when another bundle is
// assigned over that one.
TEST_F(Effects, BundlesKeepTheirObjectsWhenCopiedOver) {
    const auto effect = LoadEffect(mFile);
    KZShaderParameterBundle source, copy;
    auto* tint = source.GetOrAddParameter<KZShaderParameterVector4>(effect, "gTint");
    auto* picture = source.GetOrAddParameter<KZShaderParameterTexture>(effect, "gPicture");
    // Asking again for the same name gives the same object, and an unknown name gives null and
    // adds nothing. So the count stays at 2.
    EXPECT_EQ(source.GetOrAddParameter<KZShaderParameterVector4>(effect, "gTint"), tint);
    EXPECT_EQ(source.GetOrAddParameter<KZShaderParameterFloat>(effect, "gNothing"), nullptr);
    EXPECT_EQ(source.GetParameterCount(), 2u);

    // A safe pointer does not keep the texture alive, but becomes null with it, which makes the
    // lifetime visible below.
    const KZSafePtr<KZTexture> texture = gpGraphicsDevice->CreateTexture(KZTextureType::Flat);
    picture->SetTexture(texture);
    // This gives up the creator's reference. It has to come after SetTexture, so that the
    // parameter already holds one.
    texture->Release();
    copy = source;
    auto* copied = copy.GetOrAddParameter<KZShaderParameterVector4>(effect, "gTint");
    tint->mValue = {1, 2, 3, 4};
    // The first assignment created the objects in the copy; this one has to write the new values
    // into them.
    copy = source;
    EXPECT_EQ(copy.GetOrAddParameter<KZShaderParameterVector4>(effect, "gTint"), copied);
    EXPECT_EQ(copied->mValue, tint->mValue);

    source.Clear();
    // The source has dropped its reference, and the copy's parameter still holds one.
    EXPECT_TRUE(texture);
    // Assigning an empty bundle removes the parameters, and the last reference goes with them.
    copy = source;
    EXPECT_FALSE(texture);
}

} // namespace
