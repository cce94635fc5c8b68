/*
 * Small numeric types are held to exact results: random sequences, digests, packed colours and the
 * bytes of stored values. The curve test instead walks a spline in both directions and bounds the
 * number of steps, so a walk that gets stuck fails rather than hangs.
 */
#include "engine/math/kzcolor.h"
#include "engine/math/kzcurve.h"
#include "engine/math/kzdigest.h"
#include "engine/math/kzrandom.h"
#include "engine/math/kzrect.h"

#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"

#include <gtest/gtest.h>

namespace {

TEST(Random, RepeatsTheKnownSequences) {
    KZRandom random(1);
    EXPECT_EQ(random.Next(), 3945238461u);
    EXPECT_EQ(random.Next(), 2903303661u);
    EXPECT_EQ(random.Next(), 2323260170u);
    for (u32 i = 0; i < 1000; ++i) {
        // The limits are given in reverse and both are inclusive.
        const i32 value = random.NextRange(3, -3);
        EXPECT_TRUE(value >= -3 && value <= 3) << value;
    }
    // This range has 2^32 values, a count that wraps to 0 in 32 bits. The result doesn't matter,
    // only that the call returns.
    random.NextRange(INT32_MIN, INT32_MAX);

    KZMersenneTwister twister(1);
    EXPECT_NEAR(twister.NextReal(), 0.883865864, 1e-9);
    // The copy takes the state along, so both go on from the second number.
    KZMersenneTwister copy = twister;
    for (u32 i = 0; i < 1000; ++i)
        ASSERT_EQ(twister.NextU32(), copy.NextU32());
}

TEST(Digest, IsTheSameInPieces) {
    // The 20 bytes contain no zero, so building the string from a literal doesn't cut them short.
    std::string expected = "\xdd\xf6\x49\x53\x35\x2b\xe5\x0f\xdc\x5b\x4b\x12\x1d\x7d\xa6\x05\xfb\xb5\xab\xe9";
    u8 digest[cDigestSize];
    ComputeSHA1("abc", 3, digest);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(digest), cDigestSize), expected);

    KZDigest pieces;
    // The split at "a" and "bc" must not show in the digest.
    pieces.Add("a", 1);
    pieces.Add("bc", 2);
    pieces.Finish(digest);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(digest), cDigestSize), expected);
}

TEST(Color, PacksAndClamps) {
    KZColor color;
    // Alpha is the highest byte: 0x80 is alpha, 0xFF red, 0x40 green and 0x00 blue.
    color.SetFromARGB(0x80FF4000);
    EXPECT_EQ(color, (KZColor{1, 64 / 255.0f, 0, 128 / 255.0f}));
    EXPECT_EQ(color.GetARGB(), 0x80FF4000u);
    // 7 clamps to 0xFF and -1 to 0, while 0.5 * 255 = 127.5 rounds up to 0x80.
    EXPECT_EQ((KZColor{7, -1, 0.5f, 1}).GetARGB(), 0xFFFF0080u);
}

TEST(StoredForms, AreExact) {
    KZSerializeContext context;
    KZStream stream;
    ASSERT_TRUE(stream.AllocateBuffer(16));
    KZRectInt rect{1, 2, 3, 4};
    ASSERT_TRUE(rect.Serialize(&stream, true, true));
    // The numbers are stored big endian, and within each pair the second comes first: 2, 1, 4, 3.
    const u8 swapped[16] = {0, 0, 0, 2, 0, 0, 0, 1, 0, 0, 0, 4, 0, 0, 0, 3};
    EXPECT_EQ(std::memcmp(stream.GetBuffer(), swapped, 16), 0);
    // The first write filled all 16 bytes, so another has no room.
    EXPECT_FALSE(rect.Serialize(&stream, true, true));

    stream.SetPosition(0);
    const f32 number = 7;
    stream.Write(&number, 4);
    const struct {
        const char* mName;
        KZVector3 mExpected;
    } members[] = {{"x", {7, 2, 3}}, {"z", {1, 2, 7}}, {"w", {1, 2, 3}}, {"", {1, 2, 3}}, {"xy", {1, 2, 3}}};
    for (const auto& member : members) {
        KZVector3 vector(1, 2, 3);
        stream.SetPosition(0);
        // Only a name of one known component reads the number. For the others the call returns
        // false and the vector stays 1, 2, 3, so the expected result follows from the expected
        // vector.
        EXPECT_EQ(vector.SerializeMember(&context, member.mName, &stream, false),
                  member.mExpected != KZVector3(1, 2, 3));
        EXPECT_EQ(vector, member.mExpected) << member.mName;
    }
}

TEST(Curve, EveryWalkEnds) {
    KZMultipointSplineBaseCurve<KZVector3, KZCatmullRomImpl<KZVector3>> curve;
    EXPECT_EQ(curve.GetParameterAtDistance(0, 1), 0);

    // Four equal points in a row make segments without length, where the parameter has to move on
    // although no distance is covered.
    const KZVector3 points[] = {{0, 0, 0},  {10, 0, 0},  {10, 0, 0}, {10, 0, 0},
                                {10, 0, 0}, {10, 20, 0}, {0, 20, 5}};
    for (const KZVector3& point : points)
        curve.AddControlPoint(point);
    curve.MarkChanged();
    for (u32 i = 0; i < std::size(points); ++i)
        EXPECT_LT((curve.GetPosition(static_cast<f32>(i)) - points[i]).Length(), 1e-5f);

    for (const f32 step : {0.25f, -0.25f}) {
        f32 t = step > 0 ? 0 : curve.GetMaxParameter();
        // The opposite end: the maximum when walking forwards, 0 when walking back.
        const f32 end = curve.GetMaxParameter() - t;
        u32 steps = 0;
        // Compares exactly, so the last step must land on the end and not pass it. The limit of
        // 1000 stops a walk that never arrives.
        while (t != end && steps < 1000) {
            const KZVector3 before = curve.GetPosition(t);
            t = curve.GetParameterAtDistance(t, step);
            EXPECT_LT((curve.GetPosition(t) - before).Length(), 0.3f);
            ++steps;
        }
        // Straight lines between the points measure 10 + 20 + 11.2 = 41.2, or about 165 steps of
        // 0.25. The curve is somewhat longer.
        EXPECT_GT(steps, 160u);
        EXPECT_LT(steps, 200u);
    }
}

} // namespace
