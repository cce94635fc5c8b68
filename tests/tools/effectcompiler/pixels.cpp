// Tests the conventions between an effect's source and the pixels that it draws. A mistake in any of them would
// cause no error, but only a wrong picture.

#include "tests/engine/graphics/graphicstest.h"
#include "tools/effectcompiler/effectcompiler.h"

#include <thread>

namespace {

struct ColorVertex {
    f32 position[3];
    f32 color[4];
};
struct UVVertex {
    f32 position[3];
    f32 uv[2];
};

// What Begin leaves where nothing is drawn. The alpha of 0 tells it from a black that a shader
// wrote.
constexpr Pixel cBlack = {0, 0, 0, 0};
constexpr Pixel cRed = {255, 0, 0, 255};
constexpr Pixel cGreen = {0, 255, 0, 255};

// Takes coordinates in clip space. The triangles are clockwise, so their front faces the viewer.
std::vector<ColorVertex> MakeQuad(f32 left, f32 bottom, f32 right, f32 top, f32 z, std::array<f32, 4> c) {
    const auto corner = [&](f32 x, f32 y) { return ColorVertex{{x, y, z}, {c[0], c[1], c[2], c[3]}}; };
    // Both triangles start at the lower left and go by way of the upper corners, which is
    // clockwise with y pointing up.
    return {corner(left, bottom), corner(left, top),  corner(right, top),
            corner(left, bottom), corner(right, top), corner(right, bottom)};
}

// Covers the whole target. The texture coordinates start at the upper left.
std::vector<UVVertex> MakeScreen() {
    // Clip space has y = 1 at the top and the texture has v = 0 there, so the two run in opposite
    // directions.
    const UVVertex a = {{-1, -1, 0}, {0, 1}}, b = {{-1, 1, 0}, {0, 0}}, c = {{1, 1, 0}, {1, 0}},
                   d = {{1, -1, 0}, {1, 1}};
    return {a, b, c, a, c, d};
}

// Draws with the techniques of pixels.fx, which is compiled once per process and loaded anew for
// each test. Tests set values through GetParameter, and mBundle.Apply then brings them to the
// context.
class Pixels : public GraphicsTest {
protected:
    void SetUp() override {
        GraphicsTest::SetUp();
        static const CompiledEffect cCompiled = CompileEffect(TEST_FOLDER "/pixels.fx");
        ASSERT_THAT(cCompiled.errors, testing::IsEmpty());
        mEffect = LoadEffect(cCompiled.file);
    }
    // The members live on until the test object is destroyed, so the effect has to be let go by
    // hand before the base class takes its turn.
    void TearDown() override {
        mEffect = nullptr;
        GraphicsTest::TearDown();
    }

    // The bundle owns the object. A value set on it has no effect on drawing until the bundle is
    // applied again.
    template <class Parameter>
    Parameter* GetParameter(const char* name) {
        return mBundle.GetOrAddParameter<Parameter>(mEffect, name);
    }

