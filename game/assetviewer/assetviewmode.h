#pragma once

// The asset viewer. It shows one model and one particle effect under the light of its settings file, through an
// orbit camera. The editing tool chooses what is shown; docs/assetviewer.md lists its commands and the controls.
// The mode belongs to the Update job and writes no files.

#include "engine/assets/kzassetreference.h"
#include "engine/core/kzapplicationmode.h"
#include "engine/graphics/kzgraphicsassets.h"
#include "game/assetviewer/axislines.h"
#include "game/assetviewer/viewedeffect.h"
#include "game/assetviewer/viewedmodel.h"

struct AssetModeSettings;
class AssetViewCameraComponent;
class KZDirectionalLightObject;
class KZGameObject;
class SkyBoxDrawable;

// The assets that the viewer can be asked to show.
struct ViewableNames {
    KZArray<KZString> mModelNames;
    KZArray<KZString> mCubeMapNames;
    KZArray<KZString> mLUTNames;
    KZArray<KZString> mParticleEffectNames; // sorted, and empty until all effects have loaded
};

class AssetViewMode : public KZApplicationMode {
public:
    const ViewedModel& GetModel() const { return mModel; }
    const ViewedEffect& GetEffect() const { return mEffect; }
    const ViewableNames& GetNames() const { return mNames; }
    // Both are null until the mode has loaded.
    AssetModeSettings* GetSettings() const;
    AssetViewCameraComponent* GetCameraComponent() const;

    KZString HandleDebugCommand(const KZString& command, const KZString& parameters,
                                const KZArray<KZString>& words) override;

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void Activate() override;
    void OnLoadComplete() override;
    void Update(f32 deltaTime) override;
    void Deactivate() override;
    void Reset() override { mNames = {}; }

private:
    void ListParticleEffects();
    void ApplyTextures();
    void ApplySettings(const AssetModeSettings& settings);
    void CheckParticleEffectName(const KZString& name);
    void SetParticleEditorState(const KZString& state);
    void SetCameraRotation(const KZArray<KZString>& words);

    ViewedModel mModel;
    ViewedEffect mEffect;
    AxisLines mAxisLines;
    ViewableNames mNames;
    KZString mLastParticleEffectName; // the one that the settings named last

    KZArray<KZSafePtr<KZAsset>> mRequiredAssets; // each entry holds a reference
    KZSafePtr<AssetModeSettings> mSettings;
    KZAssetReference<KZTextureAsset> mSkyBoxTextureAsset, mReflectionMapAsset, mLUTAsset;

    KZSafePtr<KZGameCamera> mCameraObject;
    KZSafePtr<AssetViewCameraComponent> mCameraComponent;
    KZSafePtr<KZDirectionalLightObject> mDirectionalLight;
    KZSafePtr<KZGameObject> mSkyBoxObject;
    KZSafePtr<SkyBoxDrawable> mSkyBoxDrawable;

    KZ_CLASS(AssetViewMode, KZApplicationMode)
};
