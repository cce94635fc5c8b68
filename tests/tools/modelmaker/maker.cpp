/*
 * Tests for a tool that turns text descriptions and glTF files into Granny files. A test writes
 * its input into a temporary folder, runs the maker on it, and then either loads the resulting
 * bytes through Granny to look at bones and positions, or reads the error and warning texts. The
 * solids are measured one step earlier, on the triangles that the description reader returns, and
 * the preview is judged by its pixels. The expected numbers follow from the sizes and offsets in
 * the descriptions, so a change to those texts changes them too.
 */
#include "host/models/models.h"
#include "tests/files.h"
#include "tests/host/models/document.h"
#include "tools/modelmaker/description.h"
#include "tools/modelmaker/maker.h"
#include "tools/modelmaker/preview.h"

#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <memory>

using namespace host::models;
using testing::ElementsAre;
using testing::FloatNear;
using testing::HasSubstr;

namespace {

auto IsAt(f32 x, f32 y, f32 z) {
    return ElementsAre(FloatNear(x, 1e-3f), FloatNear(y, 1e-3f), FloatNear(z, 1e-3f));
}

// GoogleTest builds a new fixture for each test, so files written by one test do not reach
// another. Within one test they stay, and later files can refer to earlier ones by name.
class ModelMaker : public testing::Test {
protected:
    using FilePtr = std::unique_ptr<GrannyFile, void (*)(GrannyFile*)>;

    // The palette lies beside the descriptions, and the tests take the solids' colours from it. A
    // colour that is not in it, such as pink, is an error that a test below expects.
    ModelMaker() { Write("palette.txt", "red green\nblue"); }

    void Write(const std::string& name, const std::string& text) { WriteFile(mFolder / name, text); }

    // Stands for the successful path: an error in the description fails the test but does not stop
    // it, since a fatal assertion cannot be used in a function that returns a value. The returned
    // pointer owns the file and frees it through Granny.
    FilePtr Make(const std::string& name) {
        const modelmaker::MakeResult result = modelmaker::MakeModel(mFolder / name);
        EXPECT_THAT(result.errors, ElementsAre());
        return {GrannyReadEntireFileFromMemory(result.bytes.size(), result.bytes.data()), GrannyFreeFile};
    }

    const TemporaryFolder mFolder;
};

// Counted from the top, fire_1 is bone 4 and fire_2 is bone 5, and the animation test uses these
// numbers directly. A bone inserted above them would shift both.
const char* const cTower = R"(
bone root
    box red size 4 4 2                      # the foot
    bone mount at 0 0 10 aim
        bone yaw
            bone pitch at 0 1 2
                drum blue size 1 1 5 along y
                bone fire_1 at 2 5 0
                bone fire_2 like fire_1 mirror x
    bone core_01..04 at 0 8 1
)";

} // namespace

// A mod keeps its models outside of the game's content.
TEST_F(ModelMaker, FindsTheGamesPaletteForAnyModel) {
    // This folder holds no palette, so the search has to end at the game's content folder. The
    // result is the folder and not the palette file.
    const TemporaryFolder mod;
    EXPECT_EQ(modelmaker::FindPalette(mod / "Mobs/crab.glb").filename(), "content");
    // The fixture's palette is one folder above the model. Paths compare element by element, so
    // the empty last part, which adds a closing separator, belongs to the expected value.
    EXPECT_EQ(modelmaker::FindPalette(mFolder / "Mobs/crab.glb"), mFolder / "");
}

