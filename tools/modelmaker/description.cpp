#include "tools/modelmaker/description.h"

#include "tools/modelmaker/shape.h"

#include <algorithm>
#include <map>

namespace modelmaker {
namespace {

using namespace host::models;

using Colours = std::map<std::string, Float4>;

Colours ReadColours(const std::filesystem::path& model, std::vector<std::string>& errors,
                    std::vector<std::filesystem::path>& inputs) {
    inputs.push_back(FindPalette(model) / "palette.txt");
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
        } else if (kind == "backwards") {
            TurnBackwards();
        } else {
            AddSolid(kind, line);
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

    void TurnBackwards() {
        const Matrix turn = {{-cX, -cY, cZ, Float4{0, 0, 0, 1}}};
        for (Bone& bone : mDescription.bones) {
            bone.place = TransformDirection(bone.place, turn);
        }
        for (Solid& solid : mDescription.solids) {
            Transform(solid.surface, turn);
        }
        mDescription.isBackwards = !mDescription.isBackwards;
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
                moved = moved * ReadMirror(line);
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

    // The bone's children are copied too. Copying leg_1 to leg_2 turns foot_1 into foot_2.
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

    void AddSolid(const std::string& kind, Line& line) {
        CheckSolid(kind);
        const std::string colour = line.Word("the colour");
        const auto coordinates = mColours.find(colour);
        if (coordinates == mColours.end()) {
            throw Mistake{"the palette has no colour \"" + colour + "\""};
        }
        if (mOpenBones.empty()) {
            throw Mistake{"a solid hangs on a bone; indent it below one"};
        }
        const i32 bone = mOpenBones.back().bone;
        Surface surface = ReadSolid(kind, line);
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

std::filesystem::path FindPalette(const std::filesystem::path& model) {
    namespace fs = std::filesystem;
    const auto search = [](fs::path folder, const char* subfolder) -> fs::path {
        while (!fs::exists(folder / subfolder / "palette.txt")) {
            if (folder == folder.parent_path()) {
                return {};
            }
            folder = folder.parent_path();
        }
        return folder / subfolder;
    };
    const fs::path own = search(fs::absolute(model).parent_path(), "");
    return own.empty() ? search(fs::read_symlink("/proc/self/exe").parent_path(), "content") : own;
}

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
