// The part of the UI manager that loads and removes scenes. The root movie does the work and reports back.

#include "engine/assets/kzdataassets.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/deviceio/kzinputlayermanager.h"
#include "engine/ui/kzuilists.h"
#include "engine/ui/kzuimanagerscaleform.h"
#include "engine/ui/kzuiservices.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

namespace {

// After this many Updates, the removed scene is gone.
constexpr u32 cUpdatesUntilReload = 7;

// A handle may arrive as any numeric type.
RuntimeHandle ReadHandle(const KZFlashParams& params, u32 index) {
    if (index >= params.arguments.size())
        return cNoHandle;
    const KZFlashValue& value = params.arguments[index];
    // Adds the three readings instead of asking for the type, which relies on the getters that do
    // not match the value's type returning zero.
    const f64 number = value.GetNumber() + value.GetInt() + value.GetUInt();
    // The range is checked before the cast, because converting a number that does not fit is
    // undefined. Zero, negative numbers, NaN and 4294967296 all give cNoHandle.
    return number > 0.0 && number <= 0xFFFFFFFF ? static_cast<RuntimeHandle>(number) : cNoHandle;
}

// Returns null both for a handle without an object and for an object that is not a scene, so
// callers must check the result.
KZUISceneScaleform* FindScene(RuntimeHandle handle) {
    return dynamic_cast<KZUISceneScaleform*>(gpObjectManager->GetObjectByHandle(handle));
}

bool IsSameName(const KZString& a, const KZString& b) {
    return KZStrCmp(KZFileName(a).GetUtf8Ptr(), KZFileName(b).GetUtf8Ptr(), true) == 0;
}

} // namespace

// Accepts a scene's name or its movie's asset name. LoadPendingScenes depends on the second,
// because it passes file names. The first match in the order of the assets wins. The result points
// into the asset's own list, so use it at once and do not store it.
const KZUISceneListItem* KZUIManagerScaleform::FindSceneListItem(const KZString& name) const {
    for (const KZAsset* asset : mSceneListAssets) {
        const auto* data = dynamic_cast<const KZSerializedDataAsset*>(asset);
        const auto* list = data ? dynamic_cast<const KZUISceneList*>(data->GetObject()) : nullptr;
        if (!list)
            continue;
        for (const KZUISceneListItem& item : list->mSceneList) {
            if (IsSameName(name, item.mSceneName) || IsSameName(name, item.mAssetName))
                return &item;
        }
    }
    KZLogPrintf(KZLogCategory::UI, KZLogLevel::Warning, "Failed to find scene named \"%s\"",
                name.GetUtf8Ptr());
    return nullptr;
}

// Makes the path relative to the root folder. OnMovieLoadComplete puts the same folder in front
// again when the root movie reports the path back.
std::string KZUIManagerScaleform::GetMoviePath(const KZUISceneListItem& item) const {
    KZFileName path = item.mAssetName;
    path.MakeRelativeTo(mRootFolder);
    return ToUrl(path);
}

// Creates the native scene at once but only queues the loading of its movie. The returned scene
// therefore has no clip yet, and OnMovieLoadComplete binds it later, finding it by the handle sent
// with the command. Returns null if the scene is not listed, the root movie is missing or the
// class does not fit.
KZUISceneScaleform* KZUIManagerScaleform::LoadScene(const KZString& sceneName, const KZString& layerName,
                                                    const KZSceneParams& params) {
    KZUISceneScaleform* scene = nullptr;
    const KZUISceneListItem* item = FindSceneListItem(sceneName);
    if (item && KZ_ASSERT(mRootMovie, "Trying to load scene '%s' without have a root movie",
                          sceneName.GetUtf8Ptr())) {
        const KZClassType* type = KZClassTypes::FindByName(item->mCodeBehindClass);
        // The class name comes from data, so this check is what makes the static_cast below valid.
        if (KZ_ASSERT(type && KZClassTypes::IsDerivedFrom(type->mTypeHash, KZUISceneScaleform::cTypeHash),
                      "Unable to find typed class \"%s\" for ui scene \"%s\".",
                      item->mCodeBehindClass.GetUtf8Ptr(), sceneName.GetUtf8Ptr()))
            scene = static_cast<KZUISceneScaleform*>(gpObjectManager->CreateObject(type));
    }
    // No scene has taken over the parameters, so a record created for it must be deleted here or
    // nothing would own it.
    if (!scene) {
        params.DeleteRecord();
        return nullptr;
    }
    scene->mParams = params;
    // An f64 holds every 32-bit handle exactly, so ReadHandle gets the same handle back.
    QueueCommand("LoadMovie", {KZToFlash(item->mSceneName), GetMoviePath(*item), KZToFlash(layerName),
                               KZToFlash(item->mCodeBehindClass), static_cast<f64>(scene->GetHandle()),
                               std::to_string(params.mValue)});
    return scene;
}

void KZUIManagerScaleform::PopScene(const KZString& sceneName, bool flag) {
    // Until the root movie is ready, the lookup is skipped too, so the call does nothing and logs
    // no warning.
    if (const KZUISceneListItem* item = mIsRootMovieReady ? FindSceneListItem(sceneName) : nullptr)
        QueueCommand("PopMovie", {KZToFlash(item->mSceneName), GetMoviePath(*item), flag,
                                  KZToFlash(item->mCodeBehindClass)});
}

