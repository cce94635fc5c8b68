/*
 * Checks a drawable made from a model description: its answers about animations, bounds and rays,
 * a second drawable on one of its bones, and what reloads and absent files leave behind. With
 * loads a description and runs the body of a test in an Update job. What takes further frames,
 * such as a reload or a deletion, is awaited with WaitUntil after that job. Poses are judged by
 * the bone "tip", which is at (0, 1, 2) at rest.
 */
#include "tests/engine/graphics/models/modelworld.h"

namespace {

using testing::HasSubstr;

TEST_F(Models, AnswerForAnimationsBoundsAndRays) {
    With("arm.mid", [&] {
        // Lookups ignore case. "moves" names a bucket and not an animation, so it gives
        // cNoAnimation.
        EXPECT_EQ(mpDescription->GetAnimationBucketIndex("LOST"), cLost);
        EXPECT_EQ(mpDescription->GetAnimationBucketIndex("moves"), cNoAnimation);
        EXPECT_EQ(mpDescription->ChooseAnimationFromBucket("Others"), cLost);

        KZPlacement placement;
        placement.mPosition = {10, 0, 0};
        placement.mScale = {2, 2, 2};
        placement.UpdateMatrix();
        mpDrawable->SetPlacement(placement);
        // The sphere takes the scale but not the position. The triangle spans 0 to 1 in x and y at
        // z = 2, so at twice the size its centre is (1, 1, 4) and its radius half the diagonal,
        // the root of 2.
        EXPECT_THAT(mpDrawable->GetBoundingSphere().mCenter, IsNear(1, 1, 4));
        EXPECT_NEAR(mpDrawable->GetBoundingSphere().mRadius, 1.414f, 0.001f);

        // The triangle covers half of its box.
        const auto drop = [&](f32 x, f32 y, bool precise, f32 limit = cMaxFloat) {
            KZRayPickResult ray;
            ray.mOrigin = {x, y, 10};
            ray.mDirection = -KZVector3::cUnitZ;
            ray.mDistance = limit;
            return mpDrawable->HitTest(ray, precise) ? ray.mDistance : -1.0f;
        };
        // Rays meet the model where it is placed: from z = 10 down to z = 4 is 6, which a limit of
        // 5 does not reach. The point (11.5, 1.5) lies in the box but beyond the slanted edge, so
        // the precise test misses it.
        EXPECT_FLOAT_EQ(drop(10.5f, 0.5f, true), 6);
        EXPECT_FLOAT_EQ(drop(10.5f, 0.5f, true, 5), -1);
        EXPECT_FLOAT_EQ(drop(11.5f, 1.5f, true), -1);
        EXPECT_FLOAT_EQ(drop(11.5f, 1.5f, false), 6);
    });
}

TEST_F(Models, AnAttachedDrawableFollowsItsBoneAndDiesWithItsParent) {
    KZSafePtr<KZGrannyDrawable> child;
    With("arm.mid", [&] {
        child = CreateDrawable();
        mpDrawable->AttachDrawable(child, mpDrawable->FindBone("tip"), child->FindBone("arm"));
        EXPECT_THAT(GetTip(child), IsNear(0, 2, 2));
        KZPlacement placement;
        placement.mPosition = {10, 0, 0};
        placement.UpdateMatrix();
        mpDrawable->SetPlacement(placement);
        mpController->PlayAnimation(cSwing, {});
        child->GetAnimationController()->PlayAnimation(cSwing, {});
        // Step drives the parent alone. Its quarter turn brings its tip to (9, 0, 2), and the
        // child's tip is one unit further on the same line.
        Step(1.0f);
        EXPECT_THAT(child->GetPlacement().mMatrix.TransformPoint(GetTip(child)), IsNear(8, 0, 2))
            << "its own arm stays on the bone, however it swings";
        gpObjectManager->AddToDeleteList(mpDrawable);
        // The drawable is the last object that With put in, and the destructor would delete it
        // again. The child is not in the list, so its end has to come from its parent.
        mObjects.pop_back();
    });
    EXPECT_TRUE(WaitUntil([&] { return !child; }));
}

TEST_F(Models, AReloadKeepsTheAnimationAndADamagedFileKeepsTheModel) {
    With("arm.mid", [&] {
        mpController->PlayAnimation(cSwing, {});
        Step(0.5f);
    });
    const auto reload = [&](const std::string& bytes, const std::function<bool()>& isOver) {
        WriteFile("arm.glbbin", bytes);
        InUpdate([] { gpAssetManager->RequestReload("arm.glb"); });
        EXPECT_TRUE(WaitUntil(isOver));
    };
    tinygltf::Model longer = SmallDocument();
    longer.nodes[2].translation = {0, 0, -3};
    longer.nodes.emplace_back().name = "one more";
    // The new node comes before the arm, so an animation tied to its bones by their old order
    // would turn the wrong one.
    longer.nodes[0].children = {3, 1};
    reload(host::models::WriteBinary(longer),
           [&] { return mpDescription->GetFirstModel()->GetVersion() == 2; });
    InUpdate([&] {
        Step(0.5f);
        EXPECT_EQ(mpDrawable->GetAnimationController(), mpController);
        EXPECT_THAT(GetTip(), IsNear(-3, 0, 2));
        // The animation went on from 0.5 s to 1 s: after a restart the tip would be elsewhere, and
        // an event might be in the list twice.
        EXPECT_EQ(mpActor->mEvents, "abc");
    });

    // The asset fails, yet the pose below is still that of the arm of three units from the reload
    // before.
    reload("no model",
           [&] { return mpDescription->mModels[0].mModelAsset->GetState() == KZAssetState::Failed; });
    InUpdate([&] {
        Step(0.5f);
        EXPECT_THAT(GetTip(), IsNear(-3, 0, 2));
        EXPECT_THAT(mLog, HasSubstr("Failed to read the model file arm.glb"));
    });
}

TEST_F(Models, AReloadKeepsWhichAnimationComesNext) {
    With("arm.mid", [&] { EXPECT_EQ(mpDescription->ChooseAnimationFromBucket("moves"), cSwing); });
    const u32 version = mpDescription->GetVersion();
    InUpdate([] { gpAssetManager->RequestReload("arm.mid"); });
    // IsLoaded may still be true of the old data, so the version must have changed as well.
    EXPECT_TRUE(WaitUntil([&] { return mAssets[0]->IsLoaded() && mpDescription->GetVersion() != version; }));
    // The bucket hands out its animations in turn. If the reload had begun a new round, this would
    // be cSwing again.
    InUpdate([&] { EXPECT_EQ(mpDescription->ChooseAnimationFromBucket("moves"), cBack); });
}

TEST_F(Models, WhatIsMissingIsLoggedAndDoesNothing) {
    With("arm.mid", [&] {
        mpController->PlayAnimationByHandle(cLost);
        mpController->PlayAnimation(255, {});
        Step(0.1f);
        EXPECT_FALSE(mpController->IsAnimationPlaying(cLost));
        EXPECT_THAT(GetTip(), IsNear(0, 1, 2));
    });
    // The list arm.anims still loads here, so cSwing has its settings but no model to move.
    With("broken.mid", [&] {
        mpController->PlayAnimationByHandle(cSwing);
        Step(0.1f);
        KZRayPickResult ray;
        ray.mDirection = KZVector3::cUnitZ;
        EXPECT_FALSE(mpDrawable->HitTest(ray));
        EXPECT_FALSE(mpDrawable->Submit());
        EXPECT_EQ(mpDrawable->FindBone("tip"), -1);
        EXPECT_EQ(mpDrawable->GetHeight(), 0.0f);
        for (const char* text :
             {"animation: lost.glb", "model: missing.glb", "list: missing.materials", "settings: arm.glb"})
            EXPECT_THAT(mLog, HasSubstr(text));
    });
}

} // namespace
