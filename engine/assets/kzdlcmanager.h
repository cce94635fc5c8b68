#pragma once

// Manages the content packs. Each is a folder under "DLC" with its own pack files and a manifest that is
// listed in the database. The packs are mounted once the manifests have been read, and their assets can then
// be requested like any others.

#include "engine/core/kzmanager.h"
#include "engine/utilities/kzusersettings.h"

class KZAsset;
struct KZXmlNode;

class KZDLCItem : public KZTypedClass {
public:
    KZString mId;
    KZString mName;
    KZString mFolder; // empty if the pack is not registered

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
    KZUserSettings* mSettings = nullptr; // maps each pack's id to its folder

    KZ_CLASS(KZDLCManager, KZManager)
};

extern KZDLCManager* gpDLCManager;
