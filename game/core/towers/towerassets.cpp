// The tower system's descriptions: loading them and looking them up.

#include "game/core/towers/towersystem.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/auras/kzaurasystem.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/descriptions/descriptionassets.h"
#include "game/core/descriptions/projectiledescription.h"
#include "game/core/descriptions/specialweapondescription.h"
#include "game/core/descriptions/towerdescription.h"

#include <algorithm>

namespace {

constexpr KZLogCategory cLog = KZLogCategory::TowerSystem;

struct AssetKind {
    const char* mEnding;
    u32 mTypeHash;
    const char* mTitle; // for the log
};

constexpr AssetKind cAssetKinds[] = {
    {"tower", TowerDescription::cTypeHash, "tower"},
    {"boost", BoostTowerDescription::cTypeHash, "tower"},
    {"specialweapon", SpecialWeaponDescription::cTypeHash, "special weapon"},
    {"projectile", ProjectileDescription::cTypeHash, "projectile"},
};

const AssetKind* FindKind(const KZString& fileName) {
    for (const AssetKind& kind : cAssetKinds)
        if (fileName.EndsWith(kind.mEnding, true))
            return &kind;
    return nullptr;
}

template <class Description>
Description* FindByName(const KZArray<Description*>& list, KZString Description::*key, const KZString& name) {
    const auto found = std::ranges::find(list, name, key);
    return found == list.end() ? nullptr : *found;
}

template <class Description>
void SortByValue(KZArray<Description*>* list) {
    std::ranges::stable_sort(*list, {}, &Description::mSortValue);
}

} // namespace

void TowerSystem::LoadTowerAssets() {
    if (!gpCommandLineArgs->IsSpecified(KZOption::IgnoreGameplayAssets)) {
        for (const AssetKind& kind : cAssetKinds) {
            KZArray<KZAsset*> assets;
            AddRequiredAssetsByExtension(&assets, kind.mEnding);
            mAssets.insert(mAssets.end(), assets.begin(), assets.end());
        }
    }
    StartLoad();
}

void TowerSystem::Reset() {
    mTowerDescriptions.clear();
    mBoostTowerDescriptions.clear();
    mProjectileDescriptions.clear();
    mSpecialWeaponDescriptions.clear();
    for (const KZAsset* asset : std::exchange(mAssets, {}))
        if (asset && gpAssetManager)
            gpAssetManager->ReleaseAsset(asset->GetRadId());
    DestroyAllObjects();
}

void TowerSystem::RegisterMessages() {
    Subscribe(MessageType::AssetAdded);
    Subscribe(MessageType::AssetReloaded);
    Subscribe(MessageType::AuraSystemLoadingComplete);
}

void TowerSystem::HandleMessage(KZMessage* message) {
    if (const auto* added = KZRead<MessageType::AssetAdded>(message))
        OnAssetAdded(std::get<0>(*added));
    else if (const auto* reloaded = KZRead<MessageType::AssetReloaded>(message))
        OnAssetReloaded(std::get<1>(*reloaded));
    else if (message->mType == MessageType::AuraSystemLoadingComplete && IsLoaded())
        ComputeTowerStatMaxima();
    if (!message->IsHandled())
        KZAssetLoader::HandleMessage(message);
}

void TowerSystem::OnAssetAdded(const KZString& fileName) {
    if (KZAsset* asset = FindKind(fileName) ? AddRequiredAsset(fileName) : nullptr) {
        mAssets.emplace_back(asset);
        PostDescriptionsChanged(fileName);
    }
}

void TowerSystem::OnAssetReloaded(u32 assetId) {
    const auto found = std::ranges::find_if(
        mAssets, [&](const KZAsset* asset) { return asset && asset->GetRadId() == assetId; });
    if (found == mAssets.end())
        return;
    SortByValue(&mTowerDescriptions);
    SortByValue(&mBoostTowerDescriptions);
    PostDescriptionsChanged((*found)->GetFileName());
}

void TowerSystem::PostDescriptionsChanged(const KZString& fileName) {
    const AssetKind* kind = FindKind(fileName);
    if (kind && kind->mTypeHash == ProjectileDescription::cTypeHash)
        KZPost<MessageType::ProjectileDescriptionsChanged>(GetHandle(), cSubscribers);
    else
        KZPost<MessageType::TowerDescriptionsChanged>(GetHandle(), cSubscribers);
}

void TowerSystem::OnLoadComplete() {
    KZPost<MessageType::TowerDescriptionsChanged>(GetHandle(), cSubscribers);
    KZPost<MessageType::ProjectileDescriptionsChanged>(GetHandle(), cSubscribers);
    if (gpAuraSystem && gpAuraSystem->IsLoaded())
        ComputeTowerStatMaxima();
}

void TowerSystem::OnAssetLoaded(KZAsset* asset, bool success) {
    if (success)
        ProcessAsset(asset);
}