    KZRef<KZEffect> mEffect;
    KZShaderParameterBundle mBundle;
};

TEST_F(Pixels, TheUpperLeftIsWherePositiveYAndNegativeXAre) {
    Begin();
    // The quad covers x from -1 to 0 and y from 0 to 1, a quarter of the target. Were y upside
    // down, the red would be at (1, 62), and were x mirrored, at (62, 1).
    Draw(mEffect, "Color", MakeQuad(-1, 0, 0, 1, 0.5f, {1, 0, 0, 1}));
    EXPECT_EQ(Read(1, 1), cRed);
    EXPECT_EQ(Read(62, 1), cBlack);
    EXPECT_EQ(Read(1, 62), cBlack);

    // The viewport is also measured from the upper left.
    Begin();
    // Place and size are fractions of the target. Half of 64 pixels is 32, so column 31 is the
    // last one outside.
    const KZViewport lowerRight = {0.5f, 0.5f, 0.5f, 0.5f, 0, 1};
    mContext->SetViewport(&lowerRight);
    Draw(mEffect, "Color", MakeQuad(-1, -1, 1, 1, 0.5f, {1, 0, 0, 1}));
    EXPECT_EQ(Read(1, 1), cBlack);
    EXPECT_EQ(Read(62, 62), cRed);
    EXPECT_EQ(Read(31, 62), cBlack);

    // So is the pixel's position in the shader.
    Begin();
    Draw(mEffect, "Constant_6", MakeScreen());
    // The shader returns its position as a colour, so the pixel holds its own coordinates.
    EXPECT_EQ(Read(10, 40), (Pixel{10, 40, 0, 1}));
}

TEST_F(Pixels, OnlyClockwiseTrianglesShow) {
    Begin();
    auto triangles = MakeQuad(-1, -1, 1, 1, 0.5f, {1, 0, 0, 1});
    // Reading the list backwards reverses the order within each triangle, so both now turn
    // counterclockwise.
    std::reverse(triangles.begin(), triangles.end());
    Draw(mEffect, "Color", triangles);
    EXPECT_EQ(Read(32, 32), cBlack);
}

TEST_F(Pixels, ValuesWithoutInterpolationAreThoseOfTheFirstVertex) {
    Begin();
    // One triangle covers the target with a different colour at each corner. Taking the last
    // vertex instead of the first would give blue, and interpolating would give a mixture.
    Draw(mEffect, "Uninterpolated",
         std::vector<ColorVertex>{
             {{-1, -1, 0}, {1, 0, 0, 1}}, {{-1, 3, 0}, {0, 1, 0, 1}}, {{3, -1, 0}, {0, 0, 1, 1}}});
    EXPECT_EQ(Read(32, 32), cRed);
}

TEST_F(Pixels, DepthRunsFromZeroToOne) {
    Begin();
    Draw(mEffect, "Color", MakeQuad(-1, -1, 1, 1, 0.2f, {1, 0, 0, 1}));
    // Green is farther away than the red at 0.2 and must fail the depth test, although it is drawn
    // later. At 0.1 it passes.
    Draw(mEffect, "Color", MakeQuad(-1, -1, 1, 1, 0.3f, {0, 1, 0, 1}));
    EXPECT_EQ(Read(32, 32), cRed);
    Draw(mEffect, "Color", MakeQuad(-1, -1, 1, 1, 0.1f, {0, 1, 0, 1}));
    EXPECT_EQ(Read(32, 32), cGreen);
    // Everything in front of the near plane, whose depth is 0, is clipped.
    Draw(mEffect, "Color", MakeQuad(-1, -1, 1, 1, -0.5f, {1, 0, 0, 1}));
    // If depth ran from -1 to 1, the red quad would be the nearest of all and show here.
    EXPECT_EQ(Read(32, 32), cGreen);
}

TEST_F(Pixels, APassWithoutPixelShaderWritesDepthOnly) {
    Begin();
    Draw(mEffect, "Color", MakeQuad(-1, -1, 1, 1, 0.9f, {0, 1, 0, 1}));
    Draw(mEffect, "DepthOnly", MakeQuad(-1, -1, 1, 1, 0.2f, {1, 0, 0, 1}));
    EXPECT_EQ(Read(32, 32), cGreen);
    // Red at 0.5 is in front of the green at 0.9, but behind the 0.2 of the invisible quad. That
    // it fails proves that the pass wrote its depth.
    Draw(mEffect, "Color", MakeQuad(-1, -1, 1, 1, 0.5f, {1, 0, 0, 1}));
    EXPECT_EQ(Read(32, 32), cGreen);
}

TEST_F(Pixels, BlendingAndWriteMasks) {
    Begin();
    Draw(mEffect, "Blended", MakeQuad(-1, -1, 1, 1, 0, {1, 1, 0, 1}));
    Draw(mEffect, "Blended", MakeQuad(-1, -1, 1, 1, 0, {0, 0, 1, 0.25f}));
    // The first quad is opaque and gives yellow. The second has a weight of 0.25, so 255 * 0.75 =
    // 191 remains of red and green, and blue gets 255 * 0.25 = 64. The alpha is the second quad's
    // own 0.25; mixed like the colours it would be 207.
    EXPECT_EQ(Read(32, 32), (Pixel{191, 191, 64, 64}));

    Begin();
    Draw(mEffect, "GreenOnly", MakeQuad(-1, -1, 1, 1, 0, {1, 1, 1, 1}));
    // The mask also holds back alpha, which stays at the cleared 0.
    EXPECT_EQ(Read(32, 32), (Pixel{0, 255, 0, 0}));
    // Clearing ignores the write mask.
    mContext->Clear(cClearColor, {1, 0, 0, 1}, 1, 0);
    EXPECT_EQ(Read(32, 32), cRed);
}

TEST_F(Pixels, TargetsBlendByTheirOwnStates) {
    const auto targets = Adopt(gpGraphicsDevice->CreateRenderTargetSet());
    targets->SetSize(cSize, cSize);
    targets->CreateColorTarget(0, KZTextureFormat::RGBA8, 0);
    targets->CreateColorTarget(1, KZTextureFormat::RGBA8, 0);
    targets->CreateDepthTarget(cDefaultDepthFormat, 0);
    Begin(targets);
    mContext->Clear(cClearColor | cClearDepth, {0.5f, 0, 0, 0}, 1, 0);
    Draw(mEffect, "TwoTargets", MakeQuad(-1, -1, 1, 1, 0, {0.25f, 0, 0, 1}));
    // The first target replaces the cleared 0.5 by 0.25, which is 64 of 255. The second one adds
    // them: 0.75 is 191. If both used one state, the two values would be equal.
    EXPECT_EQ(Read(targets->GetColorTarget(0)->GetHostTexture(), 5, 5), (Pixel{64, 0, 0, 255}));
    EXPECT_EQ(Read(targets->GetColorTarget(1)->GetHostTexture(), 5, 5), (Pixel{191, 0, 0, 255}));
}

TEST_F(Pixels, TexturesAreReadAndWrittenByTheirSRGBMode) {
    auto* picture = GetParameter<KZShaderParameterTexture>("gPicture");
    // The rows go from top to bottom: red and green above, blue and gray below. Gray is the texel
    // that shows a conversion, because 0 and 255 are the same in both spaces.
    const u8 texels[2][2][4] = {{{255, 0, 0, 255}, {0, 255, 0, 255}},
                                {{0, 0, 255, 255}, {128, 128, 128, 255}}};
    for (const u32 mode : {0u, cSampleSRGB}) {
        const auto texture = Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::Flat));
        ASSERT_TRUE(texture->Create2D(2, 2, KZTextureFormat::RGBA8, mode, 1, "four texels", texels));
        picture->SetTexture(texture);
        Begin();
        mBundle.Apply(mContext, mEffect);
        Draw(mEffect, "Picture", MakeScreen());
        EXPECT_EQ(Read(1, 1), cRed);
        EXPECT_EQ(Read(62, 1), cGreen);
        const int gray = mode ? 55 : 128; // 128 / 255 to the power 2.2
        EXPECT_EQ(Read(62, 62), (Pixel{gray, gray, gray, 255}));
    }

    const auto targets = Adopt(gpGraphicsDevice->CreateRenderTargetSet());
    targets->SetSize(8, 8);
    targets->CreateColorTarget(0, KZTextureFormat::RGBA8, cRenderSRGB | cSampleSRGB);
    Begin(targets);
    // The clear colour is linear and is converted when it is written: 55 becomes 128, the reverse
    // of the sampling above.
    mContext->Clear(cClearColor, {55 / 255.0f, 0, 0, 0}, 1, 0);
    EXPECT_EQ(Read(targets->GetColorTarget(0)->GetHostTexture(), 1, 1), (Pixel{128, 0, 0, 0}));
    // The context still has the texture of the loop's last turn bound, the one with cSampleSRGB.
    // Its gray is read as 55 and written as 128 again, so the two conversions cancel out.
    Draw(mEffect, "Picture", MakeScreen());
    EXPECT_EQ(Read(targets->GetColorTarget(0)->GetHostTexture(), 7, 7), (Pixel{128, 128, 128, 255}));
}

