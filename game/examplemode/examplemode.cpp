/*
 * Runs the example scene through the stages of a mode. Activate requests the assets,
 * OnLoadComplete builds actors, terrain and cameras, Update drives them, and Deactivate queues
 * them for deletion and releases the assets. In each frame the view camera's target is put on the
 * ground, the actor is sent there, and the orbiting camera is centred on the actor. The sun is
 * created later than the rest, because it needs a terrain that is ready.
 */
#include "game/examplemode/examplemode.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/particleeffects/kzparticleeffectdata.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kznetworkmanager.h"
#include "engine/terrainwrapper/terrainobject.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/assetviewer/assetviewcameracomponent.h"
#include "game/assetviewer/orbitcomponent.h"
#include "game/examplemode/exampleactor.h"
#include "game/examplemode/exampleactorvisualcomponent.h"

namespace {

// Used twice: the biome that Activate loads must be the one that the terrain is given.
constexpr const char* cBiomePath = "Terrain/sample_biome.bio";
// The rider hangs on this bone of its carrier, and the fire burns on the bone with the same index
// in the rider.
constexpr i32 cCarryingBone = 3;

// Returns null for a missing asset.
template <class T>
T* GetRecord(KZAsset* asset) {
    // A null asset needs no test of its own, because dynamic_cast turns a null pointer into null.
    const auto* data = dynamic_cast<KZSerializedDataAsset*>(asset);
    return data ? dynamic_cast<T*>(data->GetObject()) : nullptr;
}

} // namespace

// A mode first asks for its assets. OnLoadComplete follows in a later frame, when all of them have loaded.
void ExampleMode::Activate() {
    KZApplicationMode::Activate();
    for (const char* name : {"Terrain/5input.ter", cBiomePath, gGlobalSettingsPath})
        mRequiredAssets.emplace_back(AddRequiredAsset(name));
    mEffectAsset = mRequiredAssets.emplace_back(AddRequiredAsset("FX/fx_ch_fire.kzx"));
    mModelAsset = mRequiredAssets.emplace_back(AddRequiredAsset("Samples/bearer.mid"));
    StartLoad();
}

void ExampleMode::OnLoadComplete() {
    CreateActors();
    mTerrain = KZCreate<TerrainObject>("Terrain");
    mTerrain->SetBiomeFileName(cBiomePath);
    CreateCameras();
    KZApplicationMode::OnLoadComplete();
}

void ExampleMode::CreateActors() {
    mActor = KZCreate<ExampleActor>("Granny");
    mRiderActor = KZCreate<ExampleActor>("Granny2");
    // Without the model, neither actor gets its visual component, and ExampleActor::Update then
    // never calls Advance.
    if (const auto* model = GetRecord<KZModelInstanceDescription>(mModelAsset)) {
        for (ExampleActor* actor : {mActor, mRiderActor})
            actor->AddModelComponent(model, false, ExampleActorVisualComponent::ClassType());
    }
    // From here on the rider has a parent, so its Update follows that placement and plays "idle"
    // instead of running.
    mRiderActor->AttachToParent(mActor, cCarryingBone);
    if (auto* fire = GetRecord<KZParticleEffectData>(mEffectAsset))
        mRiderActor->PlayEffectOnBone(fire, cCarryingBone, false, KZVector3::cZero);
}

void ExampleMode::CreateCameras() {
    const u32 count = gpCommandLineArgs->IsSpecified(KZOption::IPad) ? 1 : 2;
    // Two segments are each 0.5 wide, and start at 0.0 and 0.5. A single one covers the full
    // width.
    const f32 width = 1.0f / static_cast<f32>(count);
    gpGraphicsManager->RequestScreenSegmentCount(count);
    for (u32 segment = 0; segment < count; ++segment) {
        KZGameCamera* camera = mCameras.emplace_back(KZCreate<KZGameCamera>());
        // The angle narrows with the segment: with two cameras, each gets half of its default
        // field of view.
        camera->SetFieldOfView(camera->GetFieldOfView() * width);
        gpGraphicsManager->RequestScreenSegmentCamera(segment, camera);
        gpGraphicsManager->RequestScreenSegmentViewport(
            segment, {static_cast<f32>(segment) * width, 0.0f, width, 1.0f});
        gpGraphicsManager->RequestRenderContext(segment, {});
    }
    // The last camera orbits and the first is the user's. With a single segment they are the same
    // camera, which then carries both components.
    mOrbitComponent = mCameras.back()->AddComponent<OrbitComponent>();
    mOrbitComponent->mHeight = 2.5f;
    mOrbitComponent->mRadius = 10.0f;
    mViewCameraComponent = mCameras.front()->AddComponent<AssetViewCameraComponent>();
}

