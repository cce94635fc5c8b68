/*
 * Builds a small world of assets for the model tests: two model files, a list of animations, and
 * two descriptions, one of which names files that do not exist. The constructor of the fixture
 * writes them and starts the world, With loads a description and makes an actor with a drawable of
 * it, and the destructor has them deleted before the world stops. In between, Step moves the
 * drawable and GetTip reads its pose, while the actor collects the events of the animations.
 */
#pragma once

// Models that load through the asset manager in a program without graphics. The model is that of SmallDocument: a
// post, an arm two units up and a tip one unit ahead of it. Its description "arm.mid" has these animations:
//     bucket "moves"    0 "swing" (1 s, a quarter turn to the left, with events), 1 "back" (2 s, to the right)
//     bucket "others"   2 "lost", whose file does not exist

#include "engine/assets/kzdataassets.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "tests/engine/assets/assetworld.h"
#include "tests/host/models/document.h"

#include <gmock/gmock.h>

// Handles count on from bucket to bucket, so the first animation of the second one is 2.
constexpr KZAnimationHandle cSwing = 0, cBack = 1, cLost = 2;

MATCHER_P3(IsNear, x, y, z, "") {
    *result_listener << "it is " << arg.x << ", " << arg.y << ", " << arg.z;
    return (arg - KZVector3(x, y, z)).Length() < 0.01f;
}

class Actor : public KZGameObject3D {
public:
    void AnimationTextEvent(const KZString& text) override {
        mEvents += text.GetUtf8Ptr()[6]; // the letter after "event_"
        // The letter is in mEvents by now, so the callback can already see the event that called
        // it.
        if (mOnEvent)
            mOnEvent();
    }
    bool WantsPoseOverride() override { return mOverridePose != nullptr; }
    // Calls the function without a check, and an empty std::function throws. WantsPoseOverride
    // must have returned true before.
    void OverridePose(f32 elapsed) override { mOverridePose(elapsed); }

    std::string mEvents;
    std::function<void()> mOnEvent;
    std::function<void(f32)> mOverridePose;
};

class Models : public testing::Test, public AssetWorld {
protected:
    Models() {
        using tinygltf::Value;
        tinygltf::Model swing = SmallDocument();
        swing.animations[0].extras =
            Value(Value::Object{{"event_a", Value(0.0)}, {"event_b", Value(0.5)}, {"event_c", Value(1.0)}});
        tinygltf::Animation back = SmallDocument().animations[0];
        back.name = "Back";
        // The numbers go into the buffers of swing, because back becomes an animation of that
        // document and its indices must refer to it.
        back.samplers[0].input =
            host::models::AddNumbers<f32>(swing, std::vector<f32>{0, 2}, TINYGLTF_TYPE_SCALAR);
        // Two quaternions in the order x, y, z, w: no turn at 0 s, and -90 degrees about the y
        // axis at 2 s. The sine and cosine of half that angle are both 0.7071 in size.
        back.samplers[0].output = host::models::AddNumbers<f32>(
            swing, std::vector<f32>{0, 0, 0, 1, 0, -0.70710678f, 0, 0.70710678f}, TINYGLTF_TYPE_VEC4);
        swing.animations.push_back(back);
        Add("arm.glb", host::models::WriteBinary(SmallDocument()), KZGrannyModelAsset::cTypeHash);
        Add("moves.glb", host::models::WriteBinary(swing), KZGrannyModelAsset::cTypeHash);

        KZAnimationSettingsList list;
        const auto addAnimation = [&](u32 bucket, const char* name, const char* file) {
            KZAnimationSettings& settings =
                list.mAnimationBucketArray[bucket].mAnimationSettingsArray.emplace_back();
            settings.mName = name;
            settings.mFileName = file;
        };
        list.mAnimationBucketArray.resize(2);
        // The case of these names differs from that in the tests, and "back" from the "Back" in
        // the file, so the tests hold only if lookups ignore case.
        list.mAnimationBucketArray[0].mName = "Moves";
        list.mAnimationBucketArray[1].mName = "others";
        addAnimation(0, "Swing", "moves.glb");
        addAnimation(0, "back", "moves.glb");
        addAnimation(1, "lost", "lost.glb");
        // The numbers at the end are the places, in the order of the Add calls, of the assets that
        // this one needs: 1 is moves.glb, and for arm.mid 0 and 2 are arm.glb and arm.anims. An
        // Add put in between shifts them.
        Add("arm.anims", Store(&list), KZSerializedDataAsset::cTypeHash, {1});

        KZModelInstanceDescription description;
        description.mModels.emplace_back().mModelFileName = "arm.glb";
        description.mAnimationSettingsFileNames = {"arm.anims"};
        Add("arm.mid", Store(&description), KZSerializedDataAsset::cTypeHash, {0, 2});

        // The same description is changed and stored again, so broken.mid still lists arm.anims
        // and with it lost.glb.
        description.mModels[0].mModelFileName = "missing.glb";
        description.mModels[0].mMaterialListName = {"missing.materials"};
        description.mAnimationSettingsFileNames.push_back("arm.glb"); // an asset of the wrong kind
        Add("broken.mid", Store(&description), KZSerializedDataAsset::cTypeHash, {2});
        // The database comes after the last Add, so that it covers all the assets, and before
        // Start.
        WriteDatabase();
        Start();
        gpLog->AddListener("test", [this](KZLogCategory, KZLogLevel, const char* text) { mLog += text; });
    }