TEST_F(Pixels, WhatWasDrawnCanBeSampledAndCopied) {
    const auto targets = Adopt(gpGraphicsDevice->CreateRenderTargetSet());
    targets->SetSize(cSize, cSize);
    targets->CreateColorTarget(0, KZTextureFormat::RGBA8, 0);
    targets->CreateDepthTarget(cDefaultDepthFormat, 0);
    Begin(targets);
    mContext->Clear(cClearColor | cClearDepth | cClearStencil, {0, 0, 0, 0}, 1, 0);
    Draw(mEffect, "Color", MakeQuad(-1, 0, 0, 1, 0.5f, {1, 0, 0, 1}));

    // The copy has the size of the depth target, and it is the copy that gets sampled, not the
    // target itself.
    const auto depthCopy = Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::RenderTarget));
    depthCopy->Create2D(cSize, cSize, KZTextureFormat::Depth24Stencil8, 0, 1);
    targets->GetDepthTarget()->CopyTo(mContext, depthCopy);

    auto* picture = GetParameter<KZShaderParameterTexture>("gPicture");
    for (KZTexture* texture : {targets->GetColorTarget(0), depthCopy.Get()}) {
        picture->SetTexture(texture);
        Begin();
        mBundle.Apply(mContext, mEffect);
        Draw(mEffect, "Picture", MakeScreen());
        // The quad's depth of 0.5 is read as 128 in the red channel. The colour target gives the
        // quad's red.
        EXPECT_EQ(Read(5, 5), texture == depthCopy ? (Pixel{128, 0, 0, 255}) : cRed);
        // Nothing was drawn in the lower left, so the depth there is the cleared 1, and the colour
        // is 0.
        EXPECT_EQ(Read(5, 60).r, texture == depthCopy ? 255 : 0);
    }
    // Sampling without a texture gives zeros.
    picture->SetTexture(nullptr);
    Begin();
    mBundle.Apply(mContext, mEffect);
    Draw(mEffect, "Picture", MakeScreen());
    EXPECT_EQ(Read(5, 5), cBlack);
}

