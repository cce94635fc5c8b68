// What it costs to update and submit animated mobs, against the bare computation of their poses; and how many draws
// equal blocks take. It runs the whole program, whose renderer is kept from drawing what is measured.

#include "bench/ratio.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "tests/game/graphics/models/stage.h"

using namespace host::models;

namespace {

constexpr u32 cCount = 10000;
constexpr f32 cFrameTime = 1.0f / 60.0f;

class CountedFloor : public KZInstancedGrannyDrawable {
public:
    void Render(KZGraphicsDeviceContext*, KZRenderPass*, u32 passCount, KZBucketRenderable*) override {
        mDrawCount += passCount;
    }
    std::atomic<u32> mDrawCount = 0;
};

struct BareMob {
    GrannyModelInstance* mpInstance;
    GrannyControl* mpControl;
    GrannyWorldPose* mpPose;
    f32 mClock;
};

void MeasureMobs(Stage& stage, const char* name) {
    const KZModelInstanceDescription* description = stage.Load(name);
    const KZAnimationHandle walk = description->GetAnimationBucketIndex("walk");
    const GrannyModel* model = description->GetFirstModel()->GetModels()[0];
    const GrannyAnimation* animation =
        description->GetAnimationAsset(walk)->GetGrannyModel().FindAnimation("walk");
    const auto boneCount = static_cast<u32>(model->skeleton->bones.size());

    std::vector<BareMob> bareMobs;
    std::vector<KZGrannyDrawable*> mobs;
    std::vector<KZPlacement> placements(cCount);
    for (u32 i = 0; i < cCount; ++i) {
        GrannyModelInstance* instance = GrannyInstantiateModel(model);
        bareMobs.push_back({instance, GrannyPlayControlledAnimation(0, animation, instance),
                            GrannyNewWorldPoseNoComposite(boneCount), 0.013f * i});
        GrannySetControlLoopCount(bareMobs.back().mpControl, 0);
    }
    for (u32 i = 0; i < cCount; ++i) {
        KZGrannyDrawable* mob = mobs.emplace_back(KZCreate<KZGrannyDrawable>());
        mob->SetModelInstanceDescription(description, nullptr);
        mob->GetAnimationController()->SetAlwaysEvaluate(true);
        mob->GetAnimationController()->PlayAnimation(walk, {.mLoop = true, .mStartTime = 0.013f * i});
        placements[i].mPosition = {2.0f * (i % 100) - 100, 2.0f * (i / 100) - 100, 0}; // all are in view
        placements[i].UpdateMatrix();
    }

    GrannyLocalPose* local = GrannyNewLocalPose(boneCount);
    const auto poseAll = [&] {
        for (BareMob& mob : bareMobs) {
            GrannySetControlClock(mob.mpControl, mob.mClock += cFrameTime);
            GrannySampleModelAnimationsAccelerated(mob.mpInstance, boneCount, KZMatrix44().m[0], local,
                                                   mob.mpPose);
        }
    };
    // Drawables submit nothing while drawing is disabled. It is disabled again before the submitted mobs would be drawn.
    const auto updateAndSubmit = [&](u32 count) {
        gpGraphicsManager->SetDrawingEnabled(true);
        for (u32 i = 0; i < count; ++i) {
            mobs[i]->SetPlacement(placements[i]);
            mobs[i]->Update(cFrameTime);
            mobs[i]->GetAnimationController()->Evaluate(cFrameTime, false);
            if (!mobs[i]->Submit())
                std::abort();
        }
        gpGraphicsManager->SetDrawingEnabled(false);
    };
    // They take turns, so that each finds the cache full of other data, as in a game. The first frames fill the passes'
    // buckets, so the best of several turns counts.
    double bare = 1e30, all = 1e30, half = 1e30;
    const auto measure = [&](double* best, auto&& code) {
        stage.Run();
        *best = std::min(*best, bench::Seconds(code));
    };
    for (u32 turn = 0; turn < 75; ++turn) {
        measure(&bare, poseAll);
        measure(&all, [&] { updateAndSubmit(cCount); });
        measure(&half, [&] { updateAndSubmit(cCount / 2); });
    }
    std::printf("%s, %u bones: poses %.2f ms, update and submit %.2f ms\n", name, boneCount, bare * 1e3,
                all * 1e3);
    bench::Report(KZFormat("10,000 mobs of %u bones, to their bare poses", boneCount).GetUtf8Ptr(),
                  all / bare, 2.0);
    bench::Report(KZFormat("10,000 mobs of %u bones, to twice 5,000", boneCount).GetUtf8Ptr(),
                  all / (2 * half), 1.3);

    GrannyFreeLocalPose(local);
    for (u32 i = 0; i < cCount; ++i) {
        GrannyFreeModelInstance(bareMobs[i].mpInstance);
        GrannyFreeWorldPose(bareMobs[i].mpPose);
        gpObjectManager->AddToDeleteList(mobs[i]);
    }
}

void CountBlockDraws(Stage& stage) {
    auto* floor = static_cast<CountedFloor*>(
        stage.Add<KZGameObject3D, CountedFloor>(stage.Describe({{"Blocks/floor_4.glb", 0.0f}}), {})
            ->GetModelInstance());
    for (u32 i = 0; i < cCount; ++i)
        floor->AddInstance(KZMatrix44());
    stage.Run(2);
    floor->SetEnabled(false); // it has been submitted in one frame
    stage.Run(2);
    bench::Report("draws for 10,000 equal blocks", floor->mDrawCount, 5.0);
}

} // namespace

int main() {
    RunOnStage("-windowsize 64 64", [](Stage& stage) {
        CountBlockDraws(stage);
        gpGraphicsManager->SetDrawingEnabled(false);
        MeasureMobs(stage, "Mobs/drifter.mid");
        MeasureMobs(stage, "Samples/keeper.mid");
    });
}
