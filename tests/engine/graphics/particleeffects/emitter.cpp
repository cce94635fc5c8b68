/*
 * Tests a single emitter without the updates of the particle system, and after it the ring that
 * stores particles and the shapes that particles start from. Start builds the emitter from the
 * current mData and mEffect, and Run advances the age in mState and updates it, by default one
 * fixed step of 1/30 s at a time. The tests then compare its records, vertices and lights with
 * values worked out by hand. A change to mData needs a new Start, while a change to mState also
 * reaches an emitter that is running.
 */
#include "tests/engine/graphics/particleeffects/particleworld.h"

#include <cstring>
#include <set>

namespace {

using testing::ElementsAre;
using testing::FloatNear;

auto IsAt(f32 x, f32 y, f32 z) {
    return ElementsAre(FloatNear(x, 0.01f), FloatNear(y, 0.01f), FloatNear(z, 0.01f));
}

class Emitter : public Particles {
protected:
    // Makes a new emitter, so nothing is left of the run before. References to the records or
    // vertices of the old one must not be used after it.
    void Start() {
        const KZParticleEffectData* effect = GetEffect();
        mEmitter = KZParticleEmitterInstance();
        mEmitter.Initialize(&mState, effect, &effect->mEmitterData[0], gpParticleSystem->TakeSeeds(1));
        mEmitter.Reset(); // which takes away the random phase of its steps
        mState.mAge = 0.0;
    }
    // Each update is a little longer than a step, so it takes exactly one.
    void Run(u32 steps, f64 seconds = 0.033334) {
        for (; steps > 0; --steps) {
            mState.mAge += seconds;
            mEmitter.Update(seconds);
        }
    }
    // The first particle is born at once, and at this rate the next would follow after 100 s, so
    // the record belongs to the only one. The reference shows later updates too, until the next
    // Start.
    const KZParticleInstanceRecord& StartOneAndRun(u32 steps) {
        mData.mNumber = Constant(0.01f);
        Start();
        Run(steps);
        EXPECT_EQ(mEmitter.GetVisibleCount(), 1u);
        return *mEmitter.GetInstanceRecords().data();
    }

