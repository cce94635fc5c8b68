/*
 * Plays the swing of a small three-bone document and checks where bones land in the world pose. A
 * sample goes from the controls of the model instance through the local pose to the world pose,
 * where BonePosition reads it. The tests change weights, clocks and loop counts, or rewrite the
 * local pose and build the world pose from it again.
 */
#include "tests/host/models/document.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace host::models;
using testing::ElementsAre;
using testing::FloatNear;

namespace {

const f32 cIdentity[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

auto IsAt(f32 x, f32 y, f32 z) {
    return ElementsAre(FloatNear(x, 1e-3f), FloatNear(y, 1e-3f), FloatNear(z, 1e-3f));
}

class Playing : public testing::Test {
protected:
    // This body runs before the members are destroyed, so the instance and the poses go while
    // mFile still holds the model.
    ~Playing() override {
        GrannyFreeWorldPose(mWorld);
        GrannyFreeLocalPose(mLocal);
        GrannyFreeModelInstance(mInstance);
    }

    // A bone has 16 numbers, with its position in elements 12 to 14.
    std::vector<f32> BonePosition(u32 bone) {
        const f32* matrix = GrannyGetWorldPose4x4Array(mWorld) + bone * 16;
        return {matrix[12], matrix[13], matrix[14]};
    }
    std::vector<f32> SampleTip() {
        GrannySampleModelAnimationsAccelerated(mInstance, 3, cIdentity, mLocal, mWorld);
        return BonePosition(2);
    }

    // Members are initialised in the order of declaration: the model and the animation come out of
    // the file, and the instance needs the model.
    FilePtr mFile = Read(SmallDocument());
    const GrannyModel* mModel = GrannyGetFileInfo(mFile.get())->models[0];
    const GrannyAnimation* mSwing = GrannyGetFileInfo(mFile.get())->animations[0];
    GrannyModelInstance* mInstance = GrannyInstantiateModel(mModel);
    GrannyLocalPose* mLocal = GrannyNewLocalPose(3);
    GrannyWorldPose* mWorld = GrannyNewWorldPoseNoComposite(3);
};

} // namespace

TEST_F(Playing, BlendsControlsByWeight) {
    EXPECT_THAT(SampleTip(), IsAt(0, 1, 2)) << "at rest without controls";
    GrannyControl* start = GrannyPlayControlledAnimation(0, mSwing, mInstance);
    GrannyControl* end = GrannyPlayControlledAnimation(0, mSwing, mInstance);
    GrannySetControlClock(end, 1);
    const f32 half = std::sqrt(0.5f);
    // Only the ratio of the weights counts: 0.25 alone gives the whole end pose, and 0.3 with 0.3
    // the pose half way, at 45 degrees. With both at zero the arm is back at rest.
    const struct {
        f32 startWeight, endWeight, x, y;
    } cases[] = {{1, 0, 0, 1}, {0, 0.25f, -1, 0}, {0.3f, 0.3f, -half, half}, {0, 0, 0, 1}};
    for (const auto& [startWeight, endWeight, x, y] : cases) {
        GrannySetControlWeight(start, startWeight);
        GrannySetControlWeight(end, endWeight);
        EXPECT_THAT(SampleTip(), IsAt(x, y, 2)) << startWeight << " and " << endWeight;
    }
    GrannyFreeControl(start);
    GrannySetControlWeight(end, 1);
    EXPECT_THAT(SampleTip(), IsAt(-1, 0, 2));
}

TEST_F(Playing, WrapsLoopsAndStopsAtTheLast) {
    GrannyControl* control = GrannyPlayControlledAnimation(0, mSwing, mInstance);
    // The swing lasts 1 s, so what is left is loops minus clock: 3 - 2.5 = 0.5, and 1 - 7 = -6.
    // Outside its range a finite control holds its first or last pose. Zero loops repeat without
    // end, even backwards: -0.5 shows the pose of 0.5.
    const struct {
        u32 loops;
        f32 clock, turns, left;
    } cases[] = {{1, 0.5f, 0.125f, 0.5f},     {1, 1, 0.25f, 0},    {1, 7, 0.25f, -6},
                 {3, 2.5f, 0.125f, 0.5f},     {3, 3, 0.25f, 0},    {1, -1, 0, 2},
                 {0, 7.5f, 0.125f, INFINITY}, {0, 7, 0, INFINITY}, {0, -0.5f, 0.125f, INFINITY}};
    for (const auto& [loops, clock, turns, left] : cases) {
        GrannySetControlLoopCount(control, loops);
        GrannySetControlClock(control, clock);
        const f32 angle = turns * 2 * static_cast<f32>(M_PI);
        EXPECT_THAT(SampleTip(), IsAt(-std::sin(angle), std::cos(angle), 2))
            << loops << " loops at " << clock;
        EXPECT_FLOAT_EQ(GrannyGetControlDurationLeft(control), left);
    }
}

// Towers aim by rewriting bones between sampling and building.
TEST_F(Playing, HonoursRewrittenTransforms) {
    GrannySampleModelAnimations(mInstance, 0, 3, mLocal);
    GrannyTransform* arm = GrannyGetLocalPoseTransform(mLocal, 1);
    arm->orientation[2] = arm->orientation[3] = std::sqrt(0.5f);
    GrannyBuildWorldPose(mModel->skeleton, 0, 3, mLocal, cIdentity, mWorld);
    EXPECT_THAT(BonePosition(2), IsAt(-1, 0, 2));
    // Now the arm's position is ignored, so the tip loses its height of 2 and lies at (10, 20, 30)
    // + (-1, 0, 0).
    arm->flags = GrannyHasOrientation;
    const f32 offset[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 10, 20, 30, 1};
    GrannyBuildWorldPose(mModel->skeleton, 0, 3, mLocal, offset, mWorld);
    EXPECT_THAT(BonePosition(2), IsAt(9, 20, 30)) << "without its position the arm stands on the post";
}

TEST_F(Playing, HangsABoneOnAnotherModelsBone) {
    GrannyPlayControlledAnimation(0, mSwing, mInstance);
    SampleTip();
    f32 offset[16];
    const f32 hook[16] = {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1};
    // The offset brings the bone to the origin and the hook moves it on to (5, 6, 7). -1 stands
    // for no bone, and then bone 0 must arrive there.
    for (const i32 bone : {2, 0, -1}) {
        GrannyGetAttachmentOffset(mModel->skeleton, bone, mLocal, offset);
        GrannyColumnMatrixMultiply4x3(offset, offset, hook);
        GrannyBuildWorldPose(mModel->skeleton, 0, 3, mLocal, offset, mWorld);
        EXPECT_THAT(BonePosition(std::max(bone, 0)), IsAt(5, 6, 7));
    }
}

TEST_F(Playing, RefusesAnimationsOfOtherModels) {
    tinygltf::Model other = SmallDocument();
    // Bones are matched by name, so one renamed bone is enough for both refusals.
    other.nodes[1].name = "leg";
    const FilePtr file = Read(other);
    EXPECT_EQ(GrannyPlayControlledAnimation(0, GrannyGetFileInfo(file.get())->animations[0], mInstance),
              nullptr);
    EXPECT_EQ(GrannyNewMeshBinding(mModel->meshes[0], mModel->skeleton,
                                   GrannyGetFileInfo(file.get())->skeletons[0]),
              nullptr);
}