void TowerSystem::ProcessAsset(KZAsset* asset) {
    const KZString& fileName = asset->GetFileName();
    const char* file = fileName.GetUtf8Ptr();
    const auto* data = dynamic_cast<KZSerializedDataAsset*>(asset);
    const AssetKind* kind = FindKind(fileName);
    if (!data)
        KZLogPrintf(cLog, KZLogLevel::Error, "Failed to serialize asset \"%s\".", file);
    else if (!kind)
        KZLogPrintf(cLog, KZLogLevel::Error, "Unexpected asset as a tower description encountered: \"%s\".",
                    file);
    else if (!data->GetObject() || !data->GetObject()->IsA(kind->mTypeHash))
        KZLogPrintf(cLog, KZLogLevel::Error, "Failed to serialize asset as a %s description \"%s\".",
                    kind->mTitle, file);
    else
        AddDescription(data->GetObject(), fileName);
}

bool TowerSystem::AddDescription(KZSerializable* description, const KZString& assetName) {
    const char* file = assetName.GetUtf8Ptr();
    const auto refuse = [&](const char* kind, const KZString& name, const char* assets,
                            const KZSerializable* first, const KZString& level = "") {
        KZLogPrintf(cLog, KZLogLevel::Error,
                    "Duplicate %s found ( \"%s\"%s ) when processing %s.  Duplicate asset: \"%s\".  The game "
                    "uses \"%s\".",
                    kind, name.GetUtf8Ptr(), level.GetUtf8Ptr(), assets, file,
                    FindAssetName(mAssets, first).GetUtf8Ptr());
        return false;
    };

    if (auto* tower = dynamic_cast<TowerDescription*>(description)) {
        const char* name = tower->mTowerTypeName.GetUtf8Ptr();
        if (const auto* first = GetTowerDescription(tower->mTowerTypeName, tower->mUpgrade))
            return refuse("tower", tower->mTowerTypeName, "tower assets", first,
                          KZFormat(", %d", tower->mUpgrade));
        mTowerDescriptions.push_back(tower);
        SortByValue(&mTowerDescriptions);
        KZLogPrintf(cLog, KZLogLevel::Info, "Tower Data: %s, %d | Dps = %0.2f", name, tower->mUpgrade,
                    static_cast<f64>(tower->GetTotalDamagePerSecond()));
    } else if (auto* boost = dynamic_cast<BoostTowerDescription*>(description)) {
        if (const auto* first = GetBoostTowerDescription(boost->mTowerTypeName))
            return refuse("boost tower", boost->mTowerTypeName, "tower assets", first);
        mBoostTowerDescriptions.push_back(boost);
        SortByValue(&mBoostTowerDescriptions);
    } else if (auto* weapon = dynamic_cast<SpecialWeaponDescription*>(description)) {
        if (const auto* first = GetSpecialWeaponDescription(weapon->mTypeName))
            return refuse("special weapon", weapon->mTypeName, "assets", first);
        mSpecialWeaponDescriptions.push_back(weapon);
    } else if (auto* projectile = dynamic_cast<ProjectileDescription*>(description)) {
        if (const auto* first = GetProjectileDescription(projectile->mProjectileTypeName))
            return refuse("projectile", projectile->mProjectileTypeName, "assets", first);
        mProjectileDescriptions.push_back(projectile);
    } else {
        return false;
    }
    return true;
}

TowerDescription* TowerSystem::GetTowerDescription(const KZString& name, u16 level) const {
    for (TowerDescription* description : mTowerDescriptions)
        if (description->mUpgrade == level && description->mTowerTypeName == name)
            return description;
    return nullptr;
}

BoostTowerDescription* TowerSystem::GetBoostTowerDescription(const KZString& name) const {
    return FindByName(mBoostTowerDescriptions, &BoostTowerDescription::mTowerTypeName, name);
}

SpecialWeaponDescription* TowerSystem::GetSpecialWeaponDescription(const KZString& name) const {
    return FindByName(mSpecialWeaponDescriptions, &SpecialWeaponDescription::mTypeName, name);
}

ProjectileDescription* TowerSystem::GetProjectileDescription(const KZString& name) const {
    return FindByName(mProjectileDescriptions, &ProjectileDescription::mProjectileTypeName, name);
}

void TowerSystem::GetTowerDescriptionsForLevel(u16 level, KZArray<TowerDescription*>* out) const {
    for (TowerDescription* description : mTowerDescriptions)
        if (description->mUpgrade == level)
            out->push_back(description);
}

u32 TowerSystem::GetBoostTowerDescriptions(KZArray<BoostTowerDescription*>* out) const {
    out->insert(out->end(), mBoostTowerDescriptions.begin(), mBoostTowerDescriptions.end());
    return static_cast<u32>(mBoostTowerDescriptions.size());
}

void TowerSystem::ComputeTowerStatMaxima() {
    for (const TowerDescription* description : mTowerDescriptions) {
        const f32 cycleTime = description->GetAverageFiringCycleTime();
        mMaxDamagePerCycle = std::max(mMaxDamagePerCycle, description->GetTotalDamagePerSecond() * cycleTime);
        mMaxRange = std::max(mMaxRange, description->GetMaxRange());
        mMaxFiringCycleTime = std::max(mMaxFiringCycleTime, cycleTime);
    }
}