    ~Models() override {
        InUpdate([this] {
            for (KZTypedClass* object : mObjects)
                gpObjectManager->AddToDeleteList(object);
            for (const KZAsset* asset : mAssets)
                gpAssetManager->ReleaseAsset(asset->GetRadId());
        });
        // AddToDeleteList only queues an object. These frames let the deletions happen while the
        // world still runs.
        WaitFrames(4);
        Stop();
    }

    // Loads the description, and then runs the function in an Update job with a drawable of it.
    void With(const char* name, const std::function<void()>& function) {
        InUpdate([&] { mAssets.push_back(Request(name)); });
        // A failure here leaves With but not the test: the function does not run, and the test
        // goes on after the call.
        ASSERT_TRUE(WaitUntil([&] { return mAssets.back()->IsLoaded(); }));
        InUpdate([&] {
            mpDescription = static_cast<KZModelInstanceDescription*>(
                static_cast<KZSerializedDataAsset*>(mAssets.back())->GetObject());
            // The drawable goes in after its actor. A test that deletes the drawable itself relies
            // on this order to take it out again.
            mObjects.push_back(mpActor = KZCreate<Actor>());
            mObjects.push_back(mpDrawable = CreateDrawable(mpActor));
            mpController = mpDrawable->GetAnimationController();
            function();
        });
    }

    // The new drawable is not put into mObjects, so the caller has to see to its end.
    KZGrannyDrawable* CreateDrawable(KZGameObject* owner = nullptr) const {
        auto* drawable = KZCreate<KZGrannyDrawable>();
        drawable->SetModelInstanceDescription(mpDescription, owner);
        return drawable;
    }

    void Step(f32 seconds, u32 count = 1) const {
        for (; count > 0; --count) {
            mpDrawable->Update(seconds);
            mpController->Evaluate(seconds, true);
        }
    }

    // Gives the place before the drawable's placement is applied. The bone is looked up by name
    // each time, as a reload may change its index.
    KZVector3 GetTip(const KZGrannyDrawable* drawable = nullptr) const {
        drawable = drawable ? drawable : mpDrawable;
        return drawable->GetLocalTransformForBone(drawable->FindBone("tip")).GetTranslation();
    }

    // With sets these four. A second call replaces them, while mObjects and mAssets keep the
    // earlier ones for the destructor.
    KZModelInstanceDescription* mpDescription = nullptr;
    Actor* mpActor = nullptr;
    KZGrannyDrawable* mpDrawable = nullptr;
    KZGrannyAnimationController* mpController = nullptr;
    std::vector<KZTypedClass*> mObjects;
    std::vector<KZAsset*> mAssets;
    std::string mLog;
};
