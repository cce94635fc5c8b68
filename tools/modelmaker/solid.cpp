/*
 * Builds triangle surfaces with optional bevels, and moves and joins them. MakeSolid works from
 * flat faces that share points, MakeLathe from a profile that it turns about the z axis. Both give
 * the two sides of a sharp edge separate vertices with their own normals, and a bevel is a strip
 * of triangles between these. Triangles are kept counter-clockwise from outside throughout, which
 * Transform also preserves when it mirrors.
 */
#include "tools/modelmaker/solid.h"

#include <algorithm>
#include <map>
#include <numbers>

namespace modelmaker {
namespace {

using namespace host::models;

f32 Length(Float4 v) {
    return std::sqrt(Dot(v, v));
}

// Five corners give the triangles 0 1 2, 0 2 3 and 0 3 4. Fewer than three give nothing. The order
// of the corners becomes the order of the triangles.
void AddFan(Surface& surface, const std::vector<u32>& corners) {
    for (size_t i = 2; i < corners.size(); ++i) {
        surface.triangles.insert(surface.triangles.end(), {corners[0], corners[i - 1], corners[i]});
    }
}

} // namespace

Matrix Rotation(Float4 axis, f32 degrees) {
    // A quaternion holds half the angle, hence 360 and not 180. The axis must have length 1.
    const f32 half = degrees * std::numbers::pi_v<f32> / 360;
    Float4 quaternion = axis * std::sin(half);
    quaternion[3] = std::cos(half);
    return RotationMatrix(quaternion);
}

Surface MakeSolid(const std::vector<Float4>& points, const std::vector<std::vector<u32>>& faces, f32 bevel) {
    Surface surface;
    // A directed edge of a face. It holds the face's vertices at both ends, and the face's next point after the edge.
    struct Edge {
        u32 start, end, nextPoint;
    };
    // Keyed by the points at the start and end. Neighbouring faces run along their common edge in
    // opposite directions, so the neighbour is found under the swapped key.
    std::map<std::pair<u32, u32>, Edge> edges;
    for (const std::vector<u32>& face : faces) {
        const auto count = static_cast<u32>(face.size());
        const auto first = static_cast<u32>(surface.vertices.size());
        Float4 normal = {};
        for (u32 i = 2; i < count; ++i) {
            // The sum weighs each triangle by its area, so slivers hardly affect the normal of a
            // face that is not quite flat.
            normal += Cross(points[face[i - 1]] - points[face[0]], points[face[i]] - points[face[0]]);
        }
        // A face without area, such as the top of a solid with taper 0, has no direction of its
        // own and takes cZ.
        normal = Normalise(normal, cZ);
        std::vector<u32> corners;
        for (u32 i = 0; i < count; ++i) {
            const u32 last = face[(i + count - 1) % count], next = face[(i + 1) % count];
            const Float4 here = points[face[i]], toLast = points[last] - here, toNext = points[next] - here;
            const Float4 inwards = Normalise(toLast, cX) + Normalise(toNext, cX);
            const f32 sine = Length(Cross(Normalise(toLast, cX), Normalise(toNext, cX)));
            // Short edges limit the bevel. On a square face with sides of 10 each corner moves at
            // most 4.5 along an edge, which leaves 1 between them.
            const f32 width = std::min({bevel, Length(toLast) * 0.45f, Length(toNext) * 0.45f});
            // Dividing by the sine puts the corner at the bevel's width from both edges. At a
            // right angle the sine is 1 and the corner moves by the width along each edge. The
            // minimum of 0.1 keeps very flat or pointed corners from dividing by almost 0.
            surface.vertices.push_back({here + inwards * (width / std::max(sine, 0.1f)), normal});
            corners.push_back(first + i);
            edges[{face[i], next}] = {first + i, first + (i + 1) % count, face[(i + 2) % count]};
        }
        AddFan(surface, corners);
    }
    if (bevel == 0) {
        return surface;
    }
    for (const auto& [ends, edge] : edges) {
        const auto [from, to] = ends;
        const auto opposite = edges.find({to, from});
        // Comparing the points handles each shared edge once. An edge with no neighbour gets no
        // strip.
        if (from < to && opposite != edges.end()) {
            // The strip reuses the vertices of both faces, so the shading blends from one normal
            // to the other. It runs against the first face's direction because it lies on the
            // other side of the edge.
            AddFan(surface, {edge.end, edge.start, opposite->second.end, opposite->second.start});
        }
    }
    // Bevelling leaves a gap around each point, with one corner for each face that meets there.
    for (u32 point = 0; point < points.size(); ++point) {
        std::vector<u32> gap;
        // The map is sorted by starting point, so this finds the first edge that leaves the point,
        // if there is one.
        const auto first = edges.lower_bound({point, 0});
        for (auto edge = first; edge != edges.end() && edge->first.first == point;) {
            // The walk crosses each edge to the neighbouring face and goes on with that face's
            // edge from the same point. This goes clockwise, so corners are put in front to
            // reverse it. At a box corner three faces leave one triangle.
            gap.insert(gap.begin(), edge->second.start);
            const auto opposite = edges.find({edge->first.second, point});
            edge = opposite == edges.end() ? edges.end() : edges.find({point, opposite->second.nextPoint});
            // Only a walk that returns to its start is filled. At an open border it ends without a
            // triangle.
            if (edge == first) {
                AddFan(surface, gap);
                break;
            }
        }
    }
    return surface;
}

Surface MakeLathe(const std::vector<ProfilePoint>& profile, bool isClosed, u32 slices, f32 bevel) {
    struct Rim {
        f32 radius, height, normalOut, normalUp;
    };
    struct Segment {
        f32 length, out, up; // its direction
    };
    const size_t count = profile.size();
    std::vector<Segment> segments;
    for (size_t i = 0; i < count; ++i) {
        const ProfilePoint &from = profile[i], &to = profile[(i + 1) % count];
        const f32 out = to.radius - from.radius, up = to.height - from.height;
        // The minimum avoids a division by 0 when two points of the profile coincide.
        const f32 length = std::max(std::hypot(out, up), 1e-6f);
        segments.push_back({length, out / length, up / length});
    }
    std::vector<Rim> rims;
    const auto add = [&](const ProfilePoint& point, const Segment& along, f32 inset) {
        // The normal is the direction turned to the right: a segment going straight up faces
        // outwards, one going outwards faces down.
        rims.push_back({std::max(point.radius + along.out * inset, 0.f), point.height + along.up * inset,
                        along.up, -along.out});
    };
    for (size_t i = 0; i < count; ++i) {
        const Segment &before = segments[(i + count - 1) % count], &after = segments[i];
        // The ends of an open profile use their only real segment. The one from the last point
        // back to the first counts only in a ring.
        if (!isClosed && (i == 0 || i == count - 1)) {
            add(profile[i], i == 0 ? after : before, 0);
        } else if (before.out * after.out + before.up * after.up > 0.86f) {
            const f32 out = before.out + after.out, up = before.up + after.up, length = std::hypot(out, up);
            add(profile[i], {1, out / length, up / length}, 0);
        } else {
            // A sharp point becomes two rims. With bevel 1, a drum's lower edge at radius 10 gets
            // one at radius 9 facing down and one at height 1 facing outwards. With bevel 0 both
            // lie in the same place.
            add(profile[i], before, -std::min(bevel, before.length * 0.45f));
            add(profile[i], after, std::min(bevel, after.length * 0.45f));
        }
    }
    if (isClosed) {
        // The loop below joins each rim to the next, so a ring needs its first rim again at the
        // end.
        rims.push_back(rims.front());
    }

    Surface surface;
    for (const Rim& rim : rims) {
        for (u32 slice = 0; slice < slices; ++slice) {
            const f32 turn = (static_cast<f32>(slice) + 0.5f) / static_cast<f32>(slices);
            const f32 x = std::cos(turn * 2 * std::numbers::pi_v<f32>),
                      y = std::sin(turn * 2 * std::numbers::pi_v<f32>);
            surface.vertices.push_back({Float4{rim.radius * x, rim.radius * y, rim.height, 0},
                                        Float4{rim.normalOut * x, rim.normalOut * y, rim.normalUp, 0}});
        }
    }
    for (u32 i = 0; i + 1 < rims.size(); ++i) {
        if (rims[i].radius == rims[i + 1].radius && rims[i].height == rims[i + 1].height) {
            continue; // a sharp edge without a bevel
        }
        for (u32 slice = 0; slice < slices; ++slice) {
            const u32 low = i * slices + slice, lowNext = i * slices + (slice + 1) % slices;
            // A rim of radius 0 is a single point, so the triangle with two corners on it would
            // have no area and is left out.
            if (rims[i].radius > 0) {
                surface.triangles.insert(surface.triangles.end(), {low, lowNext, lowNext + slices});
            }
            if (rims[i + 1].radius > 0) {
                surface.triangles.insert(surface.triangles.end(), {low, lowNext + slices, low + slices});
            }
        }
    }
    return surface;
}

void Transform(Surface& surface, const Matrix& matrix) {
    // Normals take the same matrix as positions, which suits rotations and mirrors. An uneven
    // scale needs inverse factors, as in MakeRound.
    for (auto& [position, normal] : surface.vertices) {
        position = TransformPoint(position, matrix);
        normal = TransformDirection(normal, matrix);
    }
    if (Determinant(matrix) < 0) {
        for (size_t i = 0; i < surface.triangles.size(); i += 3) {
            std::swap(surface.triangles[i], surface.triangles[i + 1]);
        }
    }
}

// The added triangles are shifted past the existing vertices: with 24 present, index 5 becomes 29.
// The second surface must be a different object, because it is read while the first grows.
void Append(Surface& surface, const Surface& more) {
    const auto first = static_cast<u32>(surface.vertices.size());
    surface.vertices.insert(surface.vertices.end(), more.vertices.begin(), more.vertices.end());
    for (const u32 vertex : more.triangles) {
        surface.triangles.push_back(first + vertex);
    }
}

} // namespace modelmaker
