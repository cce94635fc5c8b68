/*
 * Loads models from bytes and checks the names, axes, poses, vertex layouts, events and refusals
 * that result. All tests but the Blender one start from SmallDocument and change it before Read.
 * glTF's (x, y, z) becomes (x, -z, y) in the loaded model, which explains most of the expected
 * numbers. To get a pose, a test instantiates the model, plays an animation, sets the clock of its
 * control and only then samples.
 */
#include "tests/files.h"
#include "tests/host/models/document.h"

#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <map>

using namespace host::models;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Copies count values of type T from one vertex. The offset is in bytes, and the stride comes from
// the mesh's own vertex type, so the same call works for different layouts. Nothing is checked
// against the mesh: the vertex and the range must exist.
template <class T = f32>
std::vector<T> VertexValues(const GrannyMesh* mesh, u32 vertex, u32 offset, u32 count) {
    std::vector<T> values(count);
    const auto* bytes = static_cast<const std::byte*>(GrannyGetMeshVertices(mesh));
    std::memcpy(values.data(), bytes + vertex * mesh->vertexType->size + offset, count * sizeof(T));
    return values;
}

} // namespace

TEST(ModelFiles, StandAsInTheModellingProgram) {
    tinygltf::Model document = SmallDocument();
    // An array gives an event several times and a number gives it one. The times are out of order
    // on purpose of the check below: the track must come out as 0.1, 0.5, 2. "author" adds no
    // entry, which leaves three.
    document.animations[0].extras = tinygltf::Value(tinygltf::Value::Object{
        {"event_fire", tinygltf::Value(tinygltf::Value::Array{tinygltf::Value(0.5), tinygltf::Value(0.1)})},
        {"event_end", tinygltf::Value(2)},
        {"author", tinygltf::Value(3)}});
    const FilePtr file = Read(document);
    ASSERT_TRUE(file);
    const GrannyFileInfo& info = *GrannyGetFileInfo(file.get());
    const GrannySkeleton& skeleton = *info.skeletons[0];
    ASSERT_EQ(skeleton.bones.size(), 3u);
    EXPECT_STREQ(skeleton.bones[2].name, "tip");
    EXPECT_EQ(skeleton.bones[2].parent, 1);

    // Rigid meshes are in model space, so that they can be drawn without a pose.
    const GrannyMesh* mesh = info.models[0]->meshes[0];
    EXPECT_STREQ(mesh->name, "arm");
    EXPECT_STREQ(mesh->materials[0]->name, "paint");
    EXPECT_TRUE(GrannyMeshIsRigid(mesh));
    EXPECT_TRUE(GrannyDataTypesAreEqual(mesh->vertexType, &GrannyPNGBT33332VertexType));
    // Vertex 1 is (1, 0, 0) in the arm, (1, 2, 0) with the arm's translation, and (1, 0, 2) after
    // the change of axes.
    EXPECT_THAT(VertexValues(mesh, 1, 0, 3), ElementsAre(1, 0, 2));
    EXPECT_THAT(VertexValues(mesh, 2, 0, 3), ElementsAre(0, 1, 2));
    EXPECT_THAT(VertexValues(mesh, 2, 12, 3), ElementsAre(0, 0, 1)) << "normal up";
    // Positions take bytes 0 to 11 and normals 12 to 23. The six floats from byte 24 are the
    // tangent and the bitangent, towards vertex 1 and vertex 2.
    EXPECT_THAT(VertexValues(mesh, 2, 24, 6), ElementsAre(1, 0, 0, 0, 1, 0)) << "tangents along the picture";

    const GrannyAnimation* animation = info.animations[0];
    // The swing itself ends at one second; the event at 2 makes the animation longer.
    EXPECT_FLOAT_EQ(animation->duration, 2);
    ASSERT_EQ(animation->textTrack.size(), 3u);
    EXPECT_FLOAT_EQ(animation->textTrack[0].time, 0.1f);
    EXPECT_STREQ(animation->textTrack[1].text, "event_fire");
    EXPECT_STREQ(animation->textTrack[2].text, "event_end");
}

