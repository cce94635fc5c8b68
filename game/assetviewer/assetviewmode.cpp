/*
 * Runs the asset viewer from loading to teardown. Activate requests the assets, OnLoadComplete
 * builds the camera, sky and light, and Deactivate gives them back. In between, Update passes the
 * textures and settings to the engine's managers in every frame, so a command often only has to
 * change a stored value. Commands can arrive before loading is complete, when the settings and the
 * camera component are still null.
 */
#include "game/assetviewer/assetviewmode.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/devtools/kzdebugmenu.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/assetviewer/assetmodesettings.h"
#include "game/assetviewer/assetviewcameracomponent.h"
#include "game/graphics/skyboxdrawable.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <thread>

namespace {

constexpr const char* cSettingsPath = "AssetMode/settings.assetmode";

// Ties a file extension to the list for its names. RegisterMessages fills the lists from it and
// HandleMessage extends them, so a new row serves both.
constexpr std::pair<const char*, KZArray<KZString> ViewableNames::*> cListsByExtension[] = {
    {"mid", &ViewableNames::mModelNames},
    {"cubdds", &ViewableNames::mCubeMapNames},
    {"lut", &ViewableNames::mLUTNames},
};

// Infinity and NaN count as unreadable, which keeps them out of the camera and the effect scale.
std::optional<f32> ReadNumber(const KZString& text) {
    f32 number = 0.0f;
    if (!text.ParseFloat(&number) || !std::isfinite(number))
        return std::nullopt;
    return number;
}

// The tool may send a full path of its own machine. An empty path removes the texture. Returns the reply.
KZString RequestTexture(KZAssetReference<KZTextureAsset>* texture, KZTextureType type, const KZString& path) {
    u32 start = 0;
    path.Find("Textures", &start);
    // Drops what precedes the folder name: "D:/art/Textures/sky.dds" becomes "Textures/sky.dds".
    const KZString name = path.Mid(start);
    // Checked before the request, so that a wrong name leaves the current texture in place.
    if (!name.IsEmpty() && !KZTextureAsset::Exists(name, type))
        return KZFormat("ERROR: %s is not a texture of the right kind.", name.GetUtf8Ptr());
    texture->Request(name);
    return {};
}

KZTexture* GetTexture(const KZTextureAsset* asset) {
    return asset ? asset->GetTexture() : nullptr;
}

} // namespace

AssetModeSettings* AssetViewMode::GetSettings() const {
    return mSettings;
}

AssetViewCameraComponent* AssetViewMode::GetCameraComponent() const {
    return mCameraComponent;
}

// Starting and ending.

void AssetViewMode::RegisterMessages() {
    for (const auto& [extension, list] : cListsByExtension)
        gpAssetManager->GetAssetNamesByExtension(extension, &(mNames.*list));
    // Deactivate does not end this subscription, unlike the one for taps.
    Subscribe(MessageType::AssetAdded);
}

void AssetViewMode::Activate() {
    KZApplicationMode::Activate();
    gpGameManager->mShowFrameRate = true;
    mModel.Load(gpCommandLineArgs->GetParameter(KZOption::Asset));
    // The assets are kept in a list because Deactivate has to release each reference by hand.
    mRequiredAssets = {AddRequiredAsset(gGlobalSettingsPath), AddRequiredAsset(cSettingsPath)};
    StartLoad();
}

void AssetViewMode::OnLoadComplete() {
    Subscribe(MessageType::TapGesture);
    // This reference ends with the method. The one in mRequiredAssets keeps the asset, and with it
    // the object behind mSettings.
    KZAssetReference<KZSerializedDataAsset> settings;
    settings.Find(cSettingsPath);
    // Null if the asset is absent or holds another type. Update then asserts and leaves the
    // settings out.
    mSettings = settings ? KZCheckedCast<AssetModeSettings>(settings->GetObject()) : nullptr;

    mCameraObject = KZCreate<KZGameCamera>("AssetViewModeCamera");
    mCameraComponent = mCameraObject->AddComponent<AssetViewCameraComponent>();
    gpGraphicsManager->RequestScreenSegmentCamera(0, mCameraObject);

    mSkyBoxDrawable = KZCreate<SkyBoxDrawable>();
    mSkyBoxObject = KZCreate<KZGameObject>("skybox");
    mSkyBoxObject->AddComponent<KZSimpleVisualComponent>()->SetModel(mSkyBoxDrawable);

    mDirectionalLight = KZCreate<KZDirectionalLightObject>("LightDirectional");
    gpLightManager->mSun = mDirectionalLight;
    // The bounds reach 1000 units each way from the origin, as far as the axis lines do.
    gpLightManager->SetSceneBounds({-1000.0f, -1000.0f, -1000.0f}, {1000.0f, 1000.0f, 1000.0f});
    // Called last, because Update uses the camera component and the light without checking them
    // once the mode is loaded.
    KZApplicationMode::OnLoadComplete();
}