TEST_F(Pixels, VolumesAreReadByTheirDepth) {
    // The first slice is red and the second green, so ignoring the depth coordinate would show
    // red.
    const u8 texels[2][4] = {{255, 0, 0, 255}, {0, 255, 0, 255}};
    const auto volume = Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::Volume));
    ASSERT_TRUE(volume->Create(1, 1, 2, KZTextureFormat::RGBA8, 0, 1, 1, texels));
    GetParameter<KZShaderParameterTexture>("gVolume")->SetTexture(volume);
    Begin();
    mBundle.Apply(mContext, mEffect);
    Draw(mEffect, "Volume", MakeScreen());
    EXPECT_EQ(Read(32, 32), cGreen);
}

TEST_F(Pixels, InstancesAdvanceTheSecondStream) {
    struct Instance {
        f32 position[3];
        u8 color[4]; // blue, green, red, alpha
        f32 uv[4];
        f32 further[3];
    };
    // A strip over the upper left quarter. The first instance leaves it there, and the second
    // moves it by (1, -1) to the lower right.
    const auto corners =
        MakeVertices<std::array<f32, 4>>({{-1, 0, 0, 0}, {-1, 1, 0, 0}, {0, 0, 0, 0}, {0, 1, 0, 0}});
    // With blue first in memory, {0, 0, 255, 255} is red. Read in the order of RGBA it would come
    // out blue.
    const auto instances = MakeVertices<Instance>(
        {{{0, 0, 0}, {0, 0, 255, 255}, {}, {}}, {{1, -1, 0}, {0, 255, 0, 255}, {}, {}}});
    const u16 order[] = {0, 1, 2, 3};
    const auto indices = Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    indices->Initialize(KZGraphicsBufferKind::Index, sizeof order, 2, order);
    Begin();
    Apply(mEffect, "Instanced", [&] {
        mContext->SetPrimitiveType(KZPrimitiveType::TriangleStrip);
        mContext->SetVertexBuffer(corners, 0);
        mContext->SetVertexBuffer(instances, 1);
        mContext->SetIndexBuffer(indices);
        // Four indices for each of two instances. If the second stream advanced with each vertex,
        // the corners would get different offsets and colours.
        mContext->DrawIndexedInstanced(4, 2, 0);
    });
    EXPECT_EQ(Read(5, 5), cRed);
    EXPECT_EQ(Read(60, 60), cGreen);
    // No instance reaches the upper right.
    EXPECT_EQ(Read(60, 5), cBlack);
}

TEST_F(Pixels, BoneIndicesAreIntegersAndWeightsFractions) {
    struct Vertex {
        f32 position[3];
        u8 weights[4];
        u8 bones[4];
        f32 normal[3];
        f32 uv[2];
    };
    // Bones 1 and 2 share the weight, and their average moves the quad into the upper left.
    KZMatrix44 bones[3];
    // Bone 0 has no weight in any vertex. Bones 1 and 2 move by (-1, 0) and (-1, 2), on average by
    // about (-1, 1), which takes the quad from the lower right quarter to the upper left.
    bones[1].SetTranslation({-1, 0, 0});
    bones[2].SetTranslation({-1, 2, 0});
    GetParameter<KZShaderParameterMatrixArray>("gBones")->SetData(bones, sizeof bones);
    const auto corner = [](f32 x, f32 y) {
        // The weights are fractions of 255, so 128 and 127 add up to exactly 1. The bones must
        // stay whole numbers: read as fractions, 1 and 2 would both be close to 0.
        return Vertex{{x, y, 0}, {128, 127, 0, 0}, {1, 2, 0, 0}, {}, {}};
    };
    Begin();
    mBundle.Apply(mContext, mEffect);
    Draw(mEffect, "Skinned",
         std::vector{corner(0, -1), corner(0, 0), corner(1, 0), corner(0, -1), corner(1, 0), corner(1, -1)});
    EXPECT_EQ(Read(5, 5), (Pixel{255, 255, 255, 255}));
    EXPECT_EQ(Read(60, 5), cBlack);
    EXPECT_EQ(Read(5, 60), cBlack);
}