// The game turns towers about the yaw bone's x and the pitch bone's z, and reads where they face from the
// second row.
TEST_F(ModelMaker, GivesTowersTheAxesThatAimingAsksFor) {
    Write("tower.model", cTower);
    const FilePtr file = Make("tower.model");
    const GrannyModel* model = file->info.models[0];
    std::map<std::string, u32> bones;
    for (const GrannyBone& bone : model->skeleton->bones) {
        // The size is read before the insertion, so the first bone gets 0 and the numbers match
        // the skeleton's order. This needs unique names, as a repeated one would not be added and
        // would leave the count behind.
        bones.emplace(bone.name, static_cast<u32>(bones.size()));
    }
    const auto count = static_cast<u32>(model->skeleton->bones.size());
    GrannyModelInstance* instance = GrannyInstantiateModel(model);
    GrannyLocalPose* local = GrannyNewLocalPose(count);
    GrannyWorldPose* world = GrannyNewWorldPoseNoComposite(count);
    const auto row = [&](const char* bone, u32 index) {
        const f32 identity[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
        // The world pose is built anew on each call, so a row read after a turn includes that turn
        // and what it does to the bones below.
        GrannyBuildWorldPose(model->skeleton, 0, count, local, identity, world);
        // A bone takes 16 floats and a row takes 4 of them. Row 3 of bone 4 thus starts at float 4
        // * 16 + 3 * 4 = 76 and holds the bone's position.
        const f32* values = GrannyGetWorldPose4x4Array(world) + bones.at(bone) * 16 + index * 4;
        return std::vector<f32>(values, values + 3);
    };
    const auto turn = [&](const char* bone, u32 axis) { // by a quarter
        GrannyTransform* transform = GrannyGetLocalPoseTransform(local, bones.at(bone));
        // The sampled orientation is replaced, not turned further. For a quarter turn the
        // quaternion needs the sine and cosine of 45 degrees, both the root of 0.5, on the chosen
        // axis and in the last place.
        std::fill_n(transform->orientation, 4, 0.f);
        transform->orientation[axis] = transform->orientation[3] = std::sqrt(0.5f);
    };
    // No animation plays on the instance, so this fills the local pose with the bones' places at
    // rest.
    GrannySampleModelAnimations(instance, 0, count, local);
    // The offsets of mount, pitch and fire_1 add up: 0 + 0 + 2, 0 + 1 + 5 and 10 + 2 + 0 give 2,
    // 6, 12.
    EXPECT_THAT(row("fire_1", 3), IsAt(2, 6, 12));
    EXPECT_THAT(row("fire_2", 3), IsAt(-2, 6, 12));
    // The second of four bones in a ring is a quarter turn on, which takes 0, 8 to -8, 0. Its
    // second row still points along y, so the ring moves the bones without turning them.
    EXPECT_THAT(row("core_02", 3), IsAt(-8, 0, 1));
    EXPECT_THAT(row("core_02", 1), IsAt(0, 1, 0));
    EXPECT_THAT(row("yaw", 1), IsAt(0, 1, 0));
    turn("yaw", 0);
    EXPECT_THAT(row("yaw", 1), IsAt(1, 0, 0)) << "clockwise from above";
    // Seen from the yaw bone at height 10, fire_1 is at 2, 6. A clockwise quarter turn takes x, y
    // to y, -x and so gives 6, -2, while the height stays.
    EXPECT_THAT(row("fire_1", 3), IsAt(6, -2, 12));
    turn("pitch", 2);
    EXPECT_THAT(row("pitch", 1), IsAt(0, 0, 1)) << "up";
    GrannyFreeWorldPose(world);
    GrannyFreeLocalPose(local);
    GrannyFreeModelInstance(instance);
}

// Every solid is closed, faces outwards with triangles and normals alike, and has the volume that it should.
TEST_F(ModelMaker, MakesSoundSolids) {
    const f32 pi = 3.14159f;
    // The volumes follow from the sizes. The tapered box has 16 at the foot and 4 at the top, so 6
    // / 3 * (16 + 4 + 8) = 56, and its mirror image doubles that. The prism is 4 wide between flat
    // sides, which gives about 13.86 * 6. The hole shrinks with the oval drum, so each of three
    // copies has (8 - 2) * 5 = 30 times pi. The lathe's cone of radius 2 and height 3 has 4 pi,
    // which the size 2 1 2 multiplies by 4.
    const struct {
        const char* text;
        f32 volume;
    } cases[] = {
        {"box red size 4 5 6", 120},
        {"box red size 4 4 6 taper 0.5 0.5 lean 1 2 turn 10 20 30 mirror x", 2 * 56},
        {"prism red size 4 4 6 sides 6 along x", 83},
        {"drum red size 8 8 5 sides 48 bevel 0.1", pi * 80},
        {"drum red size 8 4 5 sides 48 hole 4 bevel 0.1 at 9 0 0 around 3", 3 * pi * 30},
        {"ball red size 8 8 8 sides 48", pi * 256 / 3},
        {"dome red size 8 8 4 sides 48", pi * 128 / 3},
        {"plate red outline 0 0 4 0 0 4 size 1 1 3 bevel 0.05", 24},
        {"plate red outline 0 4 4 0 0 0 size 1 1 3 bevel 0.05", 24}, // the other way round
        {"lathe red profile 0 0 2 0 0 3 size 2 1 2 sides 48 bevel 0.1", pi * 16},
        {"lathe red profile 0 3 2 0 0 0 size 2 1 2 sides 48 bevel 0.1", pi * 16},
    };
    for (const auto& [text, expected] : cases) {
        Write("solid.model", "bone root\n    " + std::string(text));
        std::vector<std::string> errors;
        std::vector<std::filesystem::path> inputs;
        const modelmaker::Description model =
            modelmaker::ReadDescription(mFolder / "solid.model", errors, inputs);
        ASSERT_THAT(errors, ElementsAre());
        // Only the first solid is measured, so mirrored and repeated copies have to be part of its
        // surface for the volumes to fit.
        const modelmaker::Surface& surface = model.solids[0].surface;
        // Corners that share a place may be separate vertices with their own normals. Rounding to
        // thousandths makes them one key, so that neighbouring triangles are seen to meet.
        const auto key = [&](u32 vertex) {
            std::vector<long> place;
            for (u32 i = 0; i < 3; ++i) {
                place.push_back(std::lround(surface.vertices[vertex].position[i] * 1000));
            }
            return place;
        };
        // Counts each directed edge up and its reverse down. Where two triangles meet with the
        // same winding, they run along the edge in opposite directions and the sum is 0. A hole or
        // a flipped triangle leaves another number.
        std::map<std::vector<std::vector<long>>, int> edges;
        f32 volume = 0;
        for (size_t i = 0; i < surface.triangles.size(); i += 3) {
            const u32* corners = &surface.triangles[i];
            const Float4 a = surface.vertices[corners[0]].position, b = surface.vertices[corners[1]].position;
            const Float4 c = surface.vertices[corners[2]].position, across = Cross(b - a, c - a);
            // Adds the signed volume of the tetrahedron between the triangle and the origin. Parts
            // outside the solid cancel out, and a solid that is inside out would get a negative
            // sum.
            volume += Dot(a, Cross(b, c)) / 6;
            for (u32 j = 0; j < 3; ++j) {
                const auto from = key(corners[j]), to = key(corners[(j + 1) % 3]);
                ++edges[{from, to}];
                --edges[{to, from}];
                // The winding and the stored normal must point to the same side. The small
                // allowance lets through triangles without area, whose cross product is 0.
                EXPECT_GT(Dot(across, surface.vertices[corners[j]].normal), -1e-3f) << text;
            }
        }
        EXPECT_THAT(edges, testing::Each(testing::Pair(testing::_, 0))) << text;
        // Bevels cut a little off, and 48 flat sides differ from a circle by less than 1 percent,
        // hence the margin of 6 percent.
        EXPECT_NEAR(volume, expected, expected * 0.06f) << text;
    }
}

TEST_F(ModelMaker, MovesBonesBetweenKeys) {
    Write("tower.model", cTower);
    Write("fire.animation", R"(
model tower.model
length 2
event_fire 0.5 1.5
bone fire_1
    0
    1 move 0 -4 0 turn 0 0 90
    2 evenly
bone fire_2 like fire_1 later 1 mirror x
)");
    // The reversed animation is found through fire.animation, which in turn names the model, so
    // all three files must exist before the first call of Make that needs them.
    Write("back.animation", "reverse fire.animation\nevent_back 0.25");
    const FilePtr model = Make("tower.model"), fire = Make("fire.animation"), back = Make("back.animation");
    // Each call uses a new instance, so no animation from an earlier call blends into the pose.
    const auto place = [&](const FilePtr& file, f32 time, u32 bone) {
        GrannyModelInstance* instance = GrannyInstantiateModel(model->info.models[0]);
        GrannySetControlClock(GrannyPlayControlledAnimation(0, file->info.animations[0], instance), time);
        GrannyLocalPose* local = GrannyNewLocalPose(11);
        GrannySampleModelAnimations(instance, 0, 11, local);
        const f32* position = GrannyGetLocalPoseTransform(local, bone)->position;
        // The position is relative to the pitch bone, whose axes differ from the model's. At rest
        // fire_1 is stored as 0, 5, 2 and becomes 2, 5, 0 here.
        const std::vector<f32> result = {position[2], position[1], -position[0]}; // along the model's axes
        GrannyFreeLocalPose(local);
        GrannyFreeModelInstance(instance);
        return result;
    };
    EXPECT_STREQ(model->info.skeletons[0]->bones[4].name, "fire_1");
    EXPECT_THAT(place(fire, 0.5f, 4), IsAt(2, 3, 0)) << "half way after half the time";
    EXPECT_THAT(place(fire, 1, 4), IsAt(2, 1, 0));
    // A quarter of the way back from y = 1 to y = 5 is 2.
    EXPECT_THAT(place(fire, 1.25f, 4), IsAt(2, 2, 0)) << "evenly";
    // One second later in a loop of 2 seconds means that fire_2 at 0.25 is where fire_1 is at
    // 1.25, with x mirrored.
    EXPECT_THAT(place(fire, 0.25f, 5), IsAt(-2, 2, 0)) << "a second later, so still on the way back";
    // Backwards, 0.75 of 2 seconds is the original's 1.25.
    EXPECT_THAT(place(back, 0.75f, 4), IsAt(2, 2, 0));
    // Only the animation is made again. It is played on the model built before, so the turned
    // position comes from the animation's own keys.
    Write("tower.model", cTower + std::string("backwards"));
    EXPECT_THAT(place(Make("fire.animation"), 0.5f, 4), IsAt(-2, -3, 0)) << "turned with its model";
    ASSERT_EQ(fire->info.animations[0]->textTrack.size(), 2u);
    EXPECT_STREQ(fire->info.animations[0]->textTrack[1].text, "event_fire");
    // The reversed animation has only the event from its own text; the two of fire.animation are
    // not taken over.
    ASSERT_EQ(back->info.animations[0]->textTrack.size(), 1u);
    EXPECT_FLOAT_EQ(back->info.animations[0]->textTrack[0].time, 0.25f);
}

TEST_F(ModelMaker, NamesFileAndLineOfMistakes) {
    Write("tower.model", cTower);
    // The root carries no solid, so 41 bones move the mesh, one more than allowed.
    std::string manyBones = "bone root";
    for (int i = 0; i < 41; ++i) {
        manyBones += "\n bone b" + std::to_string(i) + "\n  box red size 1 1 1";
    }
    // A null text leaves the file unwritten, which is how none.model comes to be missing. Blank
    // lines count in the line numbers, and mistakes that concern the file as a whole have no
    // number.
    const struct {
        const char *name, *text, *mistake;
    } cases[] = {
        {"a.model", "bone root\n  box red size 1 2", "a.model:2: size is missing at the end of the line"},
        {"a.model", "bone root\n  box pink size 1 2 3", "a.model:2: the palette has no colour \"pink\""},
        {"a.model", "bone root\n  box red size 1 0 3", "a.model:2: a solid needs a size above 0"},
        {"a.model", "bone root\n  cube red size 1 1 1", "a.model:2: \"cube\" is neither"},
        {"a.model", "bone root\n  box red size 1 1 1 hole 2", "a.model:2: a box has no hole"},
        {"a.model", "bone root\n  bone b\n\tbox red size 1 1 1", "a.model:3: tabs and blanks are mixed"},
        {"a.model", manyBones.c_str(), "a.model: 41 bones move the mesh \"model\", and the game moves 40"},
        {"a.model", "bone root\n\nbone two", "a.model:3: only the first bone stands alone"},
        {"a.model", "bone root\n  bone root", "a.model:2: there is a bone \"root\" already"},
        {"a.model", "bone root\n  bone b like c", "a.model:2: there is no bone \"c\" beside this one"},
        {"a.model", "bone root\n  bone l_..3 at 1 0 0", "a.model:2: \"l_..3\" is no range"},
        {"a.model", "box red size 1 1 1", "a.model:1: a solid hangs on a bone"},
        {"a.model", "", "a.model: a model needs a bone"},
        {"none.model", nullptr, "none.model: cannot be read"},
        {"a.animation", "model tower.model\nlength 1\nbone leg",
         "a.animation:3: the model has no bone \"leg\""},
        {"a.animation", "model tower.model\nlength 1\nbone yaw\n  0\n  2",
         "a.animation:5: the time must lie within"},
        {"a.animation", "model tower.model", "a.animation: an animation needs a length"},
        {"a.animation", "reverse a.animation", "a.animation:1: this file is the reverse"},
        {"b.model", "bone root\n    bone yaw aim\n        box red size 1 1 1",
         "b.model: the bone \"yaw\" would tip"},
        {"a.glb", "glTF", "a.glb: Too short"},
        {"A.GLB", "glTF", "A.GLB: Too short"},
    };
    for (const auto& [name, text, mistake] : cases) {
        if (text) {
            Write(name, text);
        }
        // The animation cases read the tower.model written at the start, so no case may overwrite
        // it.
        const modelmaker::MakeResult result = modelmaker::MakeModel(mFolder / name);
        ASSERT_FALSE(result.errors.empty()) << mistake;
        EXPECT_THAT(result.errors.front(), HasSubstr(mistake));
    }
}

TEST_F(ModelMaker, WarnsAboutWhatTheGameWillNotUse) {
    const auto getWarnings = [&](const tinygltf::Model& document) {
        Write("a.glb", WriteBinary(document));
        return modelmaker::MakeModel(mFolder / "a.glb").warnings;
    };
    tinygltf::Model document = SmallDocument();
    // The unchanged document gives no warnings, so those expected below come from the changes that
    // follow.
    EXPECT_THAT(getWarnings(document), ElementsAre());

    tinygltf::Primitive& primitive = document.meshes[0].primitives[0];
    primitive.targets = {{{"POSITION", 0}}};
    primitive.attributes["COLOR_0"] = 0;
    document.materials[0].pbrMetallicRoughness.baseColorFactor = {1, 0, 0, 1};
    document.images.emplace_back().bufferView = 0;
    document.images[0].mimeType = "image/png";
    document.animations[0].name = "fire";
    // The matcher fixes both number and order: five changes, five warnings. The animation's new
    // name accounts for the one about Custom Properties.
    EXPECT_THAT(
        getWarnings(document),
        ElementsAre(HasSubstr("Custom Properties"), HasSubstr("morph targets"), HasSubstr("vertex colours"),
                    HasSubstr("material \"paint\""), HasSubstr("pictures inside")));
}

TEST_F(ModelMaker, DrawsAModelInTheColoursOfItsTexture) {
    // The picture has two pixels, FF 00 00 and 00 FF 00. The zero bytes are added as counted
    // strings because a zero inside a literal would end it early.
    Write("skin.ppm", "P6 2 1 255\n\xff" + std::string(3, 0) + "\xff" + std::string(1, 0));
    const modelmaker::Picture picture =
        modelmaker::DrawModel(*Read(SmallDocument()), nullptr, 0, mFolder / "skin.ppm", {.size = 32});
    u32 numRed = 0, numGreen = 0;
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        // A pixel has four bytes, red and green first. Comparing the two works at any brightness,
        // and grey pixels count for neither colour.
        numRed += picture.pixels[i] > picture.pixels[i + 1];
        numGreen += picture.pixels[i] < picture.pixels[i + 1];
    }
    EXPECT_GT(numRed, 0u);
    EXPECT_GT(numGreen, 0u);
}