void KZUIManagerScaleform::PopAllMovies() {
    QueueCommand("PopAllMovies");
}

// Only queues the request. The scene object lives on until the root movie reports through
// OnMovieUnloadComplete.
void KZUIManagerScaleform::RemoveSceneByHandle(RuntimeHandle handle) {
    QueueCommand("RemoveSceneByHandle", {static_cast<f64>(handle)});
}

void KZUIManagerScaleform::RemoveAllScenesByName(const KZString& sceneName) {
    QueueCommand("RemoveAllScenesByName", {KZToFlash(sceneName)});
}

void KZUIManagerScaleform::SetLayerVisible(const KZString& layerName, bool isVisible) {
    QueueCommand("SetLayerVisible", {KZToFlash(layerName), isVisible});
}

void KZUIManagerScaleform::ToggleFocusDisplay() {
    QueueCommand("ToggleFocusDisplay");
}

// The arguments are the clip, the class name, the movie's path, the layer's name and the scene's handle.
void KZUIManagerScaleform::OnMovieLoadComplete(const KZFlashParams& params) {
    const auto& arguments = params.arguments;
    // The handle is the fifth argument, so a shorter list cannot name a scene. A movie without a
    // class name has no native half. Both report 0.
    if (arguments.size() < 5 || arguments[1].GetString().empty()) {
        *params.result = 0.0;
        return;
    }
    KZUISceneScaleform* scene = FindScene(ReadHandle(params, 4));
    if (!scene)
        return;
    *params.result = static_cast<f64>(scene->GetHandle());
    KZFileName filePath = mRootFolder + arguments[2].GetString();
    filePath.CollapseRelativePath();
    KZLogPrintf(KZLogCategory::UI, KZLogLevel::Info, "Opening scene \"%s\"", filePath.GetUtf8Ptr());
    // Bind comes first, so the scene has its clip and has registered its callbacks before its
    // layer can offer it input.
    scene->Bind(arguments[0], filePath);
    gpInputLayerManager->AddListener(scene, arguments[3].GetString().c_str());
}

void KZUIManagerScaleform::OnPreMovieUnload(const KZFlashParams& params) {
    const RuntimeHandle handle = ReadHandle(params, 0);
    KZUISceneScaleform* scene = FindScene(handle);
    // A movie without a handle has no native scene and is passed over silently. Only a handle
    // whose object is gone raises the assertion. The scene is just closed here, and its object
    // stays until OnMovieUnloadComplete.
    if (handle != cNoHandle &&
        KZ_ASSERT(scene, "OnPreMovieUnload could not find the object from handle %u.", handle))
        scene->Close();
}

void KZUIManagerScaleform::OnMovieUnloadComplete(const KZFlashParams& params) {
    const RuntimeHandle handle = ReadHandle(params, 0);
    KZUISceneScaleform* scene = FindScene(handle);
    if (handle == cNoHandle ||
        !KZ_ASSERT(
            scene,
            "Attempted to delete codebehind for unloaded movie, but can't find the codebehind object."))
        return;
    // The scene leaves its input layer before it lets go of its clip, so no input reaches a
    // half-removed scene. Putting it on the delete list comes last, because the calls before it
    // still use the object.
    gpInputLayerManager->RemoveListener(scene);
    scene->Unload();
    scene->DeleteParams();
    gpObjectManager->AddToDeleteList(scene);
}

// A movie and its script have the same name, except for the extension.
void KZUIManagerScaleform::ReloadScene(KZFileName fileName) {
    // Both files lead to the same movie: "Menu.js" is looked up as "Menu.gfx".
    if (fileName.EndsWith(".js")) {
        fileName.RemoveExtension();
        fileName += ".gfx";
    }
    // Each changed file starts the countdown afresh, so files saved shortly after one another are
    // reloaded together. It also starts when no open scene uses the file, because
    // LoadPendingScenes then still lets the hub open missing scenes.
    mReloadCountdown = cUpdatesUntilReload;
    KZString layerName;
    KZUISceneScaleform* scene = gpInputLayerManager->FindListener(fileName, &layerName);
    // A scene stays in its layer until the next frame, and both of its files may have changed.
    if (!scene || std::ranges::count(mPendingSceneLoads, fileName, &PendingSceneLoad::mSceneName) > 0)
        return;
    RemoveSceneByHandle(scene->GetHandle());
    // Takes the parameters out of the old scene. Otherwise its DeleteParams would delete the
    // record that the reopened scene needs.
    mPendingSceneLoads.push_back({fileName, layerName, std::exchange(scene->mParams, {})});
}

void KZUIManagerScaleform::LoadPendingScenes() {
    // Zero means that no reload is waiting. From 7, the first six calls count down to 1 and
    // return, and the seventh reaches 0 and goes on.
    if (mReloadCountdown == 0 || --mReloadCountdown > 0)
        return;
    // The list is emptied before the loop, so each entry is loaded once, and an entry added
    // meanwhile waits for the next countdown. If a load fails, LoadScene deletes the entry's
    // record.
    for (const PendingSceneLoad& load : std::exchange(mPendingSceneLoads, {})) {
        KZUISceneScaleform* scene = LoadScene(load.mSceneName, load.mLayerName, load.mParams);
        if (scene && mHub)
            mHub->OnSceneReopened(scene);
    }
    if (mHub)
        mHub->OpenMissingScenes();
}
