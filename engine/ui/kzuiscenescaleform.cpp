/*
 * Ties a native scene to its clip for as long as the movie is loaded. Bind stores the clip and
 * registers the callbacks, which opens the scene, and Close and Unload let go of the clip and of
 * all values bound to its members. SetPlayerFilter and BindDataMember work through the clip, so
 * they belong between those two points.
 */
#include "engine/ui/kzuiscenescaleform.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/ui/kzuimanagerscaleform.h"

#include <algorithm>
#include <cctype>

void KZSceneParams::DeleteRecord() const {
    // A KZSerializable record is a description that its asset owns, so it is left alone.
    if (!GetRecord<KZSerializable>())
        gpObjectManager->AddToDeleteList(mRecord);
}

void KZUISceneScaleform::Bind(const KZFlashValue& movie, const KZString& filePath) {
    mMovie = movie;
    mFilePath = filePath;
    RegisterCallback("Remove", &KZUISceneScaleform::RemoveFromUI);
    RegisterCallbacks(mParams);
}

void KZUISceneScaleform::DeleteParams() {
    std::exchange(mParams, {}).DeleteRecord();
}

void KZUISceneScaleform::RegisterCallbacks(const KZSceneParams& /*params*/) {
    RegisterCallback("GetPlayerFilter", &KZUISceneScaleform::GetPlayerFilter);
    mIsOpen = true;
}

void KZUISceneScaleform::RegisterCallback(const char* name, std::function<void()> function) {
    KZRegisterCallback(mMovie, name, [function](const KZFlashParams&) { function(); });
}

void KZUISceneScaleform::Unload() {
    // The values belong to others and must not refer to the clip any longer. Emptying the list
    // lets Unload run again after Close without touching them, and lets them be bound anew.
    for (KZFlashValue* value : std::exchange(mBoundValues, {}))
        *value = {};
    mMovie = {};
}

void KZUISceneScaleform::Close() {
    mIsOpen = false;
    Unload();
}

void KZUISceneScaleform::RemoveFromUI() {
    gpUIManager->RemoveSceneByHandle(GetHandle());
}

void KZUISceneScaleform::SetPlayerFilter(u32 filter) {
    mPlayerFilter = filter;
    // The script receives the mask as a signed number, so the default of all players arrives as
    // -1.
    const KZFlashValue argument = GetPlayerFilter();
    mMovie.Invoke("SetPlayerFilter", {&argument, 1});
}

// Walks from the clip through one member per name: "Score.Graph" finds Score, then Graph inside
// it. Every character other than a letter, digit or underscore separates names, so "List[2]" reads
// as List, then 2. If a name is not found, the value stays empty and is not recorded.
void KZUISceneScaleform::BindDataMember(const KZString& path, KZFlashValue* value) {
    if (!KZ_ASSERT(std::ranges::count(mBoundValues, value) == 0,
                   "Attempt to rebind a scaleform data value (%s) that was already bound",
                   path.GetUtf8Ptr()) ||
        !KZ_ASSERT(!path.IsEmpty(), "Bind data member called with null or empty member path name"))
        return;
    *value = {};
    const auto isInName = [](char c) { return std::isalnum(static_cast<u8>(c)) || c == '_'; };
    const std::string_view text = path.GetView();
    KZFlashValue found = mMovie;
    bool hasName = false;
    for (auto begin = std::ranges::find_if(text, isInName); begin != text.end();) {
        const auto end = std::find_if_not(begin, text.end(), isInName);
        const KZFlashValue owner = found;
        if (!KZ_ASSERT(owner.GetMember(std::string(begin, end).c_str(), &found),
                       "Couldn't find a scaleform data value with the name (%s)", path.GetUtf8Ptr()))
            return;
        // Without this flag, a path of separators alone, such as "..", would bind the clip itself.
        hasName = true;
        begin = std::find_if(end, text.end(), isInName);
    }
    if (!hasName)
        return;
    *value = found;
    mBoundValues.push_back(value);
}