TEST_F(Pixels, ConstantsArriveInTheirPlaces) {
    GetParameter<KZShaderParameterVector3>("gThree")->mValue = {1, 0.5f, 0};
    GetParameter<KZShaderParameterFloat>("gOne")->mValue = 0.25f;
    GetParameter<KZShaderParameterBool>("gSwitch")->mValue = true;
    const i32 twoInts[] = {100, 200};
    GetParameter<KZShaderParameterIntArray>("gTwoInts")->SetData(twoInts, sizeof twoInts);
    // The first element is zero, so that reading the wrong one cannot pass.
    const f32 array[2][4] = {{}, {0, 1, 0, 0.5f}};
    GetParameter<KZShaderParameterVectorArray>("gArray")->SetData(array, sizeof array);
    // The shader multiplies a row vector by the matrix, which gives its first row.
    GetParameter<KZShaderParameterMatrix>("gMatrix")->mValue = {0, 0.2f, 0.4f, 0.6f, 1, 1, 1, 1,
                                                                1, 1,    1,    1,    1, 1, 1, 1};
    // Applying once is enough for all six draws, because Begin leaves the constants bound.
    mBundle.Apply(mContext, mEffect);
    // One colour for each technique: gThree with gOne as alpha; gSwitch and the two integers as
    // 255ths; values that the test does not set; gArray[1]; the first row of gMatrix, where 0.2 *
    // 255 = 51; and again values that are not set here.
    const Pixel cExpected[] = {{255, 128, 0, 64}, {255, 100, 200, 255}, {64, 128, 191, 255},
                               {0, 255, 0, 128},  {0, 51, 102, 153},    {191, 191, 191, 191}};
    for (i32 which = 0; which < 6; ++which) {
        Begin();
        const i32 technique = mEffect->FindTechniqueVariant("Constant", {which});
        ASSERT_GE(technique, 0);
        Draw(mEffect, mEffect->GetTechnique(static_cast<u32>(technique))->GetName().GetUtf8Ptr(),
             MakeScreen());
        EXPECT_EQ(Read(32, 32), cExpected[which]) << which;
    }
}

TEST_F(Pixels, StructuredBuffersAndGeometryShaders) {
    const f32 colors[2][4] = {{1, 0, 0, 1}, {0, 1, 0, 1}};
    const auto data = Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    // The size is 32 bytes and the stride 16, one float4. Green is the second element, so a wrong
    // stride or index would not give it.
    data->Initialize(KZGraphicsBufferKind::Structured, sizeof colors, 16, colors);
    Begin();
    mContext->SetShaderResourceBuffer(data, 2);
    Draw(mEffect, "Structured", std::vector<std::array<f32, 3>>{{-1, -1, 0}, {-1, 3, 0}, {3, -1, 0}});
    EXPECT_EQ(Read(32, 32), cGreen);

    Begin();
    Draw(mEffect, "Geometry", MakeQuad(-1, 0, 0, 1, 0, {1, 0, 0, 1}));
    EXPECT_EQ(Read(5, 5), cRed);
    // The quad itself ends at the middle of the target, so the red down here comes from what the
    // geometry shader adds.
    EXPECT_EQ(Read(5, 60), cRed);
    EXPECT_EQ(Read(60, 5), cBlack);
}

