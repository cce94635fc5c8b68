/*
 * Matrices and placements are checked mostly by going there and back: angles are recovered from a
 * rotation, a point passes through a projection and its inverse, and a placement is rebuilt from
 * its matrix or from its stored bytes. Vectors are rows, so the left matrix of a product applies
 * first.
 */
#include "engine/math/kzplacement.h"

#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

// Compares the distance between the two points, not each component on its own.
void ExpectNear(const KZVector3& a, const KZVector3& b, f32 tolerance = 1e-5f) {
    EXPECT_LT((a - b).Length(), tolerance)
        << a.x << " " << a.y << " " << a.z << " for " << b.x << " " << b.y << " " << b.z;
}

void ExpectNear(const KZMatrix44& a, const KZMatrix44& b, f32 tolerance = 1e-5f) {
    for (u32 i = 0; i < 16; ++i)
        EXPECT_NEAR(a.m[i / 4][i % 4], b.m[i / 4][i % 4], tolerance)
            << "row " << i / 4 << " column " << i % 4;
}

TEST(Matrix, EulerAnglesComeBack) {
    KZMatrix44 rotation;
    rotation.SetRotationFromEuler(0.3f, 0.5f, -0.7f);
    const auto& m = rotation.m;
    // These three formulas fit a turn about Z first, then X, then Y, so they fix the order as well
    // as the angles. The arcsine limits the first angle to 90 degrees either way.
    EXPECT_NEAR(std::asin(-m[2][1]), 0.3f, 1e-6f);
    EXPECT_NEAR(std::atan2(m[2][0], m[2][2]), 0.5f, 1e-6f);
    EXPECT_NEAR(std::atan2(m[0][1], m[1][1]), -0.7f, 1e-6f);

    // Each angle turns the way that a rotation about its axis does.
    const KZVector3 axes[3] = {KZVector3::cUnitX, KZVector3::cUnitY, KZVector3::cUnitZ};
    for (const KZVector3& axis : axes) {
        KZMatrix44 aboutAxis;
        aboutAxis.SetRotationAboutAxis(axis, 0.4f);
        // Two of the three products are zero, so just one angle is tested at a time.
        rotation.SetRotationFromEuler(0.4f * axis.x, 0.4f * axis.y, 0.4f * axis.z);
        ExpectNear(aboutAxis, rotation);
    }
    // The loop ended with the turn about Z, which takes +X towards +Y.
    ExpectNear(rotation.GetXAxis(), {std::cos(0.4f), std::sin(0.4f), 0});
}

TEST(Matrix, InverseUndoesProjectionsAndSurvivesSingularOnes) {
    KZPlacement camera;
    camera.mPosition = {300, -20, 80};
    camera.SetOrientation(KZVector3(1, 2, -0.5f).GetNormalized(), KZVector3::cUnitZ);
    // The second row copies y into w, so the camera looks along +Y and TransformCoord divides by
    // the depth.
    const KZMatrix44 projection(1.2f, 0, 0, 0, 0, 0, 1.0001f, 1, 0, 1.8f, 0, 0, 0, 0, -1.0001f, 0);
    const KZMatrix44 viewProjection = camera.GetViewMatrix() * projection;
    const KZVector3 point(350, 90, 40);
    // The point lies about 127 units in front of the camera, where single precision loses digits
    // in the division, hence the wide tolerance.
    ExpectNear(XMMatrixInverse(viewProjection).TransformCoord(viewProjection.TransformCoord(point)), point,
               0.05f);
    ExpectNear(camera.GetViewMatrix() * camera.mMatrix, KZMatrix44::GetIdentity(), 1e-4f);

    // The third row is twice the first, so the determinant is zero. The identity is expected in
    // place of infinities.
    const KZMatrix44 flat(0.1f, 0.2f, 0.3f, 0, 0.7f, 0.1f, 0.3f, 0, 0.2f, 0.4f, 0.6f, 0, 4, 5, 6, 1);
    ExpectNear(XMMatrixInverse(flat), KZMatrix44::GetIdentity());
}

TEST(Placement, KeepsWhatAMatrixSays) {
    KZPlacement parent;
    parent.mPosition = {10, 20, 30};
    parent.mScale = {2, 2, 2};
    parent.SetOrientation(KZVector3(1, 1, 0).GetNormalized(), KZVector3::cUnitZ);
    KZPlacement local;
    local.mPosition = {1, 2, 3};
    local.mScale = {1, 3, 0.5f};
    local.SetOrientation(KZVector3(0, 1, 1).GetNormalized(), KZVector3::cUnitZ);

    KZPlacement placement;
    // The uneven local scale leaves the product's axes no longer at right angles, which a rotation
    // and a scale can't express. The matrix itself must still come back.
    placement.SetFromMatrix(parent.mMatrix * local.mMatrix);
    ExpectNear(placement.mMatrix, parent.mMatrix * local.mMatrix, 1e-4f);

    KZMatrix44 flat;
    // An axis without length gives no direction, so up falls back to +Z while the scale keeps the
    // 0.
    flat.SetZAxis({});
    placement.SetFromMatrix(flat);
    EXPECT_EQ(placement.mUp, KZVector3::cUnitZ);
    EXPECT_EQ(placement.mScale, KZVector3(1, 1, 0));
}

TEST(Placement, LooksStraightUp) {
    const ExpectedAssertions expected;
    KZPlacement placement;
    // Forward and up are parallel, so their cross product is zero and gives no right vector. The
    // checks accept whichever right vector is chosen, if the three axes stay perpendicular and in
    // order.
    placement.SetOrientation(KZVector3::cUnitZ, KZVector3::cUnitZ);
    EXPECT_EQ(placement.mForward, KZVector3::cUnitZ);
    EXPECT_NEAR(placement.mRight.Length(), 1.0f, 1e-6f);
    ExpectNear(placement.mRight.Cross(placement.mForward), placement.mUp);
    EXPECT_NEAR(placement.mRight.Dot(placement.mForward), 0.0f, 1e-6f);
}

TEST(Placement, IsStoredAsPositionForwardAndScale) {
    KZPlacement placement;
    placement.mPosition = {1, 2, 3};
    placement.mScale = {4, 5, 6};
    placement.SetOrientation(KZVector3::cUnitX, KZVector3::cUnitZ);

    KZSerializeContext context;
    KZStream stream;
    // Room for exactly nine floats. Up isn't stored, so only an upright placement like this one
    // comes back whole, and the second read at the end must fail for lack of bytes.
    ASSERT_TRUE(stream.AllocateBuffer(36));
    ASSERT_TRUE(placement.Serialize(&context, &stream, true));
    const f32 expected[9] = {1, 2, 3, 1, 0, 0, 4, 5, 6};
    EXPECT_EQ(std::memcmp(stream.GetBuffer(), expected, sizeof expected), 0);

    KZPlacement read;
    stream.SetPosition(0);
    ASSERT_TRUE(read.Serialize(&context, &stream, false));
    ExpectNear(read.mMatrix, placement.mMatrix);
    EXPECT_FALSE(read.Serialize(&context, &stream, false));
}

} // namespace
