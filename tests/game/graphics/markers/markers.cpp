/*
 * Checks the vertices of lightning strips and the velocities of reticles as numbers, without
 * looking at pictures. The lightning test feeds bolts to an effect and inspects the strip built
 * from them, and the reticle test runs a table of inputs through Move.
 */
#include "game/core/descriptions/camerasettings.h"
#include "game/graphics/lightningeffect.h"
#include "game/graphics/reticleobject.h"
#include "tests/engine/world.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

namespace {

TEST(Lightning, ZigzagsFromPointToPointAndStaysBounded) {
    constexpr KZVector3 cDown = {0, 0, -1};
    LightningEffect effect;
    LightningBolt bolt = {.mStart = {}, .mEnd = {15, 0, 0}, .mRadius = 5, .mLineSize = 2};
    effect.AddBolt(bolt);
    // Each point of the bolt gives two vertices, so start, kink and end make 6.
    ASSERT_EQ(effect.BuildStrip(cDown).size(), 6u); // a short bolt has one kink
    EXPECT_EQ(effect.BuildStrip(cDown).size(), 6u); // and keeps it until there are new bolts

    bolt.mEnd = {1000, 0, 0};
    effect.AddBolt(bolt);
    effect.AddBolt({.mStart = {1, 1, 1}, .mEnd = {1, 1, 1}});
    const auto& strip = effect.BuildStrip(cDown);
    EXPECT_EQ(strip.front().mPosition.Unpack(), bolt.mStart);
    EXPECT_EQ(strip.back().mPosition.Unpack(), bolt.mEnd);
    // The pairs at both ends are skipped. The others are 2 * 2 = 4 apart, twice the line size.
    // Though the bolt is 1000 long, its kinks stay below x = 305, and the last step goes straight
    // to the end.
    for (size_t i = 2; i + 2 < strip.size(); i += 2) {
        const KZVector3 left = strip[i].mPosition.Unpack(), right = strip[i + 1].mPosition.Unpack();
        EXPECT_NEAR((left - right).Length(), 4, 0.3);
        EXPECT_TRUE(left.x < 305 && std::abs(left.y) < 8) << i;
    }

    // Segments without length, or branches that never get thinner, do not end by themselves.
    for (const f32 step : {0.0f, 10.0f}) {
        bolt.mMinSegmentLength = bolt.mMaxSegmentLength = step;
        bolt.mBranchProbability = bolt.mSizeFalloff = bolt.mBranchScale = 1;
        LightningEffect endless;
        endless.AddBolt(bolt);
        EXPECT_THAT(ReportsOf([&] { EXPECT_EQ(endless.BuildStrip(cDown).size(), 400u); }),
                    testing::HasSubstr("Filled up"));
    }
}

using Reticles = World;

TEST_F(Reticles, MoveInTheCamerasDirections) {
    GameCameraSettings settings;
    settings.mCameraActionSettings.mMaxZoomOutSettings.mPitch = 45;
    settings.mMouseSpeedMultiplier = 2;
    settings.mAcceleration = 30;
    settings.mSpeedMax = 100;
    settings.mControllerResponseExponent = 2;
    settings.mZoomSpeedUp = 1;
    // The first input is divided by the frame time, which is held between 0.001 and 0.1 s: 1 * 2 /
    // 0.05 = 40. The keys aim at 30, doubled at zoom 1. The stick gives 0.5 * 0.5 * 100 = 25. With
    // smoothing, 1/1024 to the power of 0.1 is 0.5, so half of 30 is reached.
    const struct {
        ReticleObject::Input input;
        f32 zoom, deltaTime, smoothing;
        KZVector3 velocity;
    } cases[] = {
        {{{1, 2}, {}, {}}, 0, 0.05f, 0, {80, 40, 0}},
        {{{1, 0}, {}, {}}, 0, 0.5f, 0, {0, 20, 0}}, // a long frame counts as 0.1 s
        {{{1, 0}, {}, {}}, 0, 0, 0, {0, 2000, 0}},
        {{{}, {0, 1}, {}}, 1, 0.05f, 0, {-60, 0, 0}},
        {{{}, {0, 1}, {0.5f, 0}}, 0, 0.05f, 0, {0, 25, 0}}, // the stick overrules the keys
        {{{}, {1, 0}, {}}, 0, 0.1f, 1.0f / 1024, {0, 15, 0}},
    };
    for (const auto& test : cases) {
        auto* reticle = KZCreate<ReticleObject>();
        reticle->SetCameraView(KZVector3::cUnitY, 45, test.zoom); // it looks west
        settings.mMouseSpeedSmoothing = test.smoothing;
        reticle->Move(test.input, settings, test.deltaTime);
        EXPECT_LT((reticle->GetVelocity() - test.velocity).Length(), 0.01) << &test - cases;
    }
}

} // namespace