void ExampleMode::CreateSun() {
    // Failing is normal while the terrain is not ready. Update calls this again in each frame
    // until mSun is set.
    if (!mTerrain->IsReady() || !mTerrain->CreateSunLight())
        return;
    // Keeping the light here ends those attempts and lets Deactivate delete it.
    mSun = gpLightManager->mSun;
    gpLightManager->mSun->ApplySettings({});
}

void ExampleMode::Update(f32 deltaTime) {
    // The code below uses the terrain, the actor and the camera components without a null check,
    // and they do not exist before OnLoadComplete.
    if (!IsLoaded())
        return;
    if (gpInputBindingTable->WasPressed(KZBindingId::SwitchCamera)) {
        // One state decides both, so exactly one of the two components is enabled after a press,
        // whatever they were before.
        const bool wasOrbiting = mOrbitComponent->IsEnabled();
        mOrbitComponent->SetEnabled(!wasOrbiting);
        mViewCameraComponent->SetEnabled(wasOrbiting);
    }
    if (!mSun)
        CreateSun();
    // Comes before the game objects are updated, so that the actor already moves towards this
    // frame's target.
    FollowCameraTarget();
    mAxisLines.Draw();
    KZApplicationMode::Update(deltaTime);
    // Game objects move, animate and draw only while the current mode updates them.
    gpObjectManager->UpdateGameObjects(deltaTime);
}

void ExampleMode::FollowCameraTarget() {
    // This is a reference, so the height goes back into the camera component and the user's view
    // follows the ground. Its x and y stay as they are.
    KZVector3& target = mViewCameraComponent->mTarget;
    target.z = mTerrain->IsReady() ? mTerrain->GetHeightAtWorldXY(target) : 0.0f;

    const KZVector3 position = mActor->GetWorldPlacement().mPosition;
    const KZVector3 way = target - position;
    // At the actor's speed of 10, a run of 100 units takes 10 seconds. Anything farther, or more
    // than 10 units higher or lower, is a jump.
    mActor->MoveTo(target, std::abs(way.z) > 10.0f || way.Length() > 100.0f);
    // Around the actor's feet, the camera would spend half of each swing below the ground.
    mOrbitComponent->mCenter = position + KZVector3::cUnitZ * (mOrbitComponent->mHeight + 1.0f);
}

void ExampleMode::Reset() {
    // The scene itself keeps its state; this resets the network game, if there is one.
    if (KZNetworkGame* game = gpNetworkManager->GetNetworkGame())
        game->Reset();
}

// The mode may be left at any time, also while it is still loading.
void ExampleMode::Deactivate() {
    KZApplicationMode::Deactivate();
    StopWaiting();
    // Undoes the split screen of CreateCameras before its cameras go to the delete list.
    gpGraphicsManager->RequestScreenSegmentCount(1);
    gpGraphicsManager->RequestScreenSegmentViewport(0, {});
    mAxisLines.Release();
    // Each exchange empties the member as its object is handed over, so the next activation starts
    // without old pointers.
    for (KZGameCamera* camera : std::exchange(mCameras, {}))
        gpObjectManager->AddToDeleteList(camera);
    gpObjectManager->AddToDeleteList(std::exchange(mRiderActor, nullptr));
    gpObjectManager->AddToDeleteList(std::exchange(mActor, nullptr));
    gpObjectManager->AddToDeleteList(std::exchange(mTerrain, nullptr));
    gpObjectManager->AddToDeleteList(std::exchange(mSun, nullptr));
    // Gives back the references that Activate took, after the objects that use the assets have
    // been queued for deletion.
    for (const KZAsset* asset : std::exchange(mRequiredAssets, {})) {
        // An entry can be null, and then has no id to release by.
        if (asset)
            gpAssetManager->ReleaseAsset(asset->GetRadId());
    }
}
