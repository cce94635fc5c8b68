/*
 * Compares the skinning of a converted document with the format's formula, worked out separately.
 * Random supplies repeatable places, from which the test builds a document with a skin and an
 * animation, writes it to bytes and reads it back. At several times both sides then move the same
 * vertices: one through globals and inverse binds, the other through the control, the poses and
 * the composite matrices. The two sides use different axes and matrix layouts, which the final
 * comparison accounts for.
 */
#include "host/models/gltf.h"
#include "host/models/models.h"

#include <gmock/gmock.h>

#include <array>
#include <cmath>
#include <random>

using namespace host::models;

namespace {

// A slow implementation of glTF's transformations, exactly as the format describes them: with columns, Y up and in
// double precision.
using Vector = std::array<double, 4>;
using Columns = std::array<Vector, 4>;

// Indexed as m[column][row], so the translation is in m[3] and a w of 1 adds it once.
Vector operator*(const Columns& m, const Vector& v) {
    Vector result = {};
    for (int column = 0; column < 4; ++column) {
        for (int row = 0; row < 4; ++row) {
            result[row] += m[column][row] * v[column];
        }
    }
    return result;
}

// The right factor acts first, since each column of the product is a applied to a column of b.
Columns operator*(const Columns& a, const Columns& b) {
    return {a * b[0], a * b[1], a * b[2], a * b[3]};
}

struct Place {
    std::vector<double> translation, rotation, scale;
};

// q is x, y, z, w and must have length 1, or the result is no pure rotation. A quarter turn about
// Z, (0, 0, √½, √½), gives the first column (0, 1, 0): X turns into Y.
Columns Rotation(const std::vector<double>& q) {
    const double x = q[0], y = q[1], z = q[2], w = q[3];
    return {{{1 - 2 * (y * y + z * z), 2 * (x * y + z * w), 2 * (x * z - y * w), 0},
             {2 * (x * y - z * w), 1 - 2 * (x * x + z * z), 2 * (y * z + x * w), 0},
             {2 * (x * z + y * w), 2 * (y * z - x * w), 1 - 2 * (x * x + y * y), 0},
             {0, 0, 0, 1}}};
}

Columns Scale(double x, double y, double z) {
    return {{{x, 0, 0, 0}, {0, y, 0, 0}, {0, 0, z, 0}, {0, 0, 0, 1}}};
}

Columns Translation(double x, double y, double z) {
    return {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {x, y, z, 1}}};
}

// A point is scaled first, then turned, then moved.
Columns ToMatrix(const Place& place) {
    const auto& [t, r, s] = place;
    return Translation(t[0], t[1], t[2]) * Rotation(r) * Scale(s[0], s[1], s[2]);
}

// Undoes ToMatrix in reverse order. Negating x, y and z inverts a rotation only for a unit
// quaternion, and no scale may be zero; the places from Random keep to both.
Columns ToInverse(const Place& place) {
    const auto& [t, r, s] = place;
    return Scale(1 / s[0], 1 / s[1], 1 / s[2]) * Rotation({-r[0], -r[1], -r[2], r[3]}) *
           Translation(-t[0], -t[1], -t[2]);
}

std::vector<double> Slerp(const std::vector<double>& a, std::vector<double> b, double t) {
    double cosine = 0;
    for (int i = 0; i < 4; ++i) {
        cosine += a[i] * b[i];
    }
    // q and -q are the same rotation, so a negative cosine flips b to take the shorter way.
    const double sign = cosine < 0 ? -1 : 1;
    // Rounding can push the cosine just over 1, where acos would give NaN.
    const double angle = std::acos(std::min(std::abs(cosine), 1.0));
    // Also keeps the division by sin(angle) below away from zero.
    if (angle < 1e-6) {
        return a;
    }
    for (int i = 0; i < 4; ++i) {
        b[i] = (std::sin((1 - t) * angle) * a[i] + sign * std::sin(t * angle) * b[i]) / std::sin(angle);
    }
    return b;
}

