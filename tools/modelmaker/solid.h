#pragma once

#include "host/models/matrix.h"

#include <vector>

// Solids with bevelled edges. A bevel is one flat strip whose normals run from one side to the other, so that
// an edge catches the light like a round one at the cost of two triangles.

namespace modelmaker {

using host::models::Float4;

using host::models::Matrix;

// The rotation is counter-clockwise when seen from the tip of the axis.
Matrix Rotation(Float4 axis, f32 degrees);

struct Surface {
    struct Vertex {
        Float4 position, normal;
    };
    std::vector<Vertex> vertices;
    std::vector<u32> triangles; // three vertices each, counter-clockwise from outside
};

// Builds a convex or nearly convex solid from flat faces. Each face lists its points counter-clockwise as seen from
// outside.
Surface MakeSolid(const std::vector<Float4>& points, const std::vector<std::vector<u32>>& faces, f32 bevel);

struct ProfilePoint {
    f32 radius, height;
};

// A profile turned about the upright axis. Going along it, the outside is on the right. Edges sharper than a
// third of a right angle are bevelled, others are smooth. A closed profile makes a ring.
Surface MakeLathe(const std::vector<ProfilePoint>& profile, bool isClosed, u32 slices, f32 bevel);

void Transform(Surface& surface, const Matrix& matrix);
void Append(Surface& surface, const Surface& more);

} // namespace modelmaker
