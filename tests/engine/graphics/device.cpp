/*
 * Checks how the graphics device shares render state objects, follows a change of the window's
 * size and writes its configuration. MakeStates registers a set of states, after which the set has
 * its blend, depth and rasterizer objects; comparing these shows whether two sets share them.
 */
#include "tests/engine/graphics/graphicstest.h"

#include "engine/graphics/device/kzdeviceconfig.h"
#include "tests/reports.h"

using namespace host::graphics;

namespace {

class Device : public GraphicsTest {};

KZRef<KZRenderStateSet> MakeStates(std::initializer_list<std::pair<u32, u8>> states) {
    auto set = KZRef<KZRenderStateSet>::Adopt(new KZRenderStateSet);
    for (const auto& [state, value] : states)
        set->Set(state, value);
    gpGraphicsDevice->RegisterRenderStateSet(set);
    return set;
}

TEST_F(Device, EqualRenderStatesShareTheirObjects) {
    const ExpectedAssertions expected;
    const auto plain = MakeStates({});
    EXPECT_EQ(plain->mBlend, MakeStates({{33, 0}, {37, 0}})->mBlend);
    EXPECT_EQ(plain->mDepthStencil, MakeStates({{1, 1}})->mDepthStencil);
    EXPECT_NE(plain->mRasterizer, MakeStates({{36, 0}})->mRasterizer);
    // The second target's own states apply only with independent blending. Those that it does not set come
    // from the first target.
    EXPECT_EQ(plain->mBlend, MakeStates({{9, 1}})->mBlend);
    const auto independent = MakeStates({{0, 1}, {2, 2}, {9, 1}, {11, 3}});
    const TargetBlend& second = independent->mBlend->targets[1];
    EXPECT_TRUE(second.isEnabled);
    EXPECT_EQ(second.source, Blend::SourceAlpha);
    EXPECT_EQ(second.target, Blend::InverseSourceAlpha);
    // An explicit value differs from an inherited one, even if the two are equal.
    EXPECT_NE(MakeStates({{0, 1}, {2, 2}, {10, 1}})->mBlend, MakeStates({{0, 1}, {2, 2}})->mBlend);

    EXPECT_EQ(MakeStates({{35, 7}})->mDepthStencil->comparison, Comparison::Always);
    // The unsupported value falls back to Always. Its report has to be taken here, before TearDown
    // looks through the log.
    EXPECT_THAT(TakeReports(), testing::HasSubstr("Unsupported comparison func: 7!"));
}

TEST_F(Device, ResizingMakesNewTargets) {
    // SetUp gave the device the address of mWindow, so the new size is written there before
    // DisplaySizeChanged is called. Column 99 lies outside the old width of 64 and exists only in
    // a new target.
    mWindow.mWidth = 100;
    mWindow.mHeight = 50;
    gpGraphicsDevice->DisplaySizeChanged();
    Begin();
    mContext->Clear(cClearColor, {0, 1, 0, 1}, 1, 0);
    EXPECT_EQ(Read(99, 49), (Pixel{0, 255, 0, 255}));
    u32 width, height;
    ASSERT_TRUE(gpGraphicsDevice->GetDefaultDepthStencilTexture()->GetDimensions(&width, &height));
    EXPECT_EQ(width, 100u);
    EXPECT_TRUE(gpGraphicsDevice->CanRender());
    gpGraphicsDevice->Present();
}

TEST_F(Device, TheConfigurationIsOneShortRecord) {
    KZStream stream;
    // More room than needed, so that the position tells the length of the record. A buffer one
    // byte shorter than that must make writing fail.
    stream.AllocateBuffer(200);
    EXPECT_TRUE(KZWriteDeviceConfig(&stream));
    EXPECT_EQ(stream.GetPosition(), 149u);
    KZStream tooSmall;
    tooSmall.AllocateBuffer(148);
    EXPECT_FALSE(KZWriteDeviceConfig(&tooSmall));
}

} // namespace
