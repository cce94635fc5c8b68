#pragma once

// Content packs: each a folder below "DLC" with a manifest, which the database lists, and pack files of its
// own. Once the manifests are read, the packs are mounted, and their assets can be had like all others.

#include "engine/core/kzmanager.h"
#include "engine/utilities/kzusersettings.h"

class KZAsset;
struct KZXmlNode;

class KZDLCItem : public KZTypedClass {
public:
    KZString mId;
    KZString mName;
    KZString mFolder; // empty for a pack that nobody has registered

    KZ_CLASS(KZDLCItem, KZTypedClass)
};

class KZDLCManager : public KZManager {
public:
    KZDLCManager() { SetName("KZDLCManager"); }

    const KZArray<KZDLCItem>& GetItems() const { return mDLCItems; }

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void OnLoadComplete() override;
    void HandleMessage(KZMessage*) override {}
    void Shutdown() override;

private:
    void LoadUserSettings();
    void SaveUserSettings();
    void RegisterDLCFolder(const KZString& id, const KZString& folder);
    void RequireManifests();
    void AddItem(const KZXmlNode& manifest);

    KZArray<KZAsset*> mManifestAssets;
    KZArray<KZDLCItem> mDLCItems;
    KZUserSettings* mSettings = nullptr; // the folder of each pack by its id

    KZ_CLASS(KZDLCManager, KZManager)
};

extern KZDLCManager* gpDLCManager;