// Four threads record with one shared effect, each on its own context, into its own record and
// with its own vertices. The lists are then played back on the main thread.
TEST_F(Pixels, ContextsRecordTheSameEffectSideBySide) {
    constexpr u32 cCount = 4;
    KZRef<KZGraphicsDeviceContext> recorders[cCount];
    KZRef<KZGraphicsBuffer> vertices[cCount];
    KZCommandListRecord records[cCount];
    const i32 technique = mEffect->FindTechnique("Color", true);
    for (u32 i = 0; i < cCount; ++i) {
        recorders[i] = Adopt(gpGraphicsDevice->CreateDeviceContext(false));
        // The left edges are -1, -0.5, 0 and 0.5, so each strip is 16 of the 64 pixels wide.
        const f32 left = i * 0.5f - 1;
        vertices[i] = MakeVertices(MakeQuad(left, -1, left + 0.5f, 1, 0.5f, {i % 2 ? 1.0f : 0, 1, 0, 1}));
    }
    {
        std::vector<std::jthread> threads;
        // The index and the context are captured by value, because the loop goes on while the
        // thread runs. What is captured by reference outlives the block, whose end joins the
        // threads before playback.
        for (u32 i = 0; i < cCount; ++i)
            threads.emplace_back([&, i, context = recorders[i]] {
                // Each recorder sets its target, viewport, primitive type and vertices itself, as
                // it has nothing from mContext.
                context->BeginRecording(&records[i]);
                context->SetRenderTargetSet(nullptr);
                const KZViewport whole;
                context->SetViewport(&whole);
                mEffect->BeginTechnique(context, technique);
                mEffect->BeginPass(context, 0);
                context->SetPrimitiveType(KZPrimitiveType::TriangleList);
                context->SetVertexBuffer(vertices[i], 0);
                context->Draw(6, 0);
                mEffect->EndPass(context);
                mEffect->EndTechnique(context);
                context->EndRecording(&records[i]);
            });
    }
    Begin();
    for (KZCommandListRecord& record : records)
        mContext->PlaybackCommandList(&record);
    // Reads the middle of each strip, at 8, 24, 40 and 56. Odd strips are yellow and even ones
    // green.
    for (u32 i = 0; i < cCount; ++i)
        EXPECT_EQ(Read(i * 16 + 8, 32), (Pixel{i % 2 ? 255 : 0, 255, 0, 255}));
}

TEST_F(Pixels, ARecordedListDrawsWhatWasBoundThen) {
    const auto recorder = Adopt(gpGraphicsDevice->CreateDeviceContext(false));
    ASSERT_TRUE(recorder);
    // The helpers of the fixture draw with mContext, so it is exchanged for the recorder for a
    // while. This reference keeps the original context until it is put back.
    const auto immediate = mContext;
    KZCommandListRecord record;
    auto* three = GetParameter<KZShaderParameterVector3>("gThree");

    mContext = recorder;
    three->mValue = {1, 0, 0};
    mContext->BeginRecording(&record);
    // Two buffers may be mapped at the same time.
    KZRef<KZGraphicsBuffer> buffers[2];
    f32* memory[2];
    for (u32 i = 0; i < 2; ++i) {
        buffers[i] = Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
        buffers[i]->Initialize(KZGraphicsBufferKind::Vertex, sizeof(f32) * 9, 12);
        memory[i] = static_cast<f32*>(buffers[i]->Map(mContext));
    }
    // Writing begins after both buffers are mapped. Unmapping each one before mapping the next
    // would not show whether the two pieces of memory are kept apart.
    for (u32 i = 0; i < 2; ++i) {
        std::fill_n(memory[i], 9, 1.0f);
        buffers[i]->Unmap(mContext);
    }
    // With the recorder in mContext, the clearing goes into the list as well, and so it erases the
    // green at playback.
    Begin();
    mBundle.Apply(mContext, mEffect);
    Draw(mEffect, "Constant_0", MakeScreen());
    mContext->EndRecording(&record);
    EXPECT_TRUE(record.mIsReady);

    mContext = immediate;
    // Changes the parameter that the list was recorded with. The list has to keep the red of that
    // moment.
    three->mValue = {0, 1, 0};
    Begin();
    mBundle.Apply(mContext, mEffect);
    Draw(mEffect, "Constant_0", MakeScreen());
    EXPECT_EQ(Read(32, 32).g, 255);
    mContext->PlaybackCommandList(&record);
    EXPECT_EQ(Read(32, 32).r, 255);
    // Playing back the list leaves nothing bound, and does not change how the context draws.
    Begin();
    // The bundle is not applied again, so green proves that the context still has its own
    // constants after the playback.
    Draw(mEffect, "Constant_0", MakeScreen());
    EXPECT_EQ(Read(32, 32).g, 255);
}

} // namespace
