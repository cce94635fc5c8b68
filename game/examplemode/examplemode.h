#pragma once

// A small, complete application mode to learn from or to copy. It loads a terrain, a character and a fire. The
// character carries a burning second one, and runs after the point that the user's camera looks at. A second
// camera circles them in the right half of the screen.

#include "engine/core/kzapplicationmode.h"
#include "game/assetviewer/axislines.h"

class AssetViewCameraComponent;
class ExampleActor;
class KZGameCamera;
class KZGameObject;
class OrbitComponent;
class TerrainObject;

class ExampleMode : public KZApplicationMode {
public:
    void Initialize() override { SetName("ExampleMode"); }
    void Activate() override;
    void OnLoadComplete() override;
    void Update(f32 deltaTime) override;
    void Reset() override;
    void Deactivate() override;

private:
    void CreateActors();
    void CreateCameras();
    void CreateSun();
    void FollowCameraTarget();

    KZArray<KZSafePtr<KZAsset>> mRequiredAssets; // each with a reference; the next two are among them
    KZSafePtr<KZAsset> mModelAsset;
    KZSafePtr<KZAsset> mEffectAsset;

    KZSafePtr<ExampleActor> mActor;
    KZSafePtr<ExampleActor> mRiderActor;
    KZSafePtr<TerrainObject> mTerrain;
    KZSafePtr<KZGameObject> mSun;
    KZArray<KZSafePtr<KZGameCamera>> mCameras; // one for each screen segment
    KZSafePtr<OrbitComponent> mOrbitComponent;
    KZSafePtr<AssetViewCameraComponent> mViewCameraComponent;
    AxisLines mAxisLines;

    KZ_CLASS(ExampleMode, KZApplicationMode)
};
