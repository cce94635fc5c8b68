#pragma once

#include "engine/math/kzvector.h"

// A rotation as a unit quaternion. Positive angles turn counter-clockwise about the axis.
struct KZQuaternion {
    f32 x = 0, y = 0, z = 0, w = 1;

    static KZQuaternion FromAxisAngle(const KZVector3& unitAxis, f32 radians) {
        const f32 sine = std::sin(radians * 0.5f);
        return {unitAxis.x * sine, unitAxis.y * sine, unitAxis.z * sine, std::cos(radians * 0.5f)};
    }
};