// The file has an armature with a mesh on two bones, an empty, and an action with a property "event_fire". It was
// exported while the arm was turned.
TEST(ModelFiles, ComeFromBlenderAsTheyAre) {
    const std::string bytes = ReadFile(TEST_FOLDER "/blender.glb");
    const FilePtr file(GrannyReadEntireFileFromMemory(bytes.size(), bytes.data()));
    ASSERT_TRUE(file);
    const GrannyModel* model = file->info.models[0];
    const auto count = static_cast<u32>(model->skeleton->bones.size());
    GrannyModelInstance* instance = GrannyInstantiateModel(model);
    // The clock belongs to the control that playing returns, and it must be set before the pose is
    // sampled.
    GrannySetControlClock(GrannyPlayControlledAnimation(0, file->info.animations[0], instance), 1);
    GrannyLocalPose* local = GrannyNewLocalPose(count);
    GrannyWorldPose* world = GrannyNewWorldPoseNoComposite(count);
    // With the identity as offset, the world pose stays in model space.
    const f32 identity[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    GrannySampleModelAnimationsAccelerated(instance, count, identity, local, world);
    std::map<std::string, std::vector<int>> places;
    for (u32 i = 0; i < count; ++i) {
        const f32* matrix = GrannyGetWorldPose4x4Array(world) + i * 16;
        // Elements 12 to 14 are the translation. Elements 0 and 5 are both 1 for a bone that is
        // not turned and both 0 after a quarter turn about z.
        for (const u32 value : {12, 13, 14, 0, 5}) { // place, and whether it stands upright
            // Rounding removes float noise. Two bones of one name would put ten numbers in one
            // list and fail the checks.
            places[model->skeleton->bones[i].name].push_back(static_cast<int>(std::lround(matrix[value])));
        }
    }
    EXPECT_THAT(places["l_tip"], ElementsAre(-40, 0, 30, 0, 0)) << "40 ahead at rest, turned to the left";
    EXPECT_THAT(places["b_root"], ElementsAre(0, 0, 0, 1, 1));
    EXPECT_THAT(places["l_buildpos"], ElementsAre(5, 6, 7, 1, 1));
    EXPECT_STREQ(model->meshes[0]->materials[0]->name, "palette");
    EXPECT_EQ(model->meshes[0]->bones.size(), 2u);
    EXPECT_EQ(file->info.animations[0]->textTrack.size(), 2u);
    // These are plain pointers and need freeing by hand. The file goes last, at the end of the
    // scope, so the instance does not outlive its model.
    GrannyFreeWorldPose(world);
    GrannyFreeLocalPose(local);
    GrannyFreeModelInstance(instance);
}

TEST(ModelFiles, ConvertVerticesBetweenLayouts) {
    tinygltf::Model document = SmallDocument();
    // Without texture coordinates there is no picture direction to derive tangents from, so the
    // mesh gets a layout without them.
    document.meshes[0].primitives[0].attributes.erase("TEXCOORD_0");
    const FilePtr file = Read(document);
    const GrannyMesh* mesh = GrannyGetFileInfo(file.get())->models[0]->meshes[0];
    EXPECT_TRUE(GrannyDataTypesAreEqual(mesh->vertexType, &GrannyPNT332VertexType));
    EXPECT_FALSE(GrannyDataTypesAreEqual(mesh->vertexType, &GrannyPWNT3432VertexType));

    // 3 + 3 + 3 + 3 + 2 floats for each vertex, without gaps between the rows.
    f32 vertices[3][14];
    GrannyCopyMeshVertices(mesh, &GrannyPNGBT33332VertexType, vertices);
    // Takes the places where two vectors start in vertex 1: 3 is the normal, 6 the tangent, 9 the
    // bitangent. The direction of an invented tangent is free, so only unit length and right
    // angles are checked.
    const auto dot = [&](int a, int b) {
        const f32* v = vertices[1];
        return v[a] * v[b] + v[a + 1] * v[b + 1] + v[a + 2] * v[b + 2];
    };
    EXPECT_THAT(std::vector(vertices[1], vertices[1] + 6), ElementsAre(1, 0, 2, 0, 0, 1));
    EXPECT_FLOAT_EQ(dot(6, 6), 1);
    EXPECT_FLOAT_EQ(dot(9, 9), 1);
    EXPECT_FLOAT_EQ(dot(3, 6), 0);
    EXPECT_FLOAT_EQ(dot(6, 9), 0);
}

TEST(ModelFiles, KeepMirroredTrianglesFacingOut) {
    tinygltf::Model document = SmallDocument();
    // A mirrored axis reverses the winding of a triangle. The reader must swap two indices, 0 1 2
    // to 1 0 2, or the triangle would face away from its normal.
    document.nodes[1].scale = {-1, 1, 1};
    const FilePtr file = Read(document);
    const GrannyMesh* mesh = GrannyGetFileInfo(file.get())->models[0]->meshes[0];
    EXPECT_THAT(VertexValues(mesh, 1, 0, 6), ElementsAre(-1, 0, 2, 0, 0, 1));
    // The document stores 32-bit indices, but the loaded mesh has 16-bit ones.
    const auto* indices = static_cast<const u16*>(GrannyGetMeshIndices(mesh));
    EXPECT_THAT(std::vector(indices, indices + 3), ElementsAre(1, 0, 2));
}

TEST(ModelFiles, RefuseDamageWithAReason) {
    using Document = tinygltf::Model;
    // Each case does one kind of damage and names a part of the reason it must give. Byte 96 of
    // the buffer is the low byte of the first index, and 3 is one past the last vertex. Bytes 2
    // and 3 complete the first position's x to 0x7fc00000, which is not a number. Accessor 5 holds
    // the rotations, which need one value for each of the two key times.
    const struct {
        const char* reason;
        std::function<void(Document&)> damage;
    } cases[] = {
        {"node 1 has two parents", [](Document& d) { d.nodes[2].children = {1}; }},
        {"node 9 does not exist", [](Document& d) { d.nodes[2].children = {9}; }},
        {"no sound place or size",
         [](Document& d) {
             // A scale of zero flattens the node, so its transform has no inverse.
             d.nodes[1].scale = {0, 1, 1};
         }},
        {"2 numbers in place of 3",
         [](Document& d) {
             d.nodes[1].translation = {1, 2};
         }},
        {"default scene does not exist", [](Document& d) { d.defaultScene = 4; }},
        {"runs past its buffer", [](Document& d) { d.accessors[0].count = 1000; }},
        {"lies outside the file", [](Document& d) { d.bufferViews[0].byteOffset = 1 << 30; }},
        {"lies outside the file", [](Document& d) { d.accessors[0].byteOffset = 1 << 30; }},
        {"holds another kind of value", [](Document& d) { d.accessors[0].type = TINYGLTF_TYPE_VEC2; }},
        {"accessor 70 does not exist", [](Document& d) { d.animations[0].samplers[0].input = 70; }},
        {"triangle on a vertex that does not exist", [](Document& d) { d.buffers[0].data[96] = 3; }},
        {"beyond all measure", [](Document& d) { d.buffers[0].data[3] = 0x7f, d.buffers[0].data[2] = 0xc0; }},
        {"more values than others", [](Document& d) { d.accessors[1].count = 2; }},
        {"only separate triangles", [](Document& d) { d.meshes[0].primitives[0].mode = TINYGLTF_MODE_LINE; }},
        {"skin that does not exist", [](Document& d) { d.nodes[1].skin = 0; }},
        {"keys are incomplete", [](Document& d) { d.accessors[5].count = 1; }},
        {"names a node or sampler", [](Document& d) { d.animations[0].channels[0].sampler = 1; }},
        {"is sparse or compressed", [](Document& d) { d.accessors[0].bufferView = -1; }},
    };
    // The undamaged document must load, or the refusals below would prove nothing about the
    // damage.
    ASSERT_TRUE(Read(SmallDocument()));
    for (const auto& [expected, damage] : cases) {
        tinygltf::Model document = SmallDocument();
        damage(document);
        std::string reason;
        EXPECT_FALSE(Read(document, &reason)) << expected;
        EXPECT_THAT(reason, HasSubstr(expected));
    }

    // Channels that belong to extensions are ignored, even if they are damaged.
    tinygltf::Model extended = SmallDocument();
    extended.animations[0].channels[0].target_path = "pointer";
    extended.accessors[static_cast<size_t>(extended.animations[0].samplers[0].input)].count = 0;
    EXPECT_TRUE(Read(extended));

    const std::string bytes = WriteBinary(SmallDocument());
    // Tries every length short of the whole, from zero, where cut.data() may be null.
    for (size_t size = 0; size < bytes.size(); ++size) {
        // A copy of its own lets the address sanitizer see a read past the end.
        const std::vector<char> cut(bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(size));
        // A new string each time, so that an earlier reason cannot satisfy the check.
        std::string reason;
        EXPECT_FALSE(GrannyReadEntireFileFromMemory(cut.size(), cut.data(), &reason)) << size;
        EXPECT_NE(reason, "");
    }
}

TEST(ModelFiles, GiveEveryNodeANameOfItsOwn) {
    // Returns the bones that the swing turns.
    const auto findTurned = [](const tinygltf::Model& document) {
        const FilePtr file = Read(document);
        // The span looks into the file, but turned stores copies of the names, which outlive it.
        const std::span<const GrannyBone> bones = file->info.skeletons[0]->bones;
        GrannyModelInstance* instance = GrannyInstantiateModel(file->info.models[0]);
        GrannySetControlClock(GrannyPlayControlledAnimation(0, file->info.animations[0], instance), 1);
        GrannyLocalPose* local = GrannyNewLocalPose(3);
        GrannySampleModelAnimations(instance, 0, 3, local);
        std::vector<std::string> turned;
        for (u32 i = 0; i < 3; ++i) {
            // The last component is the cosine of half the angle: 1 for a bone at rest, 0.707
            // after the quarter turn. The limit of 0.9 lies between them.
            if (GrannyGetLocalPoseTransform(local, i)->orientation[3] < 0.9f) {
                turned.push_back(bones[i].name);
            }
        }
        GrannyFreeLocalPose(local);
        GrannyFreeModelInstance(instance);
        return turned;
    };
    tinygltf::Model nameless = SmallDocument();
    // Node 1 swings, and without a name it is called after its index.
    nameless.nodes[1].name = nameless.nodes[2].name = "";
    EXPECT_THAT(findTurned(nameless), ElementsAre("#1"));

    tinygltf::Model twins = SmallDocument();
    twins.nodes[0].name = "arm";
    // A node without a mesh has -1, so the swap moves the mesh to the post and leaves the arm with
    // none. Two nodes now ask for one name, yet exactly one bone may turn.
    std::swap(twins.nodes[0].mesh, twins.nodes[1].mesh);
    EXPECT_THAT(findTurned(twins), ElementsAre("arm")) << "the mesh of that name stands still";
}