// Also has to work when loading never finished, so the objects made in OnLoadComplete may still be
// null here.
void AssetViewMode::Deactivate() {
    KZApplicationMode::Deactivate();
    StopWaiting();
    Unsubscribe(MessageType::TapGesture);
    mModel.Load({});
    mEffect.PlayParticleEffect({});
    // Forgetting the name lets the same effect start again after the next activation.
    mLastParticleEffectName.Clear();
    mAxisLines.Release();

    mSkyBoxTextureAsset.Release();
    mReflectionMapAsset.Release();
    mLUTAsset.Release();
    // With the references released, this hands null to the managers, so that they don't keep
    // pointers to textures the viewer has given up.
    ApplyTextures();

    mCameraComponent = nullptr;
    gpObjectManager->AddToDeleteList(std::exchange(mCameraObject, nullptr));
    gpObjectManager->AddToDeleteList(std::exchange(mSkyBoxObject, nullptr));
    gpObjectManager->AddToDeleteList(std::exchange(mDirectionalLight, nullptr));
    // Cleared before the loop below releases the asset that the settings belong to.
    mSettings = nullptr;
    // The exchange empties the list, so a second call would release nothing twice.
    for (const KZAsset* asset : std::exchange(mRequiredAssets, {})) {
        if (asset)
            gpAssetManager->ReleaseAsset(asset->GetRadId());
    }
}

// The frame.

void AssetViewMode::Update(f32 deltaTime) {
    if (!IsLoaded())
        return;
    if (gpInputBindingTable->WasPressed(KZBindingId::NextAnimation))
        mModel.PlayNextAnimation();
    mModel.Update();
    ListParticleEffects();
    gpParticleSystem->SetDebugRendering(false);
    // Repeated in each frame, so that a texture requested by a command appears without further
    // steps once its asset provides one.
    ApplyTextures();
    if (KZ_ASSERT(mSettings, "No settings!"))
        ApplySettings(*mSettings);
    // The same switch governs the camera and the effect, so turning the mouse off stops both from
    // following it.
    if (mCameraComponent->mMouseEnabled)
        mEffect.FollowMouse(mCameraObject);
    KZApplicationMode::Update(deltaTime);
    // Comes after ApplySettings, so that the camera component works with this frame's multipliers.
    gpObjectManager->UpdateGameObjects(deltaTime);
}

// Tries again in each frame until the particle system delivers the names, then returns early
// because the list is no longer empty.
void AssetViewMode::ListParticleEffects() {
    KZArray<KZString>& names = mNames.mParticleEffectNames;
    if (!names.empty())
        return;
    if (!gpParticleSystem->GetEffectNames(&names))
        names.clear();
    std::ranges::sort(names, [](const KZString& a, const KZString& b) {
        return KZStrCmp(a.GetUtf8Ptr(), b.GetUtf8Ptr(), true) < 0;
    });
}

void AssetViewMode::ApplyTextures() {
    KZTexture* sky = GetTexture(mSkyBoxTextureAsset.Get());
    // The drawable is missing when Deactivate calls this before loading was complete.
    if (mSkyBoxDrawable)
        mSkyBoxDrawable->SetTexture(sky);
    gpGraphicsManager->SetSkyTexture(sky);
    gpLightManager->mReflectionMap = GetTexture(mReflectionMapAsset.Get());
    gpLightManager->mColorLUT = GetTexture(mLUTAsset.Get());
}

// Copies the values in each frame, so an edit to the settings shows without a notification.
void AssetViewMode::ApplySettings(const AssetModeSettings& settings) {
    gpLightManager->mGBufferFogSettings = settings.mGBufferFogSettings;
    gpLightManager->mAmbientLightSettings = settings.mAmbientLightSettings;
    mDirectionalLight->ApplySettings(settings.mDirectionalLightSettings);
    mCameraComponent->mRotationMultiplier = settings.mCameraRotationMultiplier;
    mCameraComponent->mZoomMultiplier = settings.mCameraZoomMultiplier;
    CheckParticleEffectName(settings.mParticleEffectName);
    if (settings.mRepeatParticleEffectsAtEnd)
        mEffect.RestartIfEnded();
    if (settings.mDisplayAxisLines)
        mAxisLines.Draw();
    // Holds up the whole Update job. A value of 100 allows at most ten updates a second.
    std::this_thread::sleep_for(std::chrono::milliseconds(settings.mSleepTime));
}

// Only a new name counts, so that an effect chosen by a command stays.
void AssetViewMode::CheckParticleEffectName(const KZString& name) {
    // The name is not recorded while the particle system is loading, so a later frame tries it
    // again.
    if (name == mLastParticleEffectName || !gpParticleSystem->IsLoaded())
        return;
    // Recorded whether or not the effect can be played, so an unknown name is tried once and not
    // in every frame.
    mLastParticleEffectName = name;
    mEffect.PlayParticleEffect(name);
}

// Messages and commands.

