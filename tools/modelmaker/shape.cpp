/*
 * Turns the rest of a text line into the finished surface of one solid. ReadSolid gets the options
 * from ReadShape, lets MakeUpright build the solid standing on height 0 around the z axis, and
 * then turns, places, mirrors and repeats it. Flat-sided kinds go through MakeExtruded to
 * MakeSolid, round ones through MakeRound to MakeLathe. Wrong input throws a Mistake while the
 * line is read, so the building steps rely on the ranges checked there. CheckSolid has to come
 * first, because MakeUpright takes a kind that it does not know for a ball.
 */
#include "tools/modelmaker/shape.h"

#include <algorithm>
#include <numbers>
#include <optional>

namespace modelmaker {
namespace {

using namespace host::models;

// The options of a solid, with their defaults.
struct Shape {
    std::string kind;
    // Pairs in one flat list, as factors of the size. An outline from x -0.5 to 0.5 spans the full
    // width, and a profile radius of 0.5 reaches half of it.
    std::vector<f32> numbers; // of an outline or profile
    // Turn is in degrees about x, y and z. Taper scales the top against the bottom and lean shifts
    // it, both in x and y only.
    Float4 size = {1, 1, 1, 0}, place = {}, turn = {}, taper = {1, 1, 0, 0}, lean = {};
    std::string along = "z";
    std::optional<Matrix> mirror;
    // The hole is a diameter, like the size. A bevel below 0 leaves the width to MakeUpright.
    f32 hole = 0, bevel = -1;
    // With 0 sides the number depends on the kind and radius. Around counts the first solid too,
    // so 1 adds no copy.
    u32 sides = 0, around = 1;
};

u32 Count(Line& line, const char* what, u32 least, u32 most) {
    const f32 number = line.Number(what);
    // The range is tested before the cast, because casting a negative or too large float to u32 is
    // undefined.
    if (number != std::floor(number) || number < static_cast<f32>(least) || number > static_cast<f32>(most)) {
        throw Mistake{std::string(what) + " must be a whole number from " + std::to_string(least) + " to " +
                      std::to_string(most)};
    }
    return static_cast<u32>(number);
}

std::string ReadAxis(Line& line) {
    const std::string axis = line.Word("x or y");
    if (axis != "x" && axis != "y") {
        throw Mistake{"x or y is expected, not \"" + axis + "\""};
    }
    return axis;
}

// Rejects an option that does not apply to this kind of solid.
void CheckWord(const std::string& kind, const std::string& word) {
    // A word that is not listed passes, and ReadShape decides about it. The kinds are searched as
    // plain text, so no kind's name may be part of another's.
    constexpr std::pair<std::string_view, std::string_view> cKinds[] = {
        {"outline", "plate"},
        {"profile", "lathe"},
        {"hole", "drum"},
        {"lean", "box plate prism"},
        {"taper", "box plate prism drum"},
        {"sides", "prism drum ball dome lathe"}};
    for (const auto& [own, kinds] : cKinds) {
        if (word == own && kinds.find(kind) == kinds.npos) {
            throw Mistake{"a " + kind + " has no " + word};
        }
    }
}

// Outlines and profiles may be given in either direction.
void MakeCounterClockwise(std::vector<f32>& pairs) {
    // Twice the signed area, negative for a clockwise order: (0, 0), (0, 1), (1, 0) gives -1.
    f32 area = 0;
    for (size_t i = 0; i < pairs.size(); i += 2) {
        const size_t next = (i + 2) % pairs.size();
        area += pairs[i] * pairs[next + 1] - pairs[next] * pairs[i + 1];
    }
    if (area < 0) {
        // Reversing the flat list also turns each pair round: x0 y0 x1 y1 becomes y1 x1 y0 x0, and
        // the swaps make x1 y1 x0 y0 of it.
        std::ranges::reverse(pairs);
        for (size_t i = 0; i < pairs.size(); i += 2) {
            std::swap(pairs[i], pairs[i + 1]);
        }
    }
}

// Takes the options in any order. A repeated option replaces the earlier one, except that outline
// and profile numbers are appended. Checks on the whole shape therefore wait until the line has
// ended.
Shape ReadShape(const std::string& kind, Line& line) {
    Shape shape;
    shape.kind = kind;
    bool hasSize = false;
    while (!line.IsAtEnd()) {
        const std::string word = line.Word("");
        CheckWord(kind, word);
        if (word == "size") {
            shape.size = line.Point("size");
            hasSize = true;
        } else if (word == "outline" || word == "profile") {
            while (line.IsNextNumber()) {
                shape.numbers.push_back(line.Number(""));
            }
        } else if (word == "at") {
            shape.place = line.Point("place");
        } else if (word == "turn") {
            shape.turn = line.Point("turn");
        } else if (word == "taper" || word == "lean") {
            const f32 x = line.Number(word.c_str()), y = line.Number(word.c_str());
            (word == "taper" ? shape.taper : shape.lean) = Float4{x, y, 0, 0};
        } else if (word == "along") {
            shape.along = ReadAxis(line);
        } else if (word == "mirror") {
            shape.mirror = ReadMirror(line);
        } else if (word == "hole") {
            shape.hole = line.Number("hole");
        } else if (word == "bevel") {
            shape.bevel = line.Number("bevel");
        } else if (word == "sides") {
            shape.sides = Count(line, "sides", 3, 64);
        } else if (word == "around") {
            shape.around = Count(line, "around", 1, 64);
        } else {
            throw Mistake{"\"" + word + "\" is no word for a solid"};
        }
    }
    if (!hasSize || std::min({shape.size[0], shape.size[1], shape.size[2]}) <= 0) {
        throw Mistake{"a solid needs a size above 0"};
    }
    if (shape.hole >= shape.size[0]) {
        throw Mistake{"the hole must be smaller than the solid"};
    }
    if ((kind == "plate" || kind == "lathe") && (shape.numbers.size() < 6 || shape.numbers.size() % 2 != 0)) {
        throw Mistake{"a " + kind + " needs three pairs of numbers or more after " +
                      (kind == "plate" ? "outline" : "profile")};
    }
    if (shape.taper[0] < 0 || shape.taper[1] < 0) {
        throw Mistake{"taper must not be below 0"};
    }
    // This relies on the even count checked above. It puts the axis on the left of a lathe's
    // profile, as MakeLathe needs it. Kinds without numbers pass an empty list, which stays empty.
    MakeCounterClockwise(shape.numbers);
    if (kind == "lathe") {
        for (size_t i = 0; i < shape.numbers.size(); i += 2) {
            const bool isEnd = i == 0 || i + 2 == shape.numbers.size();
            if (isEnd ? shape.numbers[i] != 0 : shape.numbers[i] < 0) {
                throw Mistake{"a profile begins and ends at radius 0 and is never below it"};
            }
        }
    }
    return shape;
}

// Extrudes an outline to the shape's height.
Surface MakeExtruded(const Shape& shape, const std::vector<Float4>& outline, f32 bevel) {
    const auto count = static_cast<u32>(outline.size());
    std::vector<Float4> points = outline;
    std::vector<std::vector<u32>> faces(2);
    for (u32 i = 0; i < count; ++i) {
        points.push_back(outline[i] * shape.taper + shape.lean + shape.size[2] * cZ);
        // The bottom is seen from below, so its points go in backwards to be counter-clockwise
        // from outside.
        faces[0].insert(faces[0].begin(), i);
        faces[1].push_back(count + i);
        faces.push_back({i, (i + 1) % count, count + (i + 1) % count, count + i});
    }
    return MakeSolid(points, faces, bevel);
}

// Returns the number of sides that approximate a circle. Small solids get fewer, because there are many of them.
u32 CountSides(const Shape& shape, f32 radius) {
    // Radius 5 gives 5 + 4 = 9 sides, and radius 1 is raised to the minimum of 6.
    return shape.sides ? shape.sides : std::clamp(5 + static_cast<u32>(radius * 0.8f), 6u, 20u);
}

Surface MakeRound(const Shape& shape, const std::vector<ProfilePoint>& profile, bool isClosed, f32 bevel) {
    const f32 radius = std::ranges::max(profile, {}, &ProfilePoint::radius).radius;
    Surface surface = MakeLathe(profile, isClosed, CountSides(shape, radius), bevel);
    const Float4 stretch = {1, shape.size[1] / shape.size[0], 1, 0};
    // Normals need the inverse of the stretch to stay perpendicular to the surface. A size of 20
    // by 10 halves y in the positions and doubles it in the normals.
    const Float4 shrink = {1, shape.size[0] / shape.size[1], 1, 0};
    for (Surface::Vertex& vertex : surface.vertices) {
        vertex.position *= stretch;
        vertex.normal = Normalise(vertex.normal * shrink, cZ);
    }
    return surface;
}

Surface MakeUpright(const Shape& shape) {
    const f32 x = shape.size[0] / 2, y = shape.size[1] / 2, z = shape.size[2];
    const f32 smallest = std::min({shape.size[0], shape.size[1], z}),
              largest = std::max({shape.size[0], shape.size[1], z});
    // A bevel that is narrower than a pixel only sparkles, and it nearly quadruples the triangles of a box.
    constexpr f32 cNarrowestBevel = 1.2f;
    // A box of 40 by 30 by 20 gets min(2, 4) = 2. A cube of 20 gets only 1, which is too narrow,
    // so its edges stay sharp unless the line sets a bevel.
    const f32 fitting = std::min(largest * 0.05f, smallest * 0.2f);
    const f32 bevel = shape.bevel >= 0 ? shape.bevel : fitting >= cNarrowestBevel ? fitting : 0;

    if (shape.kind == "box") {
        return MakeExtruded(
            shape, {Float4{-x, -y, 0, 0}, Float4{x, -y, 0, 0}, Float4{x, y, 0, 0}, Float4{-x, y, 0, 0}},
            bevel);
    }
    if (shape.kind == "plate") {
        std::vector<Float4> outline;
        for (size_t i = 0; i < shape.numbers.size(); i += 2) {
            outline.push_back(Float4{shape.numbers[i], shape.numbers[i + 1], 0, 0} * shape.size);
        }
        // Plates are bevelled only on request, since the default of -1 becomes 0 here. The same
        // holds for lathes.
        return MakeExtruded(shape, outline, std::max(shape.bevel, 0.f));
    }
    if (shape.kind == "prism") {
        const u32 sides = shape.sides ? shape.sides : 8;
        const f32 step = 2 * std::numbers::pi_v<f32> / static_cast<f32>(sides);
        std::vector<Float4> outline;
        for (u32 i = 0; i < sides; ++i) {
            // The half step turns a flat side towards x, and the reach moves the flats, not the
            // corners, out to the radius. With 8 sides the first corner is at 22.5 degrees and its
            // x is exactly half the width.
            const f32 angle = step * (static_cast<f32>(i) + 0.5f), reach = 1 / std::cos(step / 2);
            outline.push_back(Float4{std::cos(angle) * x, std::sin(angle) * y, 0, 0} * reach);
        }
        return MakeExtruded(shape, outline, bevel);
    }
    if (shape.kind == "drum") {
        const f32 top = x * shape.taper[0], hole = shape.hole / 2;
        if (hole > 0) {
            // Closing the profile from its last point to its first forms the inner wall. With size
            // 20, hole 10 and taper 0.4 the top radius is 4, so the hole narrows there from 5 to
            // 3.6 and stays inside.
            return MakeRound(shape, {{hole, 0}, {x, 0}, {top, z}, {std::min(hole, top * 0.9f), z}}, true,
                             bevel);
        }
        return MakeRound(shape, {{0, 0}, {x, 0}, {top, z}, {0, z}}, false, bevel);
    }
    std::vector<ProfilePoint> profile;
    if (shape.kind == "lathe") {
        for (size_t i = 0; i < shape.numbers.size(); i += 2) {
            profile.push_back({shape.numbers[i] * shape.size[0], shape.numbers[i + 1] * z});
        }
        return MakeRound(shape, profile, false, std::max(shape.bevel, 0.f));
    }
    // A ball from its lowest point, a dome from the middle of its floor.
    const u32 steps = std::max(CountSides(shape, x) / 4, 2u); // of a quarter circle
    const bool isDome = shape.kind == "dome";
    // The angle goes from straight down to straight up. A dome of radius 12 has 14 sides and 3
    // steps, so it starts at step 3 and gets the radii 12, 10.4, 6 and 0.
    for (u32 i = isDome ? steps : 0; i <= 2 * steps; ++i) {
        const f32 angle = std::numbers::pi_v<f32> * static_cast<f32>(i) / (2 * steps);
        const f32 height = isDome ? -std::cos(angle) * z : (1 - std::cos(angle)) * z / 2;
        // The sine of a rounded pi is not exactly 0, but MakeLathe recognises the axis by a radius
        // of 0.
        profile.push_back({i == 2 * steps ? 0 : std::sin(angle) * x, height});
    }
    if (isDome) {
        profile.insert(profile.begin(), {0, 0});
    }
    return MakeRound(shape, profile, false, bevel);
}

} // namespace

Matrix ReadMirror(Line& line) {
    Matrix matrix;
    // One negated row makes the determinant negative, by which Transform knows that the triangles
    // must be turned round.
    matrix.rows[ReadAxis(line) == "x" ? 0 : 1] *= -1.f;
    return matrix;
}

void CheckSolid(const std::string& kind) {
    constexpr std::string_view cKinds[] = {"box", "drum", "prism", "ball", "dome", "plate", "lathe"};
    if (std::ranges::find(cKinds, kind) == std::end(cKinds)) {
        throw Mistake{"\"" + kind + "\" is neither a solid nor bone or mesh"};
    }
}

Surface ReadSolid(const std::string& kind, Line& line) {
    const Shape shape = ReadShape(kind, line);
    Surface surface = MakeUpright(shape);
    Matrix matrix;
    if (shape.along != "z") {
        // Both rotations lay the upright z axis down so that the solid's top points along positive
        // y or x.
        matrix = shape.along == "y" ? Rotation(cX, -90) : Rotation(cY, 90);
    }
    matrix = matrix * Rotation(cX, shape.turn[0]) * Rotation(cY, shape.turn[1]) * Rotation(cZ, shape.turn[2]);
    // The place is added after the rotations, so the solid turns about the middle of its base and
    // not about the bone.
    matrix.rows[3] += shape.place;
    Transform(surface, matrix);
    // The mirror acts on the placed solid, so a solid at x 10 gets its twin at x -10.
    if (shape.mirror) {
        Surface other = surface;
        Transform(other, *shape.mirror);
        Append(surface, other);
    }
    // The copies are made from this one, because the surface itself grows in the loop. It includes
    // the mirrored twin, so a mirrored solid with around 4 yields eight.
    const Surface single = surface;
    for (u32 i = 1; i < shape.around; ++i) {
        Surface other = single;
        Transform(other, Rotation(cZ, 360.f * static_cast<f32>(i) / static_cast<f32>(shape.around)));
        Append(surface, other);
    }
    return surface;
}

} // namespace modelmaker
