/*
 * Links each content pack's id to its folder and mounts its pack files once the manifests are
 * loaded. Initialize must load the settings first, because registering a folder writes into them,
 * and it requests the manifests last. OnLoadComplete then passes each Manifest node to AddItem,
 * which lists the pack and looks up its folder in the same settings.
 */
#include "engine/assets/kzdlcmanager.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzserialize.h"
#include "engine/utilities/debug/kzlog.h"

KZDLCManager* gpDLCManager = nullptr;

namespace {

const char* const cSettingsFile = "dlcsettings.userbin";

// Reading and writing share this path, so both handle the version and the object in the same
// order.
bool SerializeSettings(KZStream* stream, bool isWriting, KZUserSettings** settings) {
    KZSerializeContext context{cSettingsFile};
    return KZSerializeContext::SerializeVersion(&context, stream, isWriting) &&
           KZSerialize(&context, stream, isWriting, settings) && context.PostSerialize(isWriting);
}

} // namespace

u32 KZDLCManager::Initialize(const KZManagerInitParams* params) {
    const u32 typeHash = KZManager::Initialize(params);
    LoadUserSettings();
    RegisterDLCFolder("DLC1", "DLC\\DLC1\\");
    RegisterDLCFolder("DLC2", "DLC\\DLC2\\");
    RequireManifests();
    return typeHash;
}

void KZDLCManager::LoadUserSettings() {
    KZStream stream;
    if (KZFile::Exists(cSettingsFile) && stream.Open(cSettingsFile, false)) {
        KZ_ASSERT(SerializeSettings(&stream, false, &mSettings), "We failed to load %s!", cSettingsFile);
        KZ_ASSERT(mSettings, "We loaded a NULL object for %s!", cSettingsFile);
    }
    // If the file is absent or yields no object, empty settings are created, because
    // RegisterDLCFolder and AddItem use mSettings without a null test.
    if (!mSettings)
        mSettings = KZCreate<KZUserSettings>();
}

void KZDLCManager::SaveUserSettings() {
    KZStream stream;
    if (stream.Open(cSettingsFile, true))
        KZ_ASSERT(SerializeSettings(&stream, true, &mSettings) && stream.Close(), "We failed to save %s!",
                  cSettingsFile);
}

void KZDLCManager::RegisterDLCFolder(const KZString& id, const KZString& folder) {
    KZUserSetting* setting = mSettings->GetSetting(id, true);
    // The file is written only when the stored value differs, so a start with unchanged folders
    // saves nothing. A setting with no values or several is replaced by the single folder.
    if (setting->mValues.size() == 1 && setting->mValues[0] == folder)
        return;
    setting->mValues = {folder};
    SaveUserSettings();
}

void KZDLCManager::RequireManifests() {
    KZArray<KZString> names;
    gpAssetManager->GetAllAssetNames("DLC\\*\\manifest.xml", &names);
    for (const KZString& name : names) {
        // Null results are left out, so OnLoadComplete can use every entry without a test.
        if (KZAsset* manifest = AddRequiredAsset(name, 1))
            mManifestAssets.push_back(manifest);
    }
    StartLoad();
}

void KZDLCManager::OnLoadComplete() {
    for (KZAsset* asset : mManifestAssets) {
        if (const auto* manifest = KZCheckedCast<KZXmlAsset>(asset)) {
            for (const KZXmlNode& node : manifest->GetDom().GetNodes()) {
                if (node.mName == "Manifest")
                    AddItem(node);
            }
        }
        // The nodes belong to the asset, so it is released only after they have been read. An
        // asset that is not XML is released too.
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    }
    mManifestAssets.clear();
}

void KZDLCManager::AddItem(const KZXmlNode& manifest) {
    KZDLCItem& item = mDLCItems.emplace_back();
    item.mId = manifest.GetAttribute("id");
    for (const KZXmlNode& child : manifest.mChildren) {
        if (child.mName == "Name" && !child.mText.IsEmpty())
            item.mName = child.mText;
    }
    const KZUserSetting* setting = mSettings->GetSetting(item.mId, false);
    // The pack is already in mDLCItems here, so one without a known folder stays listed with an
    // empty mFolder and nothing is mounted.
    if (!setting) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Warning, "DLC: No folder is known for %s",
                    item.mName.GetUtf8Ptr());
        return;
    }
    if (setting->mValues.empty() || setting->mValues[0].IsEmpty())
        return;
    item.mFolder = setting->mValues[0];
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "DLC: Loading RAD for DLC %s",
                item.mName.GetUtf8Ptr());
    gpAssetManager->MountPackFiles(item.mFolder, false);
}

void KZDLCManager::Shutdown() {
    mDLCItems.clear();
    // The member is cleared as the object is handed over, so the manager keeps no pointer to
    // settings that are due for deletion.
    gpObjectManager->AddToDeleteList(std::exchange(mSettings, nullptr));
    KZManager::Shutdown();
}
