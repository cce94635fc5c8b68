#include "tools/modelmaker/description.h"

#include "tools/modelmaker/source.h"

#include <algorithm>
#include <map>
#include <numbers>
#include <optional>

namespace modelmaker {
namespace {

using namespace host::models;

// Ways in which a solid can be told, with what counts when nothing is said.
struct Shape {
    std::string kind;
    std::vector<f32> numbers; // of an outline or profile
    Float4 size = {1, 1, 1, 0}, place = {}, turn = {}, taper = {1, 1, 0, 0}, lean = {};
    std::string along = "z", mirror;
    f32 hole = 0, bevel = -1;
    u32 sides = 0, around = 1;
    bool isOpen = false;
};

u32 Count(Line& line, const char* what, u32 least, u32 most) {
    const f32 number = line.Number(what);
    if (number != std::floor(number) || number < static_cast<f32>(least) || number > static_cast<f32>(most)) {
        throw Mistake{std::string(what) + " must be a whole number from " + std::to_string(least) + " to " +
                      std::to_string(most)};
    }
    return static_cast<u32>(number);
}

std::string Axis(Line& line, const char* what) {
    const std::string axis = line.Word(what);
    if (axis != "x" && axis != "y") {
        throw Mistake{std::string(what) + " must be x or y, not \"" + axis + "\""};
    }
    return axis;
}

Shape ReadShape(const std::string& kind, Line& line) {
    Shape shape;
    shape.kind = kind;
    bool hasSize = false;
    while (!line.IsAtEnd()) {
        const std::string word = line.Word("");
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
            shape.along = Axis(line, "along");
        } else if (word == "mirror") {
            shape.mirror = Axis(line, "mirror");
        } else if (word == "hole") {
            shape.hole = line.Number("hole");
        } else if (word == "bevel") {
            shape.bevel = line.Number("bevel");
        } else if (word == "sides") {
            shape.sides = Count(line, "sides", 3, 64);
        } else if (word == "around") {
            shape.around = Count(line, "around", 1, 64);
        } else if (word == "open") {
            shape.isOpen = true;
        } else {
            throw Mistake{"\"" + word + "\" is no word for a solid"};
        }
    }
    const bool hasNumbers = kind == "plate" || kind == "lathe";
    if (!hasSize || std::min({shape.size[0], shape.size[1], shape.size[2]}) <= 0) {
        throw Mistake{"a solid needs a size above 0"};
    }
    if (hasNumbers && (shape.numbers.size() < 4 || shape.numbers.size() % 2 != 0)) {
        throw Mistake{"a " + kind + " needs pairs of numbers after " +
                      (kind == "plate" ? "outline" : "profile")};
    }
    return shape;
}

// An outline drawn up to the shape's height.
Surface MakeExtruded(const Shape& shape, const std::vector<Float4>& outline, f32 bevel) {
    const auto count = static_cast<u32>(outline.size());
    std::vector<Float4> points = outline;
    std::vector<std::vector<u32>> faces(2);
    for (u32 i = 0; i < count; ++i) {
        points.push_back(outline[i] * shape.taper + shape.lean + shape.size[2] * cZ);
        faces[0].insert(faces[0].begin(), i);
        faces[1].push_back(count + i);
        faces.push_back({i, (i + 1) % count, count + (i + 1) % count, count + i});
    }
    if (shape.isOpen) {
        faces.erase(faces.begin(), faces.begin() + 2);
    }
    return MakeSolid(points, faces, bevel);
}

Surface MakeRound(const Shape& shape, const std::vector<ProfilePoint>& profile, bool isClosed, f32 bevel) {
    const f32 radius = std::ranges::max(profile, {}, &ProfilePoint::radius).radius;
    const u32 slices = shape.sides ? shape.sides : std::clamp(10 + static_cast<u32>(radius), 12u, 24u);
    Surface surface = MakeLathe(profile, isClosed, slices, bevel);
    const Float4 stretch = {1, shape.size[1] / shape.size[0], 1, 0};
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
    const f32 bevel = shape.bevel >= 0 ? shape.bevel : std::min(largest * 0.05f, smallest * 0.2f);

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
        return MakeExtruded(shape, outline, shape.bevel >= 0 ? shape.bevel : std::min(z * 0.2f, 1.f));
    }
    if (shape.kind == "prism") {
        const u32 sides = shape.sides ? shape.sides : 8;
        const f32 step = 2 * std::numbers::pi_v<f32> / static_cast<f32>(sides);
        std::vector<Float4> outline;
        for (u32 i = 0; i < sides; ++i) {
            const f32 angle = step * (static_cast<f32>(i) + 0.5f), reach = 1 / std::cos(step / 2);
            outline.push_back(Float4{std::cos(angle) * x, std::sin(angle) * y, 0, 0} * reach);
        }
        return MakeExtruded(shape, outline, bevel);
    }
    if (shape.kind == "drum") {
        const f32 top = x * shape.taper[0], hole = shape.hole / 2;
        if (hole > 0) {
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
        return MakeRound(shape, profile, false, shape.bevel >= 0 ? shape.bevel : 0.5f);
    }
    // A ball from its lowest point, a dome from the middle of its floor.
    constexpr u32 cSteps = 6;
    const bool isDome = shape.kind == "dome";
    for (u32 i = isDome ? cSteps : 0; i <= 2 * cSteps; ++i) {
        const f32 angle = std::numbers::pi_v<f32> * static_cast<f32>(i) / (2 * cSteps);
        const f32 height = isDome ? -std::cos(angle) * z : (1 - std::cos(angle)) * z / 2;
        profile.push_back({i == 2 * cSteps ? 0 : std::sin(angle) * x, height});
    }
    if (isDome) {
        profile.insert(profile.begin(), {0, 0});
    }
    return MakeRound(shape, profile, false, bevel);
}

void Transform(Surface& surface, const Matrix& matrix) {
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

void Append(Surface& surface, const Surface& more) {
    const auto first = static_cast<u32>(surface.vertices.size());
    surface.vertices.insert(surface.vertices.end(), more.vertices.begin(), more.vertices.end());
    for (const u32 vertex : more.triangles) {
        surface.triangles.push_back(first + vertex);
    }
}

Matrix Mirror(const std::string& axis) {
    Matrix matrix;
    matrix.rows[axis == "x" ? 0 : 1] *= -1.f;
    return matrix;
}

// Relative to the bone.
Surface MakeSurface(const Shape& shape) {
    Surface surface = MakeUpright(shape);
    Matrix matrix;
    if (shape.along != "z") {
        matrix = shape.along == "y" ? Rotation(cX, -90) : Rotation(cY, 90);
    }
    matrix = matrix * Rotation(cX, shape.turn[0]) * Rotation(cY, shape.turn[1]) * Rotation(cZ, shape.turn[2]);
    matrix.rows[3] += shape.place;
    Transform(surface, matrix);
    if (!shape.mirror.empty()) {
        Surface other = surface;
        Transform(other, Mirror(shape.mirror));
        Append(surface, other);
    }
    const Surface single = surface;
    for (u32 i = 1; i < shape.around; ++i) {
        Surface other = single;
        Transform(other, Rotation(cZ, 360.f * static_cast<f32>(i) / static_cast<f32>(shape.around)));
        Append(surface, other);
    }
    return surface;
}

using Colours = std::map<std::string, Float4>;

Colours ReadColours(const std::filesystem::path& model, std::vector<std::string>& errors,
                    std::vector<std::filesystem::path>& inputs) {
    std::filesystem::path folder = std::filesystem::absolute(model).parent_path();
    while (!std::filesystem::exists(folder / "palette.txt")) {
        if (folder == folder.parent_path()) {
            errors.push_back(model.string() + ": there is no palette.txt in its folder or above");
            return {};
        }
        folder = folder.parent_path();
    }
    inputs.push_back(folder / "palette.txt");
    std::vector<std::vector<std::string>> rows;
    size_t columns = 0;
    ReadLines(inputs.back(), errors, [&](Line& line) {
        std::vector<std::string>& row = rows.emplace_back();
        while (!line.IsAtEnd()) {
            row.push_back(line.Word(""));
        }
        columns = std::max(columns, row.size());
    });
    Colours colours;
    for (size_t y = 0; y < rows.size(); ++y) {
        for (size_t x = 0; x < rows[y].size(); ++x) {
            colours[rows[y][x]] = Float4{(static_cast<f32>(x) + 0.5f) / static_cast<f32>(columns),
                                         (static_cast<f32>(y) + 0.5f) / static_cast<f32>(rows.size()), 0, 0};
        }
    }
    return colours;
}

class Reader {
public:
    Reader(const Colours& colours, Description& description) : mColours(colours), mDescription(description) {}

    void Read(Line& line) {
        while (!mOpenBones.empty() && line.GetIndent() <= mOpenBones.back().indent) {
            mOpenBones.pop_back();
        }
        const std::string kind = line.Word("");
        if (kind == "bone") {
            ReadBone(line);
        } else if (kind == "mesh") {
            mDescription.meshes.push_back(line.Word("the mesh's name"));
        } else {
            ReadSolid(kind, line);
        }
    }

private:
    struct OpenBone {
        u32 indent;
        i32 bone;
    };

    i32 FindBone(const std::string& name) const {
        const auto found = std::ranges::find(mDescription.bones, name, &Bone::name);
        return found == mDescription.bones.end() ? -1 : static_cast<i32>(found - mDescription.bones.begin());
    }

    i32 AddBone(const Bone& bone) {
        if (FindBone(bone.name) >= 0) {
            throw Mistake{"there is a bone \"" + bone.name + "\" already"};
        }
        mDescription.bones.push_back(bone);
        return static_cast<i32>(mDescription.bones.size()) - 1;
    }

    void ReadBone(Line& line) {
        const std::string name = line.Word("the bone's name");
        if (mOpenBones.empty() && !mDescription.bones.empty()) {
            throw Mistake{"only the first bone stands alone; indent this one below another"};
        }
        Bone bone = {name, -1, {}};
        if (!mOpenBones.empty()) {
            bone.parent = mOpenBones.back().bone;
            bone.isAiming = mDescription.bones[bone.parent].isAiming;
        }
        const Float4 origin = bone.parent < 0 ? Float4{} : mDescription.bones[bone.parent].place;
        std::string original;
        Matrix moved;
        while (!line.IsAtEnd()) {
            const std::string word = line.Word("");
            if (word == "at") {
                bone.place = line.Point("place");
            } else if (word == "aim") {
                bone.isAiming = true;
            } else if (word == "like") {
                original = line.Word("the other bone");
            } else if (word == "mirror") {
                moved = moved * Mirror(Axis(line, "mirror"));
            } else if (word == "turn") {
                moved = moved * Rotation(cZ, line.Number("turn"));
            } else {
                throw Mistake{"\"" + word + "\" is no word for a bone"};
            }
        }
        if (!original.empty()) {
            CopyBones(original, name, bone.parent, moved);
            return;
        }
        // l_core_01..12 stands for twelve bones.
        const size_t range = name.find("..");
        if (range == std::string::npos) {
            bone.place += origin;
            mOpenBones.push_back({line.GetIndent(), AddBone(bone)});
            return;
        }
        const std::string lastNumber = name.substr(range + 2);
        const size_t digits = std::min(lastNumber.size(), range);
        const std::string firstNumber = name.substr(range - digits, digits);
        const i32 first = std::atoi(firstNumber.c_str()), last = std::atoi(lastNumber.c_str());
        if (!std::ranges::all_of(firstNumber + lastNumber, [](unsigned char c) { return std::isdigit(c); }) ||
            last <= first || last > first + 64) {
            throw Mistake{"\"" + name + "\" is no range of names such as l_core_01..12"};
        }
        const Float4 place = bone.place;
        for (i32 i = first; i <= last; ++i) {
            const std::string number = std::to_string(i);
            bone.name = name.substr(0, range - digits) +
                        std::string(digits - std::min(digits, number.size()), '0') + number;
            bone.place =
                origin + TransformDirection(place, Rotation(cZ, 360.f * static_cast<f32>(i - first) /
                                                                    static_cast<f32>(last - first + 1)));
            AddBone(bone);
        }
    }

    // What hangs on the bone comes along. From leg_1 to leg_2, foot_1 becomes foot_2.
    void CopyBones(const std::string& original, const std::string& name, i32 parent, Matrix moved) {
        const i32 top = FindBone(original);
        if (top < 0 || mDescription.bones[top].parent != parent) {
            throw Mistake{"there is no bone \"" + original + "\" beside this one"};
        }
        const auto different = std::ranges::mismatch(original, name);
        const std::string oldEnding(different.in1, original.end()), newEnding(different.in2, name.end());
        const Float4 origin = parent < 0 ? Float4{} : mDescription.bones[parent].place;
        moved.rows[3] += origin - TransformDirection(origin, moved);

        std::map<i32, i32> copies = {{parent, parent}};
        const size_t boneCount = mDescription.bones.size(), solidCount = mDescription.solids.size();
        for (i32 i = top; i < static_cast<i32>(boneCount); ++i) {
            Bone bone = mDescription.bones[i];
            if ((i != top && bone.parent == parent) || !copies.contains(bone.parent)) {
                continue;
            }
            if (!bone.name.ends_with(oldEnding)) {
                throw Mistake{"\"" + bone.name + "\" cannot be copied: it does not end with \"" + oldEnding +
                              "\""};
            }
            bone.name.replace(bone.name.size() - oldEnding.size(), oldEnding.size(), newEnding);
            bone.parent = copies[bone.parent];
            bone.place = TransformPoint(bone.place, moved);
            copies[i] = AddBone(bone);
        }
        copies.erase(parent);
        for (size_t i = 0; i < solidCount; ++i) {
            Solid solid = mDescription.solids[i];
            if (const auto copy = copies.find(solid.bone); copy != copies.end()) {
                solid.bone = copy->second;
                Transform(solid.surface, moved);
                mDescription.solids.push_back(solid);
            }
        }
    }

    void ReadSolid(const std::string& kind, Line& line) {
        constexpr std::string_view cKinds[] = {"box", "drum", "prism", "ball", "dome", "plate", "lathe"};
        if (std::ranges::find(cKinds, kind) == std::end(cKinds)) {
            throw Mistake{"\"" + kind + "\" is neither a solid nor bone or mesh"};
        }
        const std::string colour = line.Word("the colour");
        const auto coordinates = mColours.find(colour);
        if (coordinates == mColours.end()) {
            throw Mistake{"the palette has no colour \"" + colour + "\""};
        }
        if (mOpenBones.empty()) {
            throw Mistake{"a solid hangs on a bone; indent it below one"};
        }
        const i32 bone = mOpenBones.back().bone;
        Surface surface = MakeSurface(ReadShape(kind, line));
        Matrix toModel;
        toModel.rows[3] += mDescription.bones[bone].place;
        Transform(surface, toModel);
        if (mDescription.meshes.empty()) {
            mDescription.meshes.emplace_back("model");
        }
        mDescription.solids.push_back({static_cast<u32>(mDescription.meshes.size()) - 1, bone,
                                       coordinates->second, std::move(surface)});
    }

    const Colours& mColours;
    Description& mDescription;
    std::vector<OpenBone> mOpenBones;
};

} // namespace

Description ReadDescription(const std::filesystem::path& path, std::vector<std::string>& errors,
                            std::vector<std::filesystem::path>& inputs) {
    Description description;
    const Colours colours = ReadColours(path, errors, inputs);
    Reader reader(colours, description);
    ReadLines(path, errors, [&](Line& line) { reader.Read(line); });
    if (description.bones.empty() && errors.empty()) {
        errors.push_back(path.string() + ": a model needs a bone");
    }
    return description;
}

} // namespace modelmaker
