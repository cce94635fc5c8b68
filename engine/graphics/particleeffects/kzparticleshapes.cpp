#include "engine/graphics/particleeffects/kzparticleshapes.h"

#include <array>

namespace {

// A point of the shape whose radii are all 1.
using UnitPoint = std::array<f32, 3>;

f32 NextSigned(KZParticleRandom& random) {
    return (random.NextRandom() - 0.5f) * 2.0f;
}

UnitPoint SampleEllipsoid(bool isFilled, KZParticleRandom& random) {
    const f32 around = random.NextAngle(), down = random.NextAngle();
    UnitPoint point = {std::cos(around) * std::sin(down), std::sin(around) * std::sin(down), std::cos(down)};
    for (f32& coordinate : point)
        coordinate *= isFilled ? random.NextRandom() : 1.0f;
    return point;
}

// Each face is chosen in proportion to its area.
UnitPoint SampleBoxSurface(const KZVector3& radii, KZParticleRandom& random) {
    const f32 areas[] = {radii.y * radii.z, radii.x * radii.z, radii.x * radii.y};
    f32 rest = random.NextRandom() * 2.0f * (areas[0] + areas[1] + areas[2]);
    u32 face = 0;
    for (; face < 5 && rest >= areas[face / 2]; ++face)
        rest -= areas[face / 2];
    UnitPoint point;
    for (u32 axis = 0; axis < 3; ++axis)
        point[axis] = axis != face / 2 ? NextSigned(random) : face % 2 == 0 ? 1.0f : -1.0f;
    return point;
}

UnitPoint SampleCylinder(u32 axis, bool isLong, bool isFilled, KZParticleRandom& random) {
    const f32 angle = random.NextAngle();
    if (axis > 2)
        return {};
    constexpr u32 cSineAxes[] = {2, 0, 0}, cCosineAxes[] = {1, 2, 1};
    UnitPoint point;
    point[axis] = isLong ? NextSigned(random) : 0.0f;
    point[cSineAxes[axis]] = std::sin(angle) * (isFilled ? random.NextRandom() : 1.0f);
    point[cCosineAxes[axis]] = std::cos(angle) * (isFilled ? random.NextRandom() : 1.0f);
    return point;
}

// Walks along two opposite sides and then along the other two.
UnitPoint SampleRectangle(u32 axis, const KZVector3& radii, KZParticleRandom& random) {
    u32 along = axis == 1 ? 0 : 1;
    u32 across = axis < 2 ? 2 : 0;
    f32 walked = random.NextRandom() * 4.0f * (radii[along] + radii[across]);
    if (walked >= 4.0f * radii[along]) {
        walked -= 4.0f * radii[along];
        std::swap(along, across);
    }
    const f32 sides = radii[along] != 0.0f ? walked / (2.0f * radii[along]) : 0.0f;
    UnitPoint point = {};
    point[along] = (sides < 1.0f ? sides : sides - 1.0f) * 2.0f - 1.0f;
    point[across] = sides < 1.0f ? 1.0f : -1.0f;
    return point;
}

UnitPoint SampleUnitShape(KZParticleShape shape, u32 axis, const KZVector3& radii, KZParticleRandom& random) {
    using enum KZParticleShape;
    switch (shape) {
        case Line: {
            UnitPoint point = {};
            if (axis < 3)
                point[axis] = NextSigned(random);
            return point;
        }
        case EllipsoidVolume:
        case EllipsoidSurface:
            return SampleEllipsoid(shape == EllipsoidVolume, random);
        case BoxVolume:
            return {NextSigned(random), NextSigned(random), NextSigned(random)};
        case BoxSurface:
            return SampleBoxSurface(radii, random);
        case Disc:
        case Ring:
            return SampleCylinder(axis, false, shape == Disc, random);
        case CylinderVolume:
        case CylinderSurface:
            return SampleCylinder(axis, true, shape == CylinderVolume, random);
        case RectangleOutline:
            return SampleRectangle(axis, radii, random);
        default:
            return {};
    }
}

} // namespace

KZVector3 KZSampleParticleShape(KZParticleShape shape, KZParticleShapeAxis axis, const KZVector3& radii,
                                KZParticleRandom& random) {
    const auto [x, y, z] = SampleUnitShape(shape, static_cast<u32>(axis), radii, random);
    return KZVector3(x, y, z) * radii;
}