void AssetViewMode::HandleMessage(KZMessage* message) {
    if (const auto* added = KZRead<MessageType::AssetAdded>(message)) {
        const KZString& name = std::get<KZString>(*added);
        for (const auto& [extension, list] : cListsByExtension) {
            // The dot is part of the comparison, so "pyramid" does not pass for a model with the
            // extension "mid".
            if (name.EndsWith(KZString(".") + extension, true))
                (mNames.*list).push_back(name);
        }
    } else if (message->mType == MessageType::TapGesture && gpDebugMenu && gpDebugMenu->IsOpen()) {
        // The camera component ignores taps while the menu is open, which leaves them free to step
        // through the animations.
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Info, "AssetViewMode got TapGesture");
        message->SetHandled();
        mModel.PlayNextAnimation();
    }
    // An added asset is not marked as handled above, so the base class gets that message too.
    if (!message->IsHandled())
        KZApplicationMode::HandleMessage(message);
}

// Returns an empty reply on success and a text starting with "ERROR:" on failure. For the
// switches, only the exact parameter "true" means on.
KZString AssetViewMode::HandleDebugCommand(const KZString& command, const KZString& parameters,
                                           const KZArray<KZString>& words) {
    const bool isTrue = parameters == "true";
    if (command == "particleeditorstate") {
        SetParticleEditorState(parameters);
    } else if (command == "playeffect") {
        if (!mEffect.PlayParticleEffect(parameters))
            return KZFormat("ERROR: Failed to find the effect ( %s )!", parameters.GetUtf8Ptr());
    } else if (command == "stopeffect") {
        mEffect.Stop();
    } else if (command == "restarteffect") {
        mEffect.Restart();
    } else if (command == "scaleeffect") {
        // Text that is not a number gives a scale of 0, while setcameradistance keeps its old
        // value in that case.
        mEffect.SetScale(ReadNumber(parameters).value_or(0.0f));
    } else if (command == "loadmodel") {
        if (!mModel.Load(parameters))
            return KZFormat("ERROR: There is no model description %s.", parameters.GetUtf8Ptr());
    } else if (command == "hidemodel") {
        mModel.Load({});
    } else if (command == "setdisplayaxes") {
        // Changes the loaded settings object in memory, and the next Update picks it up.
        if (mSettings)
            mSettings->mDisplayAxisLines = isTrue;
    } else if (command == "repeatparticleeffect") {
        if (mSettings)
            mSettings->mRepeatParticleEffectsAtEnd = isTrue;
    } else if (command == "setcamerarotation") {
        SetCameraRotation(words);
    } else if (command == "setcameradistance") {
        if (mCameraComponent)
            mCameraComponent->mDistance = ReadNumber(parameters).value_or(mCameraComponent->mDistance);
    } else if (command == "mouseenabled") {
        if (mCameraComponent)
            mCameraComponent->mMouseEnabled = isTrue;
    } else if (command == "setskybox") {
        return RequestTexture(&mSkyBoxTextureAsset, KZTextureType::Flat, parameters);
    } else if (command == "setreflectionmap") {
        return RequestTexture(&mReflectionMapAsset, KZTextureType::Cube, parameters);
    } else if (command == "setlut") {
        return RequestTexture(&mLUTAsset, KZTextureType::Volume, parameters);
    } else {
        KZ_FAIL("Command ( %s ) not implemented!", command.GetUtf8Ptr());
        return KZFormat("ERROR: assetviewmode got a command ( %s ) that is not supported!",
                        command.GetUtf8Ptr());
    }
    return {};
}

// The state is "AXES,REPEAT,MOUSE,EFFECT". Any text in the third field switches the mouse on.
void AssetViewMode::SetParticleEditorState(const KZString& state) {
    KZArray<KZString> fields;
    state.Tokenize(",", &fields, true);
    // A state with any other number of fields is ignored whole, which includes one whose effect
    // name contains a comma. "1,0,x,Smoke" shows the axes, stops repeating, enables the mouse and
    // plays Smoke.
    if (fields.size() != 4)
        return;
    if (mSettings) {
        mSettings->mDisplayAxisLines = fields[0] == "1";
        mSettings->mRepeatParticleEffectsAtEnd = fields[1] == "1";
    }
    if (mCameraComponent)
        mCameraComponent->mMouseEnabled = !fields[2].IsEmpty();
    mEffect.PlayParticleEffect(fields[3]);
}

void AssetViewMode::SetCameraRotation(const KZArray<KZString>& words) {
    constexpr f32 cSteepestPhi = 1.5704823f; // just short of the pole
    if (!mCameraComponent)
        return;
    // The angles are the last two of exactly four words. Both must be readable before either is
    // stored, so a bad second number leaves the azimuth alone too.
    const std::optional<f32> theta = words.size() == 4 ? ReadNumber(words[2]) : std::nullopt;
    if (const std::optional<f32> phi = theta ? ReadNumber(words[3]) : std::nullopt) {
        mCameraComponent->mTheta = *theta;
        mCameraComponent->mPhi = *phi;
    }
    // Applies even when no new angles were read. At a right angle the view direction would be
    // parallel to the up vector that the camera component uses.
    mCameraComponent->mPhi = std::clamp(mCameraComponent->mPhi, -cSteepestPhi, cSteepestPhi);
}
