/*
 * Turns a source into the bytes of a binary glTF file and checks them as loaded. MakeModel picks
 * the route by the file's ending: a .glb is taken over unchanged, while an animation or a
 * description is parsed and built into a tinygltf document by one of the two MakeDocument
 * overloads. Both start from MakeSkeleton, which makes node i from bone i, so a bone's index also
 * serves as its joint and as the target of its channels. MakePlace converts poses for skeletons
 * and animations alike, so both agree on what rest is. The checks then read the loaded file and
 * add to the result.
 */
#include "tools/modelmaker/maker.h"

#include "host/models/gltf.h"
#include "host/models/models.h"
#include "tools/modelmaker/movement.h"

#include <algorithm>
#include <cstring>
#include <fstream>

namespace modelmaker {
namespace {

using namespace host::models;

// Easing, delays and reversal are baked into poses that are sampled at least this often.
constexpr f32 cFramesPerSecond = 30;
constexpr size_t cMaxBones = 40; // the most bones per mesh that the shaders support

// glTF has Y up, descriptions have Z.
Float4 LayDown(Float4 v) {
    // This is a quarter turn about X, so handedness is kept: up (0, 0, 1) becomes (0, 1, 0), and
    // forward (0, 1, 0) becomes (0, 0, -1). The fourth component passes through, so the same
    // function suits points, directions, matrix rows and quaternions, whose first three components
    // turn like a vector.
    return Float4{v[0], v[2], -v[1], v[3]};
}

void Append(std::vector<f32>& numbers, Float4 vector, u32 count) {
    for (u32 i = 0; i < count; ++i) {
        numbers.push_back(vector[i]);
    }
}

void Append(std::vector<f32>& numbers, const Matrix& matrix) {
    // A matrix maps from one space to another, and both need converting. The row order 0, 2, -1, 3
    // converts the space it maps from, and LayDown on each row the one it maps to. Vectors are
    // rows here, with the translation in the last row of the matrix, so writing row by row gives
    // the column-major order of glTF, whose vectors are columns.
    for (const Float4 row : {matrix.rows[0], matrix.rows[2], -matrix.rows[1], matrix.rows[3]}) {
        Append(numbers, LayDown(row), 4);
    }
}

// Returns the bone's axes in model space.
Matrix Axes(const Bone& bone) {
    // The rows are the bone's axes: X down, Y forward and Z right. They are still right-handed, so
    // the matrix is a pure rotation and can become a quaternion.
    return bone.isAiming ? Matrix{{-cZ, cY, cX, Float4{0, 0, 0, 1}}} : Matrix{};
}

// A bone's place and orientation relative to its parent, as glTF has them.
struct Place {
    Float4 translation, rotation, scale;
};

// Adds a key to the bone's rest pose and expresses the sum in the parent's axes. A default key has
// no move, no turn and size 1, so {} yields the rest pose. MakeSkeleton and the test for moving
// channels rely on that.
Place MakePlace(const Description& model, size_t index, const Key& key) {
    const Bone& bone = model.bones[index];
    // A bone without a parent is placed as if it had one at the origin with the model's own axes.
    const Bone root = {"", -1, {}};
    const Bone& parent = bone.parent < 0 ? root : model.bones[bone.parent];
    // parentAxes is already the inverse: it leads from the model's axes to those of the parent.
    const Matrix axes = Axes(bone), parentAxes = Inverse(Axes(parent));
    // The heading turns the frame in which a key's move and turn are given, not the resting bone.
    // At 180 degrees, a move of (1, 2, 3) comes out as (-1, -2, 3).
    const Matrix heading = Rotation(cZ, key.heading + (model.isBackwards ? 180.f : 0.f));
    // Vectors are rows, so the leftmost factor acts first: into the heading's frame, then the
    // turns about X, Y and Z, then back. Without a turn the two headings cancel out, so a
    // backwards model has the same rest pose.
    const Matrix turn = Inverse(heading) * Rotation(cX, key.turn[0]) * Rotation(cY, key.turn[1]) *
                        Rotation(cZ, key.turn[2]) * heading;
    const Float4 place = bone.place - parent.place + TransformDirection(key.move, heading);
    // The size is given along the model's axes. The bone's axes are parallel to them, but may be in another order.
    const Float4 size = bone.isAiming ? Float4{key.size[2], key.size[1], key.size[0], 0} : key.size;
    // With a key's size of (1, 2, 3), an aiming bone has (3, 2, 1) at this point and gets the glTF
    // scale (3, 1, 2). Y and Z are swapped without LayDown's minus, because a scale has no
    // direction.
    return {LayDown(TransformDirection(place, parentAxes)),
            LayDown(RotationQuaternion(axes * turn * parentAxes)), Float4{size[0], size[2], size[1], 0}};
}

std::vector<double> ToDoubles(Float4 vector, u32 count) {
    std::vector<double> numbers(count);
    for (u32 i = 0; i < count; ++i) {
        numbers[i] = vector[i];
    }
    return numbers;
}

// Writes one node per bone, in the same order. The scale is left out, since glTF's default of 1 is
// the rest size. The scene lists node 0 alone, so everything else belongs to it as a descendant of
// the first bone.
tinygltf::Model MakeSkeleton(const Description& model) {
    tinygltf::Model document;
    document.asset.version = "2.0";
    document.asset.generator = "modelmaker";
    document.scenes.resize(1);
    document.scenes[0].nodes = {0};
    document.nodes.resize(model.bones.size());
    for (size_t i = 0; i < model.bones.size(); ++i) {
        const Place place = MakePlace(model, i, {});
        document.nodes[i].name = model.bones[i].name;
        document.nodes[i].translation = ToDoubles(place.translation, 3);
        document.nodes[i].rotation = ToDoubles(place.rotation, 4);
        if (model.bones[i].parent >= 0) {
            document.nodes[model.bones[i].parent].children.push_back(static_cast<int>(i));
        }
    }
    return document;
}

void AddMesh(const Description& model, u32 index, tinygltf::Model& document) {
    std::vector<f32> positions, normals, coordinates, weights;
    std::vector<u16> joints;
    std::vector<u32> triangles;
    for (const Solid& solid : model.solids) {
        if (solid.mesh != index) {
            continue;
        }
        // A solid's triangles count its own vertices from 0, so they are shifted by the number of
        // vertices gathered before. After a solid with 24 vertices, vertex 2 of the next one
        // becomes 26.
        const auto first = static_cast<u32>(positions.size() / 3);
        for (const u32 vertex : solid.surface.triangles) {
            triangles.push_back(first + vertex);
        }
        for (const auto& [position, normal] : solid.surface.vertices) {
            Append(positions, LayDown(position), 3);
            Append(normals, LayDown(normal), 3);
            Append(coordinates, solid.coordinates, 2);
            // A solid follows one bone rigidly: the first joint has all the weight and the other
            // three have none. The bone's index works as a joint because MakeDocument lists the
            // joints in the order of the bones.
            joints.insert(joints.end(), {static_cast<u16>(solid.bone), 0, 0, 0});
            weights.insert(weights.end(), {1, 0, 0, 0});
        }
    }
    // Leaving before any buffer is written means that a mesh without triangles gets neither
    // accessors nor a node. The index of a mesh in the document can therefore differ from its
    // index in the description.
    if (triangles.empty()) {
        return;
    }
    tinygltf::Primitive primitive;
    primitive.mode = TINYGLTF_MODE_TRIANGLES;
    primitive.material = 0;
    primitive.attributes = {{"POSITION", AddNumbers<f32>(document, positions, TINYGLTF_TYPE_VEC3)},
                            {"NORMAL", AddNumbers<f32>(document, normals, TINYGLTF_TYPE_VEC3)},
                            {"TEXCOORD_0", AddNumbers<f32>(document, coordinates, TINYGLTF_TYPE_VEC2)},
                            {"JOINTS_0", AddNumbers<u16>(document, joints, TINYGLTF_TYPE_VEC4)},
                            {"WEIGHTS_0", AddNumbers<f32>(document, weights, TINYGLTF_TYPE_VEC4)}};
    primitive.indices = AddNumbers<u32>(document, triangles, TINYGLTF_TYPE_SCALAR);
    tinygltf::Node node;
    node.name = model.meshes[index];
    node.mesh = static_cast<int>(document.meshes.size());
    node.skin = 0;
    // The count before appending is the new node's index, so this comes before the push_back. The
    // nodes of meshes follow those of the bones, which keeps the bones' indices valid.
    document.nodes[0].children.push_back(static_cast<int>(document.nodes.size()));
    document.nodes.push_back(node);
    document.meshes.emplace_back().primitives = {primitive};
}

tinygltf::Model MakeDocument(const Description& model) {
    tinygltf::Model document = MakeSkeleton(model);
    document.materials.resize(1);
    document.materials[0].name = "palette";
    std::vector<f32> inverseBinds;
    tinygltf::Skin& skin = document.skins.emplace_back();
    for (size_t i = 0; i < model.bones.size(); ++i) {
        // The axes with the bone's place in the last row lead from the bone to the model at rest.
        // The inverse takes the vertices, which are stored in model space, to the bone.
        Matrix matrix = Axes(model.bones[i]);
        matrix.rows[3] += model.bones[i].place;
        Append(inverseBinds, Inverse(matrix));
        skin.joints.push_back(static_cast<int>(i));
    }
    skin.inverseBindMatrices = AddNumbers<f32>(document, inverseBinds, TINYGLTF_TYPE_MAT4);
    for (u32 i = 0; i < model.meshes.size(); ++i) {
        AddMesh(model, i, document);
    }
    return document;
}

tinygltf::Model MakeDocument(const Movement& movement, const std::string& name) {
    tinygltf::Model document = MakeSkeleton(movement.model);
    tinygltf::Animation& animation = document.animations.emplace_back();
    animation.name = name;
    std::vector<f32> times;
    // Rounding up and dividing evenly puts samples at both ends: 0.5 seconds give 15 steps and 16
    // times, and 0.51 seconds give 16 steps of 0.031875. ReadMovement reports an error unless the
    // length is above 0, so there is at least one step and the division below is defined.
    const f32 frames = std::ceil(movement.length * cFramesPerSecond);
    for (f32 frame = 0; frame <= frames; ++frame) {
        times.push_back(movement.length * frame / frames);
    }
    // The samplers of all channels share this one accessor.
    const i32 input = AddNumbers<f32>(document, times, TINYGLTF_TYPE_SCALAR);
    for (const auto& [bone, track] : movement.tracks) {
        const Place rest = MakePlace(movement.model, bone, {});
        std::vector<f32> translations, rotations, scales;
        for (const f32 time : times) {
            const Place place = MakePlace(movement.model, bone, Evaluate(movement, track, time));
            Append(translations, place.translation, 3);
            Append(rotations, place.rotation, 4);
            Append(scales, place.scale, 3);
        }
        // Channels that stay at rest are left out. An animation that only rotates a bone therefore works for every
        // model that has the bone, wherever it is placed.
        const auto add = [&](const char* path, const std::vector<f32>& values, Float4 restValue, int type) {
            // The values lie pose after pose, so this is the number of components, 3 or 4, and i %
            // count finds the rest value to compare with.
            const size_t count = values.size() / times.size();
            bool isMoving = false;
            for (size_t i = 0; i < values.size(); ++i) {
                isMoving |= std::abs(values[i] - restValue[i % count]) > 1e-4f;
            }
            if (!isMoving) {
                return;
            }
            tinygltf::AnimationChannel channel;
            channel.sampler = static_cast<int>(animation.samplers.size());
            channel.target_node = bone;
            channel.target_path = path;
            animation.channels.push_back(channel);
            tinygltf::AnimationSampler& sampler = animation.samplers.emplace_back();
            sampler.input = input;
            sampler.output = AddNumbers<f32>(document, values, type);
        };
        add("translation", translations, rest.translation, TINYGLTF_TYPE_VEC3);
        add("rotation", rotations, rest.rotation, TINYGLTF_TYPE_VEC4);
        add("scale", scales, rest.scale, TINYGLTF_TYPE_VEC3);
    }
    // Times are grouped by text because an object in extras holds each name once: "event_fire 0
    // 0.25" becomes event_fire with the array [0, 0.25].
    std::map<std::string, tinygltf::Value::Array> events;
    for (const auto& [text, time] : movement.events) {
        events[text].emplace_back(static_cast<double>(time));
    }
    tinygltf::Value::Object extras;
    for (const auto& [text, eventTimes] : events) {
        extras.emplace(text, tinygltf::Value(eventTimes));
    }
    animation.extras = tinygltf::Value(extras);
    return document;
}

// The game replaces the orientation of the bones that aim: "yaw" turns about its X axis and "pitch" about its Z axis.
// So they must rest in the orientation of their parents, which is X down, Y forward and Z right.
void CheckAimingBones(const GrannySkeleton& skeleton, const std::string& place, MakeResult& result) {
    // Inverting inverseWorld gives the bone's axes at rest as rows, and normalising removes any
    // scale. The limit of 0.99 lets an axis deviate by about 8 degrees. Two axes are enough, since
    // the third follows from them in a right-handed system.
    const auto isUpright = [&](i32 bone) {
        const Matrix axes = Inverse(LoadMatrix(skeleton.bones[bone].inverseWorld));
        return Dot(Normalise(axes.rows[0], cX), -cZ) > 0.99f && Dot(Normalise(axes.rows[1], cX), cY) > 0.99f;
    };
    for (i32 i = 0; i < std::ssize(skeleton.bones); ++i) {
        const std::string name = skeleton.bones[i].name;
        const i32 parent = skeleton.bones[i].parent;
        // The test for a missing parent comes first, because isUpright would otherwise look up
        // bone -1.
        if ((name == "yaw" || name == "pitch") && (parent < 0 || !isUpright(parent) || !isUpright(i))) {
            result.errors.push_back(
                place + "the bone \"" + name +
                "\" would tip the tower over when it aims; it and its parent need X down, Y "
                "forward and Z right, so put a bone \"mount\" with those axes above \"yaw\"");
        }
    }
}

// Blender writes events only when it is told to, and a tower whose animation lacks one never shoots.
void CheckEvents(const GrannyFileInfo& file, const std::filesystem::path& source, MakeResult& result) {
    for (const GrannyAnimation* animation : file.animations) {
        const std::string name = animation->name ? animation->name : "";
        // The file's name counts too, so a fire.glb is checked even if its animation is just
        // called "Action".
        const bool fires = (name + source.stem().string()).find("fire") != std::string::npos;
        if (fires && animation->textTrack.empty()) {
            result.warnings.push_back(
                source.string() + ": the animation \"" + name +
                "\" has no events; give the action the custom property event_fire, and export "
                "with \"Include > Custom Properties\"");
        }
    }
}

void ListEvents(const GrannyFileInfo& file, MakeResult& result) {
    for (const GrannyAnimation* animation : file.animations) {
        for (const GrannyTextEvent& event : animation->textTrack) {
            result.events.emplace_back(event.text);
        }
    }
}

void ListNames(const GrannyModel& model, MakeResult& result) {
    // A file that holds only an animation has a skeleton as well; its bones stay out of the lists.
    if (model.meshes.empty()) {
        return;
    }
    for (const GrannyBone& bone : model.skeleton->bones) {
        result.bones.emplace_back(bone.name);
    }
    for (const GrannyMesh* mesh : model.meshes) {
        for (const GrannyMaterial* material : mesh->materials) {
            if (material && material->name) {
                result.materials.emplace_back(material->name);
            }
        }
    }
}

// Modelling programs that count in metres export models that nobody sees and no shot hits, and those that count in
// millimetres export models that fill the screen.
void CheckSize(const GrannyModel& model, const std::filesystem::path& source, MakeResult& result) {
    constexpr f32 cSmallest = 1, cLargest = 2000, cVoxel = 30;
    // The limits start inverted, so the first vertex replaces both.
    Float4 low = {1e9f, 1e9f, 1e9f, 0}, high = -low;
    for (const GrannyMesh* mesh : model.meshes) {
        // The vertices are raw bytes, stepped through by the size of their type. The condition
        // leaves out an incomplete vertex at the end.
        for (size_t at = 0; at + mesh->vertexType->size <= mesh->vertices.size();
             at += mesh->vertexType->size) {
            f32 position[3]; // the first member of every vertex type
            std::memcpy(position, mesh->vertices.data() + at, sizeof position);
            for (u32 axis = 0; axis < 3; ++axis) {
                low[axis] = std::min(low[axis], position[axis]);
                high[axis] = std::max(high[axis], position[axis]);
            }
        }
    }
    const Float4 extent = high - low;
    const f32 size = std::max({extent[0], extent[1], extent[2]});
    // The largest extent decides. A model 60 units high passes; exported a hundred times smaller
    // it measures 0.6 and is reported, as it is at 60000. Without meshes the limits are still
    // inverted and say nothing, hence the first condition.
    if (!model.meshes.empty() && (size < cSmallest || size > cLargest)) {
        const bool isSmall = size < cSmallest;
        char text[200];
        std::snprintf(
            text, sizeof text,
            ": the model is%s %.4g units large, and a block of a level is %g; %s it before the export",
            isSmall ? " only" : "", static_cast<f64>(size), static_cast<f64>(cVoxel),
            isSmall ? "enlarge" : "shrink");
        result.warnings.push_back(source.string() + text);
    }
}

} // namespace

// The ending includes its dot, as extension() returns it: "gun.GLB" has the ending ".glb".
bool HasEnding(const std::filesystem::path& source, const char* ending) {
    return strcasecmp(source.extension().c_str(), ending) == 0;
}

MakeResult MakeModel(const std::filesystem::path& source) {
    MakeResult result;
    const bool isFinished = HasEnding(source, ".glb");
    if (isFinished) {
        std::ifstream file(source, std::ios::binary);
        result.bytes.assign(std::istreambuf_iterator<char>(file), {});
        // The iterators read straight from the stream's buffer and leave its state alone, so this
        // tells whether the file could be opened.
        if (!file) {
            result.errors.push_back(source.string() + ": cannot be read");
        }
    } else if (HasEnding(source, ".animation")) {
        const Movement movement = ReadMovement(source, result.errors, result.inputs);
        if (result.errors.empty()) {
            result.bytes = WriteBinary(MakeDocument(movement, source.stem().string()));
        }
    } else {
        // Whatever has another ending is read as the description of a model.
        const Description model = ReadDescription(source, result.errors, result.inputs);
        if (result.errors.empty()) {
            result.bytes = WriteBinary(MakeDocument(model));
        }
    }
    std::string reason;
    if (result.errors.empty()) {
        // Files made above are loaded just like finished ones, so a document that the loader
        // refuses is reported here with its reason.
        GrannyFile* file = GrannyReadEntireFileFromMemory(result.bytes.size(), result.bytes.data(), &reason);
        if (!file) {
            result.errors.push_back(source.string() + ": " + reason);
            return result;
        }
        for (const GrannyMesh* mesh : file->info.models[0]->meshes) {
            // The limit holds for each mesh by itself, not for the skeleton as a whole.
            if (mesh->bones.size() > cMaxBones) {
                result.errors.push_back(source.string() + ": " + std::to_string(mesh->bones.size()) +
                                        " bones move the mesh \"" + mesh->name + "\", and the game moves " +
                                        std::to_string(cMaxBones));
            }
        }
        // A file without meshes has nothing that could tip over, so the axes of its skeleton do
        // not matter.
        if (!file->info.models[0]->meshes.empty()) {
            CheckAimingBones(*file->info.skeletons[0], source.string() + ": ", result);
        }
        ListNames(*file->info.models[0], result);
        ListEvents(file->info, result);
        CheckSize(*file->info.models[0], source, result);
        // These checks concern exports from modelling programs, which the files made above did not
        // go through.
        if (isFinished) {
            CheckEvents(file->info, source, result);
            for (const std::string& text : DescribeUnusedParts(result.bytes)) {
                result.warnings.push_back(source.string() + ": " + text);
            }
        }
        // The result holds copies of the names, so it outlives the file.
        GrannyFreeFile(file);
    }
    return result;
}

} // namespace modelmaker