// The fixed seed repeats the same numbers in each run. Every draw advances the one source, so an
// added or moved call changes the numbers after it.
class Random {
public:
    double Number(double least, double most) {
        return std::uniform_real_distribution<double>(least, most)(mSource);
    }
    std::vector<double> Numbers(int count, double least, double most) {
        std::vector<double> numbers;
        for (int i = 0; i < count; ++i) {
            numbers.push_back(Number(least, most));
        }
        return numbers;
    }
    // Dividing by the length makes q a unit quaternion, and scales from 0.7 to 1.4 can be
    // inverted.
    Place Somewhere() {
        std::vector<double> q = Numbers(4, -1, 1);
        const double length = std::hypot(std::hypot(q[0], q[1]), std::hypot(q[2], q[3]));
        for (double& number : q) {
            number /= length;
        }
        return {Numbers(3, -2, 2), q, Numbers(3, 0.7, 1.4)};
    }

private:
    std::mt19937 mSource{7};
};

void Append(std::vector<f32>& numbers, const std::vector<double>& more) {
    numbers.insert(numbers.end(), more.begin(), more.end());
}

} // namespace

// The model is an arm of seven joints under a scaled and turned armature. It is bound in one pose, at rest in another
// and animated. Every vertex must be where the format's own formula puts it.
TEST(Skinning, AgreesWithTheFormatsFormula) {
    constexpr int cJoints = 7, cVertices = 60, cKeys = 5;
    Random random;
    tinygltf::Model document;

    // Node 0 is the armature, 1 to 7 the joints (a chain with a fork), 8 the mesh, whose own place must not
    // count.
    std::vector<Place> rest, bind;
    std::vector<int> parents;
    for (int i = 0; i <= cJoints; ++i) {
        rest.push_back(random.Somewhere());
        bind.push_back(random.Somewhere());
        // Joint 5 hangs on 2, so the chains are 0-1-2-3-4 and 2-5-6-7. A parent has a lower number
        // than its child, which the loop that fills globals relies on.
        parents.push_back(i == 5 ? 2 : i - 1);
    }
    document.nodes.resize(cJoints + 2);
    for (int i = 0; i <= cJoints; ++i) {
        tinygltf::Node& node = document.nodes[i];
        node.name = "bone" + std::to_string(i);
        node.translation = rest[i].translation;
        node.rotation = rest[i].rotation;
        node.scale = rest[i].scale;
        if (i > 0) {
            document.nodes[parents[i]].children.push_back(i);
        }
    }
    tinygltf::Node& meshNode = document.nodes[cJoints + 1];
    meshNode.translation = {5, 6, 7};
    meshNode.mesh = 0;
    meshNode.skin = 0;
    document.nodes[0].children.push_back(cJoints + 1);
    document.scenes.resize(1);
    document.scenes[0].nodes = {0};

    // Joints are listed in another order than they hang.
    const std::vector<int> joints = {4, 1, 7, 2, 3, 6, 5};
    std::vector<Columns> inverseBinds;
    std::vector<f32> numbers;
    for (const int joint : joints) {
        // The inverse of a product reverses its order: joint 3 gets I3 * I2 * I1 * I0, the way
        // from model space back into the joint.
        Columns inverse = ToInverse(bind[joint]);
        for (int parent = parents[joint]; parent >= 0; parent = parents[parent]) {
            inverse = inverse * ToInverse(bind[parent]);
        }
        inverseBinds.push_back(inverse);
        for (const Vector& column : inverse) {
            numbers.insert(numbers.end(), column.begin(), column.end());
        }
    }
    document.skins.resize(1);
    document.skins[0].joints = joints;
    document.skins[0].inverseBindMatrices = AddNumbers<f32>(document, numbers, TINYGLTF_TYPE_MAT4);

    std::vector<f32> places, influences, weights, coordinates;
    std::vector<u32> corners;
    for (int i = 0; i < cVertices; ++i) {
        Append(places, random.Numbers(3, -3, 3));
        Append(coordinates, random.Numbers(2, 0, 1));
        // Weights are whole 255ths that add up to 255, such as 100 and 155, so bytes can hold them
        // without loss. Slot 1 is unused although slot 2 is not, so a reader may not stop at the
        // first zero.
        const int first = static_cast<int>(random.Number(0, 255));
        Append(weights, {first / 255.0, 0, (255 - first) / 255.0, 0});
        // These are places in the skin's list, not node numbers. Vertex 3 names joint 3 twice, and
        // its two weights must add up.
        Append(influences, {double(i % cJoints), 0, double((i * 3 + 1) % cJoints), 0});
        corners.push_back(i);
    }
    tinygltf::Primitive primitive;
    primitive.mode = TINYGLTF_MODE_TRIANGLES;
    primitive.attributes = {{"POSITION", AddNumbers<f32>(document, places, TINYGLTF_TYPE_VEC3)},
                            {"TEXCOORD_0", AddNumbers<f32>(document, coordinates, TINYGLTF_TYPE_VEC2)},
                            {"JOINTS_0", AddNumbers<f32>(document, influences, TINYGLTF_TYPE_VEC4)},
                            {"WEIGHTS_0", AddNumbers<f32>(document, weights, TINYGLTF_TYPE_VEC4)}};
    primitive.indices = AddNumbers<u32>(document, corners, TINYGLTF_TYPE_SCALAR);
    document.meshes.resize(1);
    document.meshes[0].primitives = {primitive};

    // Every joint turns evenly from key to key, moves in steps and grows along a curve.
    std::vector<f32> times;
    for (int key = 0; key < cKeys; ++key) {
        times.push_back(0.5f * key);
    }
    // The entry of node 0 stays empty, as the armature is not animated.
    std::vector<std::vector<Place>> keys(cJoints + 1);
    document.animations.resize(1);
    tinygltf::Animation& animation = document.animations[0];
    for (int joint = 1; joint <= cJoints; ++joint) {
        std::vector<f32> translations, rotations, scales;
        for (int key = 0; key < cKeys; ++key) {
            keys[joint].push_back(random.Somewhere());
            Append(translations, keys[joint][key].translation);
            Append(rotations, keys[joint][key].rotation);
            // A cubic key is three values: the incoming tangent, the value and the outgoing
            // tangent.
            Append(scales, {0, 0, 0}); // flat before and after the key
            Append(scales, keys[joint][key].scale);
            Append(scales, {0, 0, 0});
        }
        const auto add = [&](const char* path, const char* interpolation, const std::vector<f32>& values,
                             int type) {
            tinygltf::AnimationSampler sampler;
            sampler.input = AddNumbers<f32>(document, times, TINYGLTF_TYPE_SCALAR);
            sampler.output = AddNumbers<f32>(document, values, type);
            sampler.interpolation = interpolation;
            tinygltf::AnimationChannel channel;
            channel.target_node = joint;
            channel.target_path = path;
            // Taken before the push, the size is the index that the sampler is about to get.
            channel.sampler = static_cast<int>(animation.samplers.size());
            animation.samplers.push_back(sampler);
            animation.channels.push_back(channel);
        };
        add("translation", "STEP", translations, TINYGLTF_TYPE_VEC3);
        add("rotation", "LINEAR", rotations, TINYGLTF_TYPE_VEC4);
        add("scale", "CUBICSPLINE", scales, TINYGLTF_TYPE_VEC3);
    }

    const std::string bytes = WriteBinary(document);
    std::string reason;
    GrannyFile* file = GrannyReadEntireFileFromMemory(bytes.size(), bytes.data(), &reason);
    ASSERT_TRUE(file) << reason;
    const GrannyModel* model = GrannyGetFileInfo(file)->models[0];
    const GrannyMesh* mesh = model->meshes[0];
    const u32 boneCount = static_cast<u32>(model->skeleton->bones.size());
    ASSERT_EQ(GrannyGetMeshVertexCount(mesh), u32(cVertices));
    EXPECT_FALSE(GrannyMeshIsRigid(mesh));
    // The comparison below reads raw bytes of this layout: 64 per vertex, the position at 0,
    // weights at 12 and bone indices at 16.
    ASSERT_TRUE(GrannyDataTypesAreEqual(GrannyGetMeshVertexType(mesh), &GrannyPWNGBT343332VertexType));

    GrannyModelInstance* instance = GrannyInstantiateModel(model);
    GrannyControl* control =
        GrannyPlayControlledAnimation(0, GrannyGetFileInfo(file)->animations[0], instance);
    GrannyLocalPose* local = GrannyNewLocalPose(boneCount);
    GrannyWorldPose* world = GrannyNewWorldPoseNoComposite(boneCount);
    GrannyMeshBinding* binding = GrannyNewMeshBinding(mesh, model->skeleton, model->skeleton);
    // Bone indices in the vertices count within the binding, so the matrices are sized and ordered
    // by it and not by the skeleton.
    std::vector<f32> matrices(GrannyGetMeshBindingBoneCount(binding) * 16);
    const f32 offset[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

    // Times must stay below 2, the last key, because key + 1 is read. They hit keys exactly, at 0
    // and 0.5, and also fall between them.
    for (const double time : {0.0, 0.1, 0.5, 0.74, 1.3, 1.999}) {
        const int key = static_cast<int>(time / 0.5);
        // With flat tangents the cubic spline reduces to this blend. At 0.74, key is 1, t is 0.48
        // and curve is about 0.47.
        const double t = (time - 0.5 * key) / 0.5, curve = t * t * (3 - 2 * t);
        std::vector<Columns> globals = {ToMatrix(rest[0])};
        for (int joint = 1; joint <= cJoints; ++joint) {
            const Place &before = keys[joint][key], &after = keys[joint][key + 1];
            // The translation stays that of the earlier key until the next one, as STEP asks.
            Place place = {before.translation, Slerp(before.rotation, after.rotation, t), before.scale};
            for (int i = 0; i < 3; ++i) {
                place.scale[i] += curve * (after.scale[i] - before.scale[i]);
            }
            globals.push_back(globals[parents[joint]] * ToMatrix(place));
        }

        GrannySetControlClock(control, static_cast<f32>(time));
        GrannySampleModelAnimationsAccelerated(instance, boneCount, offset, local, world);
        GrannyBuildIndexedCompositeBuffer(model->skeleton, world, GrannyGetMeshBindingToBoneIndices(binding),
                                          GrannyGetMeshBindingBoneCount(binding), matrices.data());
        double worst = 0;
        for (int i = 0; i < cVertices; ++i) {
            Vector expected = {}, actual = {};
            const auto* vertex = static_cast<const u8*>(GrannyGetMeshVertices(mesh)) + i * 64;
            f32 place[3];
            std::memcpy(place, vertex, sizeof place);
            for (int j = 0; j < 4; ++j) {
                // globals goes by node and inverseBinds by place in the skin, hence the lookup
                // through joints for only one of them.
                const int joint = static_cast<int>(influences[i * 4 + j]);
                const Vector moved =
                    globals[joints[joint]] *
                    (inverseBinds[joint] * Vector{places[i * 3], places[i * 3 + 1], places[i * 3 + 2], 1});
                const f32* matrix = &matrices[vertex[16 + j] * 16];
                for (int axis = 0; axis < 3; ++axis) {
                    expected[axis] += weights[i * 4 + j] * moved[axis];
                    actual[axis] += vertex[12 + j] / 255.0 *
                                    (place[0] * matrix[axis] + place[1] * matrix[4 + axis] +
                                     place[2] * matrix[8 + axis] + matrix[12 + axis]);
                }
            }
            // Y up becomes Z up: (x, y, z) in the format is (x, -z, y) in the model, so (1, 2, 3)
            // becomes (1, -3, 2).
            worst = std::max({worst, std::abs(actual[0] - expected[0]), std::abs(actual[1] + expected[2]),
                              std::abs(actual[2] - expected[1])});
        }
        EXPECT_LT(worst, 0.02) << "at " << time << " s, where the arm is some 15 units long";
    }
    // The file goes last, as the model, the mesh and the animation came out of it.
    GrannyFreeMeshBinding(binding);
    GrannyFreeWorldPose(world);
    GrannyFreeLocalPose(local);
    GrannyFreeModelInstance(instance);
    GrannyFreeFile(file);
}