    KZParticleEmitterInstance mEmitter;
};

TEST_F(Emitter, SpawnsAtItsRateAndMovesInFixedSteps) {
    mData.mInitialSpeed = Constant(30);
    mEffect.mNumber = Constant(2);
    // Three seconds at each frame rate. Ten a second, doubled by the effect, with a life of one
    // second give 20 whatever the length of a frame.
    for (const u32 frameRate : {31, 60, 240}) {
        Start();
        Run(frameRate * 3, 1.0 / frameRate);
        EXPECT_NEAR(mEmitter.GetVisibleCount(), 20, 1) << frameRate;
    }

    mData.mNumber = Constant(0.01f);
    Start();
    std::vector<f32> heights;
    // Two updates of 0.0167 s are just longer than a step. The first makes no step and so no
    // particle, the second makes one, and at speed 30 a step is one unit: nothing, 1, 1, 2, 2.
    for (u32 frame = 0; frame < 5; ++frame) {
        Run(1, 0.0167);
        heights.push_back(mEmitter.GetVisibleCount() ? mEmitter.GetInstanceRecords()[0].mPosition[2] : -1);
    }
    EXPECT_THAT(heights, testing::Pointwise(FloatNear(0.001f), {-1, 1, 1, 2, 2}));

    // A rate above zero gives its first particle at once, however small it is. Zero must not.
    mData.mNumber = Constant(0);
    Start();
    Run(30);
    EXPECT_EQ(mEmitter.GetVisibleCount(), 0u) << "not even a first one";
}

// After n steps of 1/30 s, an acceleration of 900 has moved a particle by n (n + 1) / 2.
TEST_F(Emitter, ForcesMoveAParticle) {
    const KZParticleEmitterData plain = mData;
    // Places after four steps from (5, 0, 0), where the sum in the comment above is 10. The drag
    // of 15 halves the speed in each step, so 16 units a step give 8 + 4 + 2 + 1 = 15. The weight
    // over life acts in the first step alone, at age 0.033, and leaves a speed of one unit a step,
    // so 4. In the scale case 4 units times 2 times 3 are 24.
    const struct {
        const char* name;
        std::function<void()> change;
        f32 x, y, z;
    } cases[] = {
        {"weight", [&] { mData.mWeight = Constant(900); }, 5, 0, -10},
        {"energy, to the side",
         [&] { mData.mEnergy = Constant(900), mData.mEmissionAngle = Constant(1.5708f); }, 15, 0, 0},
        {"drag", [&] { mData.mInitialSpeed = Constant(480), mData.mDrag = Constant(15); }, 5, 0, 15},
        {"over life",
         [&] {
             mData.mWeight = Constant(900), mData.mWeightOverLife = Curve({0.05f, 0.06f}, {1, 0});
         },
         5, 0, -4},
        {"scale", [&] { mData.mInitialSpeed = Constant(30), mState.mScale = 2, mEffect.mZoom = Constant(3); },
         5, 0, 24},
        {"left behind",
         [&] {
             mState.mUp = {0, 1, 0}, mData.mInitialSpeed = Constant(30);
         },
         5, 4, 0},
    };
    for (const auto& test : cases) {
        // Each case starts from the plain values again. mUp is not among them, so the case that
        // changes it has to be the last.
        mData = plain;
        mState.mPosition = {5, 0, 0};
        mState.mScale = 1;
        mEffect.mZoom = {};
        test.change();
        EXPECT_THAT(StartOneAndRun(4).mPosition, IsAt(test.x, test.y, test.z)) << test.name;
    }

    // Speed 30 and mUp along y are left from the last case. The fifth step follows the move: five
    // units along the new up direction from (0, 0, 100) give (-5, 0, 100). A free particle would
    // have stayed near its old place.
    mData.mAttachedToEmitter = true;
    const KZParticleInstanceRecord& record = StartOneAndRun(4);
    mState.mPosition = {0, 0, 100};
    mState.mUp = {-1, 0, 0};
    Run(1);
    EXPECT_THAT(record.mPosition, IsAt(-5, 0, 100)) << "an attached particle goes with its effect";

    mData = plain;
    mData.mWind = Constant(1);
    mSystem.mWind = {0, 900, 0};
    mSystem.mWindStep = 1;
    // Without a gust the wind moves the particle by 10, like any acceleration of 900. A gust may
    // add up to as much again.
    EXPECT_THAT(StartOneAndRun(4).mPosition[1], testing::AllOf(testing::Ge(10), testing::Le(20)))
        << "with a gust";
}

TEST_F(Emitter, CurvesGiveColourSizeAndLight) {
    mData.mColorGradientR = Curve({0, 1}, {0, 1});
    mData.mColorGradientG = Curve({0.1f, 0.2f, 0.9f}, {0, 2, 2});
    mData.mColorGradientB = Constant(-1);
    mData.mAlphaGradient = Curve({0, 1}, {1, 0});
    mData.mVisibility = Constant(0.5f);
    mData.mSize = Constant(4);
    mData.mSizeOverLife = Curve({0.2f, 0.6f}, {1, 3});
    mData.mSpin = Constant(1);
    mData.mRenderFlags = KZParticleRenderFlags::Particles | KZParticleRenderFlags::PointLights;
    mData.mLightScale = 2;
    mData.mLightIntensity = Constant(10);
    const KZParticleInstanceRecord& record = StartOneAndRun(12); // 0.4 of its life
    // Alpha, red, green and blue from the top byte down. Alpha is 0.6 times the visibility 0.5, so
    // 0.3 or 4C; red is 0.4, so 66; green is held at 1 and blue at 0.
    EXPECT_EQ(record.mColor, 0x4C66FF00u);
    // At 0.4 the curve is halfway from 1 to 3, and 4 times 2 is 8. The light below takes this
    // times its scale of 2, hence the 16.
    EXPECT_NEAR(record.mHalfSize, 8, 0.001f);
    EXPECT_NEAR(record.mSine, std::sin(-0.4f), 0.001f);
    ASSERT_EQ(mEmitter.GetLights().size(), 1u);
    EXPECT_NEAR(mEmitter.GetLights()[0].mRadius, 0.88f * 16, 0.01f);
    // The intensity of 10 times the alpha of the record, 76 / 255.
    EXPECT_NEAR(mEmitter.GetLights()[0].mAttenuation[3], 2.98f, 0.01f);
    // Step 29 of the 30 in its life, so the particle is still there.
    Run(17);
    EXPECT_EQ(mEmitter.GetVisibleCount(), 1u);
    mData.mColorRepeat = 3;
    // Red is 0.6 of 255, or 99. Alpha stays at 4C, so it follows the age itself and not the
    // rounds.
    EXPECT_EQ(StartOneAndRun(12).mColor, 0x4C99FF00u) << "0.6 into the second of four rounds";

    mData.mNextKeyColor = true;
    mData.mNextKeyNumber = 3;
    mData.mNumber = Constant(10);
    Start();
    // In 0.9 s no particle has died, so the records are in order of birth. Three particles in a
    // row take the same key of the gradient, and after the last key the first one comes again.
    Run(27);
    std::string reds;
    for (const KZParticleInstanceRecord& other : mEmitter.GetInstanceRecords())
        reds += other.mColor & 0xFF0000 ? '1' : '0';
    EXPECT_THAT(reds, testing::StartsWith("0001110"));
}

TEST_F(Emitter, BillboardsAndRibbonsHaveTheirCorners) {
    mState.mUsesInstancing = false;
    mData.mNumber = Constant(0.01f);
    mData.mSize = Constant(2);
    mData.mFlipX = true;
    mData.mNumFrames = 4;
    mData.mFrameDelay = 2;
    Start();
    Run(1);
    // The span is read again after later updates without being fetched anew, so it relies on the
    // vertices staying where they are.
    const std::span<const KZParticleVertex> corners = mEmitter.GetVertices();
    ASSERT_EQ(corners.size(), 4u);
    EXPECT_THAT(corners[0].mPosition, IsAt(-2, -1, 0));
    EXPECT_THAT(corners[3].mPosition, IsAt(2, 1, 0));
    // Four frames share the width of the texture, so the first one covers 0 to 0.25 in u. The flip
    // puts 0.25 on the left corner and 0 on the right one.
    EXPECT_THAT((std::array{corners[0].mU, corners[0].mV, corners[3].mU, corners[3].mV}),
                ElementsAre(0.25f, 1, 0, 0));
    // A frame lasts two steps: step 6 is in frame 3, which begins at 0.75, and step 8 wraps round
    // to frame 0.
    Run(5);
    EXPECT_EQ(corners[1].mU, 0.75f) << "the last frame";
    Run(2);
    EXPECT_EQ(corners[1].mU, 0.0f);

    // A ribbon gets one particle an update, here two a step. The one at the turning point gets no vertices.
    mData.mIsRibbon = true;
    mData.mNumber = Constant(1000);
    Start();
    for (const f32 x : {0, 10, 20, 30, 25, 15}) {
        mState.mPosition.x = x;
        Run(1, 0.0167);
    }
    std::vector<f32> places;
    // Packs two facts into one number: 25.1 is a vertex at x = 25 that lies one unit to the side.
    // Each particle of the ribbon has two of them, one per edge, and the newest come first. The
    // turning point at 30 is absent.
    for (const KZParticleVertex& vertex : mEmitter.GetVertices())
        places.push_back(vertex.mPosition[0] + std::abs(vertex.mPosition[1]) / 10);
    EXPECT_THAT(places, testing::Pointwise(FloatNear(0.001f),
                                           {25.1f, 25.1f, 20.1f, 20.1f, 10.1f, 10.1f, 0.1f, 0.1f}));
}

TEST_F(Emitter, SurvivesAnyNumberInAnyMember) {
    // These values switch on lights, movement and frames, so that a bad number in one of their
    // members has an effect.
    mData.mRenderFlags = KZParticleRenderFlags::Particles | KZParticleRenderFlags::PointLights;
    mData.mInitialSpeed = mData.mSpin = mData.mDrag = Constant(1);
    mData.mNumFrames = mData.mFrameDelay = 2;
    mData.mMaxParticleCount = 0;
    mEffect.mLife = mEffect.mNumber = Constant(1);
    const KZParticleEmitterData plain = mData;
    // Walks through the members by their type record, so a new member is covered without a change
    // here. One that is neither a curve nor four bytes in size keeps its plain value.
    for (const KZMember& member : *KZParticleEmitterData::RecordType()) {
        for (const f32 number : {1e30f, -1e30f, 1e-30f, INFINITY, NAN}) {
            mData = plain;
            void* place = reinterpret_cast<u8*>(&mData) + member.mOffset;
            if (member.mType->mForm == KZStoredForm::ParticleValue)
                *static_cast<KZParticleValue*>(place) = Curve({0, 0.5f}, {number, number / 2});
            else if (member.mType->mSize == sizeof number) // integers get the same bits
                std::memcpy(place, &number, sizeof number);
            Start();
            Run(8);
            // A huge rate or life must not grow the storage beyond its limit, and infinity or NaN
            // must not get into the bounds.
            ASSERT_LE(mEmitter.GetParticles().GetCapacity(), cMaxEmitterParticles) << member.mName;
            ASSERT_TRUE(std::isfinite(mEmitter.GetBounds().mRadius)) << member.mName;
        }
    }
}

TEST(ParticleRing, FillsDeadSlotsAndThenReplacesTheNearestToDeath) {
    KZParticleRing ring;
    ring.Resize(4);
    KZParticle added;
    added.mIsAlive = true;
    for (const f32 life : {1, 1, 2, 3, 9}) {
        added.mLife = life;
        ring.AddParticle(added);
    }
    std::vector<f32> lives;
    for (const KZParticle& particle : ring)
        lives.push_back(particle.mLife);
    // The first four fill the ring. For 9 there is no dead slot, so it takes the place of one of
    // the two with life 1, not of 2 or 3. It follows 3 in the ring, so the newest is not the last
    // one of the loop.
    EXPECT_THAT(lives, ElementsAre(3, 9, 1, 2));
}

// Points are divided by the radii, so each shape is checked in its unit form, whose axis is called c.
TEST(ParticleShapes, KeepToTheirFormAndReachAllItsSides) {
    using enum KZParticleShape;
    static constexpr auto isOne = [](f32 value) { return std::abs(value - 1) < 0.001f; };
    // The arguments are sizes without sign, so a sum of 0 means that all of them are 0. The
    // dimensions count the axes along which the shape extends.
    const struct {
        KZParticleShape shape;
        bool (*holds)(f32 a, f32 b, f32 c);
        u32 dimensions;
    } cases[] = {
        {Point, [](f32 a, f32 b, f32 c) { return a + b + c == 0; }, 0},
        {Line, [](f32 a, f32 b, f32 c) { return a + b == 0 && c <= 1; }, 1},
        {EllipsoidVolume, [](f32 a, f32 b, f32 c) { return std::hypot(a, b, c) < 1; }, 3},
        {EllipsoidSurface, [](f32 a, f32 b, f32 c) { return isOne(std::hypot(a, b, c)); }, 3},
        {BoxVolume,
         [](f32 a, f32 b, f32 c) {
             return std::max({a, b, c}) < 1;
         },
         3},
        {BoxSurface,
         [](f32 a, f32 b, f32 c) {
             return isOne(std::max({a, b, c}));
         },
         3},
        {Disc, [](f32 a, f32 b, f32 c) { return std::hypot(a, b) < 1 && c == 0; }, 2},
        {Ring, [](f32 a, f32 b, f32 c) { return isOne(std::hypot(a, b)) && c == 0; }, 2},
        {CylinderVolume, [](f32 a, f32 b, f32 c) { return std::hypot(a, b) < 1 && c <= 1; }, 3},
        {CylinderSurface, [](f32 a, f32 b, f32 c) { return isOne(std::hypot(a, b)) && c <= 1; }, 3},
        {RectangleOutline, [](f32 a, f32 b, f32 c) { return isOne(std::max(a, b)) && c == 0; }, 2},
    };
    const KZVector3 radii(2, 3, 5);
    // The fixed seed gives the same points in each run. The cases share the generator, so a new
    // case changes the points of those after it.
    KZParticleRandom random(1);
    for (const auto& test : cases) {
        for (u32 axis = 0; axis < 3; ++axis) {
            SCOPED_TRACE(testing::Message() << "shape " << int(test.shape) << ", axis " << axis);
            std::set<std::pair<u32, bool>> sides;
            for (u32 i = 0; i < 1000; ++i) {
                const KZVector3 point =
                    KZSampleParticleShape(test.shape, KZParticleShapeAxis(axis), radii, random);
                // The index wraps round, so axis + 1 and axis + 2 are the two directions across
                // the axis.
                const auto get = [&](u32 index) { return std::abs(point[index % 3]) / radii[index % 3]; };
                ASSERT_TRUE(test.holds(get(axis + 1), get(axis + 2), get(axis)));
                for (u32 index = 0; index < 3; ++index)
                    if (get(index) > 0.7f)
                        sides.emplace(index, point[index] > 0);
            }
            // A side is an axis with a sign, reached by a point beyond 0.7 of the radius. A disc
            // with its two dimensions has to reach 4, a box 6, and a point none.
            EXPECT_EQ(sides.size(), 2 * test.dimensions);
        }
    }
    // With a radius of 0 in z, the faces at x = 1 and x = -1 have no area. If all faces were
    // chosen equally often, some of these points would have an x of exactly 1.
    for (u32 i = 0; i < 100; ++i)
        EXPECT_LT(std::abs(KZSampleParticleShape(BoxSurface, {}, {1, 1, 0}, random).x), 1)
            << "faces without area";
}

} // namespace
