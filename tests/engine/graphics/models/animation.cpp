/*
 * Plays animations on an arm model and checks where its tip is, which events fire and how often
 * poses are built. Step and Update move time on, and the controller is asked for times, weights
 * and poses in between. The swing lasts one second and turns the tip by a quarter circle, and the
 * expected times and positions rest on this. The last test needs no model and draws from animation
 * buckets.
 */
#include "engine/math/kzrandom.h"
#include "engine/threads/kzframeclock.h"
#include "tests/engine/graphics/models/modelworld.h"

#include <set>

namespace {

TEST_F(Models, AnimationsBlendIntoEachOtherAndEnd) {
    With("arm.mid", [&] {
        EXPECT_THAT(GetTip(), IsNear(0, 1, 2)) << "there is a pose before any update";
        mpController->PlayAnimation(cSwing, {.mSpeed = 2.0f});
        // At twice the speed, 0.25 s reach the middle of the swing, which is 45 degrees. Another
        // 0.3 s would lead to 1.1 s, past the end.
        Step(0.25f);
        EXPECT_THAT(GetTip(), IsNear(-0.707f, 0.707f, 2));
        EXPECT_TRUE(mpController->IsAnimationPlaying(cSwing));
        Step(0.3f);
        EXPECT_THAT(GetTip(), IsNear(-1, 0, 2)) << "it holds its last frame";
        EXPECT_FALSE(mpController->IsAnimationPlaying(cSwing));

        mpController->PlayAnimation(cBack, {.mStartTime = 2.0f, .mBlendTime = 0.5f});
        // This is a quarter of the blend time, so the weights stand at 3 to 1. Three more steps
        // complete the blend.
        Step(0.125f);
        EXPECT_NEAR(mpController->GetAnimationWeight(cSwing), 0.75f, 0.01f);
        EXPECT_NEAR(mpController->GetAnimationWeight(cBack), 0.25f, 0.01f);
        Step(0.125f, 3);
        EXPECT_THAT(GetTip(), IsNear(1, 0, 2));

        mpController->StopAllAnimations();
        mpController->PlayAnimationByHandle(cBack);
        EXPECT_TRUE(mpController->IsAnimationPlaying(cBack))
            << "at once, though it was stopped in this frame";
        gTimeScale = 3.0f;
        Step(0.5f);
        // The scale is global and would carry over into later steps and tests. It turned the 0.5 s
        // above into 1.5 s.
        gTimeScale = 1.0f;
        EXPECT_FLOAT_EQ(mpController->GetAnimationTime(cBack), 1.5f);

        const KZAnimationPlayRequest both[] = {{cSwing, 1.0f, 0.0f, 1.0f, true, true},
                                               {cBack, 1.0f, 0.0f, 1.0f, true, true}};
        mpController->PlayAnimations(both, 0.0f);
        Step(0.1f, 5);
        EXPECT_NEAR(mpController->GetAnimationTime(cSwing), 0.3f, 0.001f) << "at their mean rate of 0.75";
        EXPECT_NEAR(mpController->GetAnimationTime(cBack), 0.6f, 0.001f);
    });
}

// The swing has the events a, b and c at its start, its middle and its end.
TEST_F(Models, EachCrossingOfAnEventFiresItOnce) {
    const auto repeat = [](u32 count) {
        std::string text;
        while (count-- > 0)
            text += "abc";
        return text;
    };
    // An event at the start time itself fires, so "from the middle" begins with b. Where a loop
    // turns, c comes before a. A step of 3.6 s covers three cycles, then a at 3 s and b at 3.5 s.
    // The hour is 3600.125 s long, which adds one a, and 1/64 is exact in binary, so its sums do
    // not drift. The absurd speed fires the events of 100 cycles and no more, which bounds the
    // work of one step.
    const struct {
        const char* name;
        KZAnimationPlaySettings settings;
        f32 step;
        u32 steps;
        std::string events;
    } cases[] = {
        {"once", {}, 0.15f, 20, "abc"},
        {"steps that land on the events", {.mLoop = true}, 0.25f, 9, "abcabca"},
        {"several cycles in one step", {.mLoop = true}, 3.6f, 1, "abcabcabcab"},
        {"from the middle", {.mStartTime = 0.5f}, 0.1f, 10, "bc"},
        {"from a later cycle", {.mLoop = true, .mStartTime = 7.6f}, 0.1f, 5, "ca"},
        {"standing still", {.mSpeed = 0.0f}, 0.1f, 10, "a"},
        {"an hour of frames", {.mLoop = true}, 1.0f / 64, 3600 * 64 + 8, repeat(3600) + "a"},
        {"an absurd speed", {.mLoop = true, .mSpeed = 1e30f}, 0.1f, 1, repeat(100)},
    };
    With("arm.mid", [&] {
        for (const auto& test : cases) {
            mpController->StopAllAnimations();
            mpActor->mEvents.clear();
            mpController->PlayAnimation(cSwing, test.settings);
            for (u32 i = 0; i < test.steps; ++i)
                mpDrawable->Update(test.step);
            EXPECT_EQ(mpActor->mEvents, test.events) << test.name;
        }

        mpActor->mEvents.clear();
        mpController->PlayAnimation(cSwing, {.mLoop = true});
        Step(0.1f, 12);
        // At 1.2 s the second cycle is under way, so the swing must end at 2 s: it still plays at
        // 1.9 s, and its last event is the second c.
        mpController->SetAnimationEndAfterCycle(cSwing);
        Step(0.1f, 7);
        EXPECT_TRUE(mpController->IsAnimationPlaying(cSwing));
        Step(0.1f, 20);
        EXPECT_FALSE(mpController->IsAnimationPlaying(cSwing));
        EXPECT_EQ(mpActor->mEvents, "abcabc");

        mpActor->mEvents.clear();
        // The callback restarts the very animation whose event is being fired. Each of the three
        // steps therefore begins at time 0 and fires a again.
        mpActor->mOnEvent = [&] { mpController->PlayAnimation(cSwing, {}); };
        mpController->PlayAnimation(cSwing, {});
        Step(0.1f, 3);
        EXPECT_EQ(mpActor->mEvents, "aaa") << "an owner may answer an event by starting again";
    });
}

TEST_F(Models, PosesAreBuiltWhenDueAndSeen) {
    With("arm.mid", [&] {
        u32 count = 0;
        f32 total = 0.0f;
        // About 30 of 100 updates build a pose. Each is given the time since the one before, so
        // that the elapsed times still add up to about 1 s.
        mpActor->mOverridePose = [&](f32 elapsed) {
            ++count;
            total += elapsed;
            // A quarter turn about x takes the arm from the y axis to the z axis, and its tip from
            // (0, 1, 2) to (0, 0, 3).
            mpDrawable->SetLocalQuatForBone(mpDrawable->FindBone("arm"),
                                            KZQuaternion::FromAxisAngle(KZVector3::cUnitX, 1.5708f));
        };
        const auto countInASecond = [&] {
            count = 0;
            for (u32 i = 0; i < 100; ++i)
                mpController->Evaluate(0.01f, false);
            return count;
        };
        EXPECT_NEAR(countInASecond(), 30, 1);
        EXPECT_NEAR(total, 1.0f, 0.04f);
        EXPECT_THAT(GetTip(), IsNear(0, 0, 3)) << "the owner has raised the arm";
        mpController->SetVisible(false);
        EXPECT_EQ(countInASecond(), 0u);
        mpController->SetAlwaysEvaluate(true);
        EXPECT_EQ(countInASecond(), 100u);
    });
}

TEST_F(Models, APoseOnDemandIsThatOfTheLastEvaluation) {
    With("arm.mid", [&] {
        mpController->SetPoseOnDemand(true);
        mpController->PlayAnimation(cSwing, {.mSpeed = 2.0f});
        Step(0.125f, 2);
        EXPECT_THAT(GetTip(), IsNear(-0.707f, 0.707f, 2));
        Step(0.3f);
        // Stopping does not change the pose by itself: the tip stays at the end of the swing until
        // the next step returns the arm to rest.
        mpController->StopAllAnimations();
        EXPECT_THAT(GetTip(), IsNear(-1, 0, 2));
        Step(0.1f);
        EXPECT_THAT(GetTip(), IsNear(0, 1, 2));
    });
}

TEST_F(Models, AStoredControllerGoesOnWhereItWas) {
    With("arm.mid", [&] {
        mpController->PlayAnimation(cSwing, {.mLoop = true});
        Step(0.1f, 16);
        KZStream stream;
        stream.OpenGrowingBuffer();
        KZSerializeContext context;
        ASSERT_TRUE(mpController->Serialize(&context, &stream, true));
        EXPECT_EQ(stream.GetSize(), 23u + 3 * 54);
        const auto read = [&](KZGrannyAnimationController& controller, u64 size) {
            KZStream bytes;
            bytes.AttachBuffer(stream.GetBuffer(), size);
            // All bytes must be used up, even by a controller without slots for them, or whatever
            // follows in a stream would be misread.
            return controller.Serialize(&context, &bytes, false) && bytes.GetBytesLeft() == 0;
        };
        KZGrannyAnimationController unbound;
        EXPECT_TRUE(read(unbound, stream.GetSize())) << "it skips the slots that it lacks";

        const KZVector3 tip = GetTip();
        mObjects.push_back(mpDrawable = CreateDrawable(mpActor));
        mpController = mpDrawable->GetAnimationController();
        ASSERT_TRUE(read(*mpController, stream.GetSize()));
        EXPECT_EQ(GetTip(), tip);
        mpActor->mEvents.clear();
        // Going on from 1.6 s, five steps pass 2 s, where both c and a lie. The b at 1.5 s must
        // not fire again.
        Step(0.1f, 5);
        EXPECT_EQ(mpActor->mEvents, "ca");
    });
}

TEST(AnimationBuckets, ChooseByTheirBehaviour) {
    KZRandom random(1);
    // A fixed seed makes the choices repeatable. The generator is local, so gpRandom must be
    // restored before the test returns.
    KZRandom* const before = std::exchange(gpRandom, &random);
    const auto choose = [](KZAnimationPlayBehavior behavior, std::vector<f32> weights) {
        KZAnimationBucketSettings bucket;
        bucket.mPlayBehavior = behavior;
        for (const f32 weight : weights)
            bucket.mAnimationSettingsArray.emplace_back().mProbability = weight;
        std::string choices;
        for (u32 i = 0; i < 300; ++i)
            choices += static_cast<char>('0' + bucket.ChooseAnimation());
        return choices;
    };
    using enum KZAnimationPlayBehavior;
    EXPECT_TRUE(choose(InOrder, {0, 0, 0}).starts_with("0120120"));
    const std::string weighted = choose(Random, {3, 0, 1});
    // Weights of 3 and 1 give the first animation 300 * 3 / 4 = 225 choices on average, and a
    // weight of 0 gives none.
    EXPECT_NEAR(std::ranges::count(weighted, '0'), 225, 30);
    EXPECT_EQ(std::ranges::count(weighted, '1'), 0);
    const std::string varied = choose(NeverTwiceInARow, {9, 1, 1});
    EXPECT_EQ(std::ranges::adjacent_find(varied), varied.end());
    // With a single animation the rule has to give way, since there is no other choice.
    EXPECT_EQ(choose(NeverTwiceInARow, {1}), std::string(300, '0'));
    const std::string each = choose(EachOnce, {9, 1, 1});
    // The 300 choices make 100 rounds of three, so no round reaches past the end.
    for (auto round = each.begin(); round != each.end(); round += 3)
        EXPECT_EQ(std::set(round, round + 3).size(), 3u);
    gpRandom = before;
}

} // namespace
