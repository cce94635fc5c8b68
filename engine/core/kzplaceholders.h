#pragma once

// The one list of what the frame needs and nobody has built yet. Each class here has its name, its place in
// the order of start, frame and end, and the operations by which the engine's core reaches it; it does
// nothing. Whoever builds the real one deletes it here and includes its header where the compiler misses it.
// The file goes with the last of them.

#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzapplicationmode.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/core/kzmanager.h"
#include "engine/deviceio/kzusermanager.h"
#include "engine/graphics/kzdrawable.h"
#include "engine/graphics/particleeffects/kzparticleeffectdata.h"
#include "engine/math/kzshapes.h"
#include "engine/videoplayer/kzvideoplayer.h"

// Managers. All of them have loaded as soon as they are started.

class KZPlaceholderManager : public KZManager {
public:
    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override {
        const u32 result = KZManager::Initialize(params);
        StartLoad();
        return result;
    }
};

// A screen, as the input layers see it.
class KZUISceneScaleform : public KZMessageTarget {
public:
    virtual bool IsVisible() const { return false; }
    virtual bool IsForPlayer(u32 /*playerMask*/) const { return false; }
    virtual bool IsBlockingDebugLayer() const { return false; }
    virtual bool HandleNavigation(u32 /*direction*/, bool /*isPressed*/) { return false; }
    virtual bool HandleClick(u32 /*button*/, bool /*isPressed*/) { return false; }
    virtual bool HandleButton(u32 /*inputCode*/, bool /*isPressed*/) { return false; }
    virtual void OnNotify(f32 /*deltaTime*/) {}
    const KZString& GetFilePath() const { return mFilePath; }

protected:
    KZString mFilePath;

    KZ_CLASS(KZUISceneScaleform, KZMessageTarget)
};

class DebugLogUI : public KZUISceneScaleform {
public:
    void Toggle() {}

    KZ_CLASS(DebugLogUI, KZUISceneScaleform)
};

class KZUIManagerScaleform : public KZPlaceholderManager {
public:
    void HandleKeyMessage(u32 /*message*/, u64 /*wParam*/, i64 /*lParam*/) {}
    // Whether the player writes into a text field, which then has the keys.
    virtual bool IsTyping() const { return false; }
    virtual void StopTyping() {}
    // Offer what no screen of the layer has taken to the root movie.
    virtual bool SendNavigationToLayer(u32 /*player*/, u32 /*direction*/, const KZString& /*layer*/,
                                       bool /*isPressed*/) {
        return false;
    }
    virtual bool SendClickToLayer(u32 /*button*/, const KZString& /*layer*/, bool /*isPressed*/) {
        return false;
    }
    void ToggleFocusDisplay() {}
    void ReleaseRenderer() {}
    // On the render thread.
    void Render(KZGraphicsDeviceContext* /*context*/) {}
    void PrepareDeviceReset() {}
    void RestoreDeviceReset() {}

    KZ_CLASS(KZUIManagerScaleform, KZManager)
};

// Services.

class KZVideoPlayerDirectShow : public KZVideoPlayer {
public:
    void SubmitForRender() override {}
    void Render(KZGraphicsDeviceContext* /*context*/) override {}
    void Play(const KZString& /*fileName*/, bool /*loop*/) {}
};

// Particle effects. None is ever loaded, so none starts.

class KZParticleEffectInstance {
public:
    void SetVisible(bool /*visible*/) {}
};

class KZPositionedParticleInstance : public KZGameObject3D {
public:
    void CreateEffect(KZParticleEffectData* /*effect*/, const KZVector3& position, bool /*warmUp*/) {
        SetPosition(position);
    }
    // Lets go of the effect, at once or when it has run out.
    void Release(bool /*immediate*/) {}
    void StopEffect() {}
    // Null once the effect has ended.
    KZParticleEffectInstance* GetEffectInstance() const { return nullptr; }

    KZ_CLASS(KZPositionedParticleInstance, KZGameObject3D)
};

class KZAttachedParticleInstance : public KZPositionedParticleInstance {
public:
    void Create(KZParticleEffectData* /*effect*/, KZGameObject3D* parent, i32 boneIndex, bool /*warmUp*/) {
        AttachToParent(parent, boneIndex);
    }
    void SetOffset(const KZVector3& /*offset*/) {}

    KZ_CLASS(KZAttachedParticleInstance, KZPositionedParticleInstance)
};

class KZMovingParticleInstance : public KZPositionedParticleInstance {
public:
    void Create(KZParticleEffectData* effect, const KZVector3& position, const KZVector3& velocity,
                bool warmUp) {
        CreateEffect(effect, position, warmUp);
        SetVelocity(velocity);
    }

    KZ_CLASS(KZMovingParticleInstance, KZPositionedParticleInstance)
};

class KZParticleSystem : public KZAssetLoader {
public:
    void StartUp() { StartLoad(); }
    void UpdateEffectList() {}
    void SetPaused(bool /*paused*/) {}
    void ReleaseAssets() {}
    // In the Render job.
    void PrepareRenderData(KZGraphicsDeviceContext* /*context*/) {}
    void QueueUpdate() {}
    void PreRender() {}
    KZParticleEffectData* FindEffectData(const KZString& /*name*/) const { return nullptr; }
    // A command of the editing tool, with its parameter and all words of its line. Gives what went wrong.
    KZString HandleRemoteCommand(const KZString& command, const KZString& /*parameter*/,
                                 const KZArray<KZString>& /*words*/) {
        return KZFormat("ERROR: The particle system got an unrecognized command: %s", command.GetUtf8Ptr());
    }

    KZ_CLASS(KZParticleSystem, KZAssetLoader)
};

// Application modes, for game/.

// Needs what every mode needs: the global settings.
class KZPlaceholderMode : public KZApplicationMode {
public:
    void Activate() override {
        KZApplicationMode::Activate();
        mSettings = AddRequiredAsset(gGlobalSettingsPath);
        StartLoad();
    }
    void Deactivate() override {
        KZApplicationMode::Deactivate();
        if (const KZAsset* settings = std::exchange(mSettings, nullptr))
            gpAssetManager->ReleaseAsset(settings->GetRadId());
    }

private:
    KZAsset* mSettings = nullptr;
};

class MenuMode : public KZPlaceholderMode {
    KZ_CLASS(MenuMode, KZApplicationMode)
};
class AssetViewMode : public KZPlaceholderMode {
    KZ_CLASS(AssetViewMode, KZApplicationMode)
};
class ExampleMode : public KZPlaceholderMode {
    KZ_CLASS(ExampleMode, KZApplicationMode)
};
class LauncherMode : public KZPlaceholderMode {
    KZ_CLASS(LauncherMode, KZApplicationMode)
};
class ToolMode : public KZPlaceholderMode {
    KZ_CLASS(ToolMode, KZApplicationMode)
};

extern KZUIManagerScaleform* gpUIManager;
extern DebugLogUI* gpDebugLogUI; // null while there is none
extern KZVideoPlayerDirectShow* gpVideoPlayer;
extern KZParticleSystem* gpParticleSystem;
